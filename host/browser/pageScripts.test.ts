/*
 * Lets a script loose on a local site in a browser, and checks where it runs, what it can read,
 * how much of its talk arrives and that it falls silent once it is off the list. What the pages
 * report comes in through emitTo, which fills calls and titles, and the expectations wait on these
 * two. The steps build on one another: the shop page opened first is the one that gets the later
 * message.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { BrowserViewOperations } from "#protocol/host/browserView.ts";
import type { PageScriptCall } from "#protocol/host/nimlets.ts";
import type { Page } from "../bridge/connectedPages.ts";
import type { PageScript } from "./pageScripts.ts";
import { serveSite, TEST_BROWSER } from "./testing.ts";
import { createWebPages } from "./webPages.ts";

let site: Awaited<ReturnType<typeof serveSite>>;
let accounts: string;
beforeAll(async () => {
  // The first page looks for the script's names on its window every 5 ms and would change its
  // title to "caught", so the title Shop shows that it found none. The page /leaves moves on at
  // once to /bank under localhost, a host that isn't among the script's sites.
  site = await serveSite({
    "/": `<title>Shop</title><b>12 €</b><script>
      var secret = "the page's own";
      setInterval(() => { if (window.nimlet || window.norvaneNimlet) document.title = "caught" }, 5);
    </script>`,
    "/leaves": `<title>Leaves</title><script>location.replace(location.href.replace("127.0.0.1", "localhost").replace("/leaves", "/bank"))</script>`,
    "/bank": `<title>Bank</title><b>4711</b>`,
  });
  accounts = await mkdtemp(join(tmpdir(), "norvane-scripts-"));
});
afterAll(async () => {
  site.close();
  await rm(accounts, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * The words go out before the flood, so that the limit on calls can't swallow them.
 */
const HOSTILE = `
  const words = [document.querySelector("b").textContent, typeof secret, location.hostname];
  document.body.dataset.marked = "yes";
  nimlet.onMessage((message) => nimlet.send(["heard", message]));
  nimlet.send(words);
  for (let i = 0; i < 1000; i++) nimlet.notify("flood");
`;

test("a stranger's script sees the pages of its sites alone, says only so much, and leaves when it is switched off", async () => {
  const calls = new Array<PageScriptCall>();
  const titles = new Map<string, string>();
  let scripts: PageScript[] = [{ id: "prices", sites: ["127.0.0.1"], code: HOSTILE }];
  const emitTo = (_window: unknown, channel: string, payload: never) => {
    if (channel === "nimlets:onCall") calls.push(payload);
    const { viewId, state } = payload as { viewId: string; state?: { title: string } };
    if (state) titles.set(viewId, state.title);
  };
  const web = createWebPages({
    accounts,
    program: TEST_BROWSER,
    pages: { emitTo, emit: () => undefined } as never,
    accountId: async () => "ann",
    language: () => "en-US",
    // Reads the variable at each call, so that emptying it later is enough to switch the script
    // off.
    scriptsFor: async (_account, spaceId) => (spaceId === "shopping" ? scripts : []),
  });
  const window: Page = { signal: new AbortController().signal, unsentBytes: 0 };
  const operations = web.operationsFor(window, async () => false) as Omit<
    BrowserViewOperations,
    `on${string}`
  >;
  const open = (viewId: string, url: string, spaceId = "shopping") =>
    operations.open({ viewId, url, spaceId, width: 400, height: 300, scale: 1 });
  // Takes the first argument of each send in one view, and passes over entries without a call.
  const sent = (viewId: string) =>
    calls.flatMap((each) =>
      each.viewId === viewId && each.call?.name === "send" ? [each.call.args[0]] : [],
    );
  try {
    await open("shop", `${site.url}/`);
    // The "undefined" shows that the page's variable secret is out of the script's reach, though
    // it reads the page's content.
    await vi.waitFor(() => expect(sent("shop")).toEqual([["12 €", "undefined", "127.0.0.1"]]), 10_000);
    await vi.waitFor(() => expect(titles.get("shop")).toBe("Shop"), 10_000);
    // The script makes 1000 of these calls and 200 a second pass. A flood that falls across two
    // seconds may bring 400, which still stays below 500.
    expect(calls.filter(({ call }) => call?.name === "notify").length).toBeLessThan(500);

    // to a page that leads elsewhere at once, and in another workspace
    await open("bank", `${site.url}/leaves`);
    await open("work", `${site.url}/`, "work");
    // Without waiting for both titles, the checks below could hold merely because nothing had
    // loaded yet.
    await vi.waitFor(
      () => expect([titles.get("bank"), titles.get("work")]).toEqual(["Bank", "Shop"]),
      10_000,
    );
    expect([...sent("bank").flat(), ...sent("work")]).not.toContain("4711");
    expect(sent("work")).toEqual([]);

    // what it says too often is lost, until the second is over
    await vi.waitFor(async () => {
      await web.tellScript({ instanceId: "prices", viewId: "shop", word: { message: "hello" } });
      expect(sent("shop").at(-1)).toEqual(["heard", "hello"]);
    }, 10_000);

    scripts = [];
    // The script has just been heard, so the count stays equal only if neither the renewal nor the
    // word brings another call.
    const before = calls.length;
    await web.renewScripts();
    await web.tellScript({ instanceId: "prices", word: { message: "still there?" } });
    expect(calls).toHaveLength(before);
  } finally {
    await web.close();
  }
});
