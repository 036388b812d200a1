/*
 * Runs the page reader against a real browser and two local servers: one has the pages that are
 * asked for, the other notes in `reached` each request for its root. The page at / tries to fetch
 * from the other server and /away redirects to it, so an empty `reached` at the end rules out both
 * ways. Both tests share one reader.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { createPageReader, type PageWish } from "./readPage.ts";
import { serveSite, TEST_BROWSER } from "./testing.ts";

const reader = createPageReader(TEST_BROWSER, () => "en-US");
let site: Awaited<ReturnType<typeof serveSite>>;
let other: Awaited<ReturnType<typeof serveSite>>;
const reached: string[] = [];

beforeAll(async () => {
  // Must be up first: the page and the redirect below have its address, with its random port,
  // written into them.
  other = await serveSite({
    "/": (_request, response) => void (reached.push("other"), response.end("Private")),
  });
  site = await serveSite({
    "/": `<title>Prices</title><nav>Menu</nav><main><h1>Prices</h1>
      <p>All <b>prices</b> are in the <a href="/list">list</a>.</p><p style="display:none">Nobody sees this.</p>
      <table><tr><th>Thing<th>Price<tr><td>Table<td>2|3</table><ul><li>One<li>Two</ul><p id=late></p></main>
      <script>
        document.cookie = "seen=1";
        setTimeout(() => (late.textContent = "Later"), 50);
        fetch("${other.url}/").catch(() => undefined);
      </script>`,
    "/cookie": (request, response) => response.end(request.headers.cookie ?? "No cookie"),
    "/away": (_request, response) => response.writeHead(302, { Location: `${other.url}/` }).end(),
  });
});
afterAll(async () => {
  await reader.close();
  site.close();
  other.close();
});

const read = (path: string, mayReach: PageWish["mayReach"] = async () => false) =>
  reader.read({ url: site.url + path, mayReach, signal: AbortSignal.timeout(30_000) });

test("a page's words come as people see them, from a browser that knows nobody", async () => {
  expect(await read("/")).toEqual({
    url: `${site.url}/`,
    title: "Prices",
    markdown: [
      "# Prices",
      `All prices are in the [list](${site.url}/list).`,
      "| Thing | Price |\n| --- | --- |\n| Table | 2\\|3 |",
      "- One\n- Two",
      "Later",
    ].join("\n\n"),
  });
  // The first read has set a cookie by script; a context shared between reads would send it here.
  expect((await read("/cookie")).markdown).toBe("No cookie");
});

test("a page reaches no other service of this computer, and leads nowhere without a word", async () => {
  const asked: string[] = [];
  const refuse = async (address: string) => {
    asked.push(address);
    return false;
  };
  await expect(read("/away", refuse)).rejects.toMatchObject({ code: "LEADS_ELSEWHERE" });
  // Same host but another port counts as elsewhere, and the question is put once, with host and
  // port.
  expect(asked).toEqual([`127.0.0.1:${other.port}`]);
  // a word for the way there opens no private network
  await expect(read("/away", async () => true)).rejects.toThrow();
  expect(reached).toEqual([]);
});
