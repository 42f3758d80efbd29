// Brings the numbers up to date without losing the place in the page.
async function update() {
  try {
    const answer = await fetch(location, { redirect: "manual" });
    const page = new DOMParser().parseFromString(await answer.text(), "text/html");
    if (!page.getElementById("progress")) return location.reload();  // it has ended, and leads to the report
    document.title = page.title;
    document.getElementById("progress").replaceWith(page.getElementById("progress"));
  } catch { /* the server does not answer just now */ }
  setTimeout(update, 1000);
}
setTimeout(update, 1000);
