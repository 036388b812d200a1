/*
 * Runs an installed browser through `createHiddenPages` and judges it from outside, by the bytes
 * of its PDFs and by what its pages report. Local servers note their requests in `asked`, so a
 * page that gets out leaves a trace. Each test puts its instance in the shared `pages`, which
 * `afterEach` closes, browser included, before the next one begins.
 */
import { execFileSync } from "node:child_process";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, it, vi } from "vitest";
import { findBrowser } from "../../host/launcher/findBrowser.ts";
import { type HiddenPages, createHiddenPages } from "./hiddenPages.ts";

let pages: HiddenPages;
afterEach(() => pages.close());

it("prints a page with all that it brings along, and loads nothing", async () => {
  const browser = findBrowser(process.env);
  if (!browser) throw new Error("This test needs Chromium, Chrome or Edge.");
  pages = createHiddenPages(browser);
  const asked = vi.fn();
  const server = createServer((request, response) => {
    asked(request.url);
    response.end();
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const away = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const chapter = `<h1 style="break-after: page">季度报告</h1>`;
  // Both calls come before the browser is up, and share the one that the first of them starts.
  const [plain, hostile] = await Promise.all([
    pages.print(chapter.repeat(3)),
    pages.print(`<!doctype html><html><head><style>@page { size: 400px 300px } @import "${away}/style";</style>
      <link rel="stylesheet" href="${away}/link"><link rel="dns-prefetch" href="${away}"></head>
      <body><img src="${away}/picture"><iframe src="${away}/frame"></iframe>
      <script>document.body.innerHTML = ${JSON.stringify(chapter.repeat(9))}; fetch("${away}/script")</script>
      <p style="break-before: page">end</p></body></html>`),
  ]);
  server.close();
  // Latin-1 keeps one character per byte, so patterns can search the raw file. The `\b` keeps
  // `/Type /Pages`, the node above the pages, out of the count.
  const describe = (pdf: Uint8Array) => {
    const text = Buffer.from(pdf).toString("latin1");
    return {
      begin: text.slice(0, 5),
      pages: text.match(/\/Type \/Page\b/g)?.length,
      size: /\/MediaBox \[[^\]]*]/.exec(text)?.[0],
    };
  };
  expect(describe(plain)).toMatchObject({ begin: "%PDF-", pages: 3 });
  // Had the script run, its nine chapters would make more than two pages. At 0.75 points per
  // pixel, 400 by 300 pixels come to 300 by 225, which the browser writes as 224.87999.
  expect(describe(hostile)).toMatchObject({
    begin: "%PDF-",
    pages: 2,
    size: "/MediaBox [0 0 300 224.87999]",
  });
  expect(asked).not.toHaveBeenCalled();
});

it("begins again when its browser ends in the middle, and lets a page reach its own server alone", async () => {
  pages = createHiddenPages(findBrowser(process.env)!);
  const asked = new Array<string>();
  const serve = (name: string) =>
    createServer((request, response) => {
      asked.push(`${name}${request.url}`);
      response.setHeader("Content-Type", "text/html").end(`<title>Ours</title>`);
    }).listen(0, "127.0.0.1");
  const servers = [serve("own"), serve("other")];
  await Promise.all(servers.map((server) => new Promise((resolve) => server.once("listening", resolve))));
  const [own, other] = servers.map((server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  const opened = { address: own!, language: "de-DE" };
  let tries = 0;
  const title = await pages.open(opened, async (page) => {
    // The first try loses its browser with the page already open, so `evaluate` fails and `open`
    // begins again. A second loss would end in DRAWING_UNAVAILABLE.
    if (++tries === 1) process.kill(browserOf(process.pid), "SIGKILL");
    await page.evaluate(`fetch("${other}", { mode: "no-cors" }).catch(() => undefined)`);
    return page.evaluate<string>("document.title + navigator.language");
  });
  expect([title, tries]).toEqual(["Oursde-DE", 2]);

  // what one work leaves on its page, no other one finds
  const changeTitle = `[document.title, (document.title = "Theirs")][0]`;
  // One after the other, so that the works fall to zero in between and the next page is loaded
  // ahead. A page handed out twice would answer "Theirs".
  const titles = [];
  for (let work = 0; work < 3; work++)
    titles.push(await pages.open(opened, (page) => page.evaluate(changeTitle)));
  for (const server of servers) server.close();
  expect(titles).toEqual(["Ours", "Ours", "Ours"]);
  // A set, because the second try and the pages loaded ahead ask for the same address again.
  expect(new Set(asked.filter((address) => !address.includes("favicon")))).toEqual(new Set(["own/"]));
});

/** The one that this process has started for hidden pages. */
function browserOf(parent: number): number {
  const processes = execFileSync("ps", ["-A", "-o", "pid=,ppid=,args="], { encoding: "utf8" }).split("\n");
  // Helper processes can carry the folder's name too, so the parent decides: "812 640 chromium
  // norvane-pages-x" gives 812 for parent 640.
  const found = processes
    .map((line) => /^\s*(\d+)\s+(\d+)\s.*norvane-pages-/.exec(line))
    .find((match) => Number(match?.[2]) === parent);
  return Number(found![1]);
}

// Without a path `draw` refuses at once; with a wrong one the start fails and is logged, hence the
// silenced console.
it.each([undefined, "/no/such/browser"])("says so when there is no browser: %s", async (browser) => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  pages = createHiddenPages(browser);
  await expect(pages.print("")).rejects.toMatchObject({ code: "DRAWING_UNAVAILABLE" });
});
