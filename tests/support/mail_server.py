# The mail server of the tests, aiosmtpd, at several ports of an address:
#
#   2525  without TLS and login
#   2587  TLS after STARTTLS, then a login by LOGIN or PLAIN
#   2465  TLS from the start, login by LOGIN alone
#   2526  login by PLAIN, in the clear
#   2527  as 2587, but with odd answers: it does not say that it knows LOGIN, and none to QUIT
#   2528  a login that nobody knows
#
# It keeps each mail as 1.eml, 2.eml ... in its directory, with who sent it to whom in front, and each attempt to sign in
# as a line of the file "logins". Nobody@ is unknown to it, and who is called later2@ gets a mail at the third attempt.
# When it has taken a mail for somebody on the host "rude", it hangs up without a word.
#
#   mail_server.py DIRECTORY ADDRESS [CERTIFICATE KEY]
import asyncio
import collections
import os
import re
import ssl
import sys
from base64 import b64encode

from aiosmtpd.smtp import SMTP, AuthResult


class Mails:
    def __init__(self):
        self.count = 0
        self.attempts = collections.Counter()

    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith("nobody@"):
            return "550 5.1.1 nobody has this name"
        self.attempts[address] += 1
        later = re.match(r"later(\d+)@", address)
        if later and self.attempts[address] <= int(later[1]):
            return "450 4.2.0 greylisted"
        envelope.rcpt_tos.append(address)
        return "250 2.1.5 fine"

    async def handle_DATA(self, server, session, envelope):
        self.count += 1
        head = f"X-From: {envelope.mail_from}\r\nX-To: {' '.join(envelope.rcpt_tos)}\r\n"
        with open(f"{self.count}.eml", "wb") as file:
            file.write(head.encode() + envelope.original_content)
        if any(address.endswith("@rude") for address in envelope.rcpt_tos):
            server.transport.abort()
        return "250 2.0.0 taken"


def check_login(server, session, envelope, mechanism, data):
    with open("logins", "a") as file:
        file.write(f"{mechanism} {data.login.decode()} {data.password.decode()}\n")
    if data.password.startswith(b"wrong"):
        return AuthResult(success=False, handled=False, message="535 5.7.8 not " + b64encode(data.password).decode())
    return AuthResult(success=True, auth_data=data)


class OddServer(SMTP):
    async def push(self, status):
        if status == "220 Ready to start TLS":
            status += "\r\n250 added by somebody on the way"
        if not (isinstance(status, str) and status.startswith("250-AUTH")):
            await super().push(status)

    async def smtp_QUIT(self, argument):
        self._handler_coroutine.cancel()
        self.transport.close()


class ServerWithItsOwnLogin(SMTP):
    async def auth_NTLM(self, _, arguments):
        return AuthResult(success=False, handled=False)


async def serve(directory, address, *certificate):
    os.chdir(directory)
    tls = None
    if certificate:
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(*certificate)
    mails = Mails()
    loop = asyncio.get_running_loop()

    async def listen(port, server=SMTP, encryption=None, without=(), **options):
        make = lambda: server(mails, hostname="mail.test", authenticator=check_login, auth_exclude_mechanism=without,
                              loop=loop, **options)
        await loop.create_server(make, address, port, ssl=encryption)

    await listen(2587, tls_context=tls)
    await listen(2465, encryption=tls, without=["PLAIN"], auth_require_tls=False)
    await listen(2526, without=["LOGIN"], auth_require_tls=False)
    await listen(2527, OddServer, tls_context=tls)
    await listen(2528, ServerWithItsOwnLogin, without=["LOGIN", "PLAIN"], auth_require_tls=False)
    await listen(2525)  # the last one: then all are there
    await asyncio.Event().wait()


asyncio.run(serve(*sys.argv[1:]))
