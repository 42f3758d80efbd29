// Brings the numbers up to date without losing the place in the page.
setInterval(async () => {
  const page = new DOMParser().parseFromString(await (await fetch(location)).text(), "text/html");
  if (!page.getElementById("progress")) return location.reload();
  document.title = page.title;
  document.getElementById("progress").replaceWith(page.getElementById("progress"));
}, 1000);
