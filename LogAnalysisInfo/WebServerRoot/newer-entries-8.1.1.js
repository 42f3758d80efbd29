// Shows newer entries while they are being fetched, without losing the place in the page, an open panel or typed text.
const interval = 10000;
const isBusy = () => document.querySelector("main :popover-open, main :is(input, select, textarea):focus") ||
  [...document.querySelectorAll("main input")].some((field) => field.value !== field.defaultValue);

async function update() {
  let isOver = false;
  try {
    if (!document.hidden && !isBusy()) {
      const answer = await fetch(location, { headers: { "X-Loads-Itself": "true" } });
      const page = new DOMParser().parseFromString(await answer.text(), "text/html");
      const report = page.getElementById("report");
      if (report && !isBusy()) document.getElementById("report").replaceWith(report);
      isOver = answer.ok && !page.querySelector("script");
    }
  } catch { /* the server does not answer just now */ }
  if (!isOver) setTimeout(update, interval);
}
setTimeout(update, interval);
