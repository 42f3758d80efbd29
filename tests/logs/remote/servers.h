/*
 * Runs real FTP, SFTP and web servers on an address of this machine for tests that need a remote
 * side. Each server class writes its configuration into the scratch directory and passes the
 * command line to a ServerProcess; the file is written while that argument is evaluated, so it
 * exists before the server starts. A TestCertificate has to be made before a server that uses TLS,
 * as its paths go into the configuration. The ports are fixed, so two servers of the same class
 * cannot listen at once.
 */
#pragma once

#include <cstdlib>
#include <string>

#include "support/server_process.h"

// Runs a shell command that prepares a test.
inline void RunCommand(const std::string& command) {
  // The braces make the redirection hold for a whole list or loop. A failure leaves only this
  // function, so the caller goes on.
  ASSERT_EQ(std::system(("{ " + command + "; } >/dev/null 2>&1").c_str()), 0) << command;
}

// A certificate for an address of this machine, which this process trusts.
class TestCertificate {
 public:
  explicit TestCertificate(const ScratchDirectory& directory, const std::string& address = GetOwnAddress())
      : key(directory + "tls.key"), certificate(directory + "tls.crt") {
    // Clients connect by address, so the certificate needs it as an IP entry; the name "test"
    // would not match.
    RunCommand(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=test "
        "-addext subjectAltName=IP:" +
        address + " -keyout " + key + " -out " + certificate);
    setenv("SSL_CERT_FILE", certificate.c_str(), 1);
  }
  ~TestCertificate() { unsetenv("SSL_CERT_FILE"); }

  const std::string key, certificate;
};

// FTP at port 2121, for the user "anonymous" with the password "secret".
class FtpServer {
 public:
  FtpServer(const ScratchDirectory& directory, const std::string& root, const std::string& options = "")
      : process(directory, {"/usr/sbin/vsftpd", WriteConfiguration(directory, root, options)}, 2121) {}

  // Lines for the parameter "options" of the constructor. The "force" settings refuse logins and
  // transfers without TLS.
  static std::string UseTLS(const TestCertificate& tls) {
    return "ssl_enable=YES\nallow_anon_ssl=YES\nforce_anon_logins_ssl=YES\nforce_anon_data_ssl=YES\nrsa_cert_file=" +
           tls.certificate + "\nrsa_private_key_file=" + tls.key + "\n";
  }

  const ServerProcess process;

 private:
  static std::string WriteConfiguration(const ScratchDirectory& directory, const std::string& root,
                                        const std::string& options) {
    directory.Write("ftp_passwords", "secret\n");
    // With the password list, vsftpd takes only the listed password from an anonymous user, not
    // just any. "background=NO" keeps the server in the process that was started.
    directory.Write(
        "vsftpd.conf",
        "listen=YES\nlisten_address=" + GetOwnAddress() +
            "\nlisten_port=2121\nbackground=NO\nrun_as_launching_user=YES\nseccomp_sandbox=NO\n"
            "anonymous_enable=YES\nanon_world_readable_only=NO\nsecure_email_list_enable=YES\nemail_password_file=" +
            directory.Path() + "ftp_passwords\nanon_root=" + root + "\n" + options);
    return directory + "vsftpd.conf";
  }
};

// SFTP at port 2022, for the user who runs the tests. The key that it accepts, "user_key", is in an agent.
class SshServer {
 public:
  explicit SshServer(const ScratchDirectory& directory)
      : agent(directory, {"/usr/bin/ssh-agent", "-D", "-a", directory + "agent"}),
        process(directory, {"/usr/sbin/sshd", "-D", "-e", "-f", WriteConfiguration(directory)}, 2022) {
    setenv("SSH_AUTH_SOCK", (directory + "agent").c_str(), 1);
    // The agent may not have its socket yet, so this tries again until the key is in. The shell
    // inherits SSH_AUTH_SOCK from the line above, and "user_key" exists since "process" was
    // initialized.
    RunCommand("until ssh-add " + directory.Path() + "user_key; do sleep 0.01; done");
  }
  ~SshServer() { unsetenv("SSH_AUTH_SOCK"); }

  // The line of a file "known_hosts" that says which key the server has.
  static std::string GetKnownHost(const ScratchDirectory& directory, const std::string& key = "host_key") {
    // A port other than 22 needs the brackets. With "user_key", the line names a key that the
    // server does not have.
    return "[" + GetOwnAddress() + "]:2022 " + directory.Read(key + ".pub");
  }

  // Declared first, so that it starts before the server and ends after it.
  const ServerProcess agent;
  const ServerProcess process;

 private:
  static std::string WriteConfiguration(const ScratchDirectory& directory) {
    for (const char* key : {"host_key", "user_key"}) {
      RunCommand("ssh-keygen -q -t ed25519 -N '' -f " + directory.Path() + key);
    }
    if (getuid() == 0) RunCommand("mkdir -p /run/sshd");
    // A public key file already has the format of authorized keys. "StrictModes no" keeps sshd
    // from refusing it because of the permissions of its folders.
    directory.Write("sshd.conf", "ListenAddress " + GetOwnAddress() + "\nPort 2022\nHostKey " + directory.Path() +
                                     "host_key\nAuthorizedKeysFile " + directory.Path() +
                                     "user_key.pub\nStrictModes no\nPidFile none\nSubsystem sftp internal-sftp\n");
    return directory + "sshd.conf";
  }
};

// HTTP at port 2080, HTTPS at port 2443. What lies in "private" needs the user "reader" and the password "secret".
class WebServer {
 public:
  WebServer(const ScratchDirectory& directory, const std::string& root, const TestCertificate& tls)
      : process(directory, {"/usr/sbin/nginx", "-c", WriteConfiguration(directory, root, tls)}, 2080) {}

 private:
  static std::string WriteConfiguration(const ScratchDirectory& directory, const std::string& root,
                                        const TestCertificate& tls) {
    const std::string listen = "listen " + GetOwnAddress();
    directory.Write("web_passwords", "reader:{PLAIN}secret\n");
    // The temporary folders are set because the default ones may need root. Even files of one byte
    // are compressed for clients that accept it. "/moved/a.log" leads to "/logs/moved/a.log" at
    // port 2443, as $request_uri is the whole path.
    directory.Write(
        "nginx.conf",
        (getuid() == 0 ? "user root;\n" : "") + std::string("daemon off; master_process off; pid ") + directory.Path() +
            "nginx.pid; error_log stderr;\nevents {}\nhttp {\naccess_log off;\n"
            "client_body_temp_path " +
            directory.Path() + "body; proxy_temp_path " + directory.Path() + "proxy; fastcgi_temp_path " +
            directory.Path() + "fastcgi; uwsgi_temp_path " + directory.Path() + "uwsgi; scgi_temp_path " +
            directory.Path() + "scgi;\nserver {\n" + listen + ":2080; " + listen + ":2443 ssl;\nssl_certificate " +
            tls.certificate + "; ssl_certificate_key " + tls.key + ";\nroot " + root +
            ";\nautoindex on; gzip on; gzip_types *; gzip_min_length 1;\n"
            "location /private { auth_basic x; auth_basic_user_file " +
            directory.Path() + "web_passwords; }\n" +
            "location /moved { return 301 https://$host:2443/logs$request_uri; }\n}\n}\n");
    return directory + "nginx.conf";
  }

  ServerProcess process;
};
