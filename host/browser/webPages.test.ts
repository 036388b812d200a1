/*
 * Drives web page views through the operations that a window has, against a real browser and a
 * local site. Much of what an action causes comes after it has returned, so the tests wait on
 * `heard`, which `emitTo` fills with the last state of each view, the notices in their order and a
 * count of the other messages. Each test gets an empty accounts folder and a new `web`; calling
 * `start` again on the same folder plays a restart.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type {
  BrowserViewOperations,
  WebPageInput,
  WebPageNotice,
  WebPageState,
} from "#protocol/host/browserView.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { serveSite, TEST_BROWSER } from "./testing.ts";
import { createWebPages, type WebPages } from "./webPages.ts";

let site: Awaited<ReturnType<typeof serveSite>>;
let accounts: string;
let web: WebPages;
/**
 * Read anew whenever the account is asked for, so that a test can change who is signed in halfway.
 */
let person = "ann";

beforeAll(async () => {
  // Several of these pages write what happened to them into their title, as the typed text, the
  // choice or the cookie that came with the request. The title is part of a view's state, and so
  // can be waited for.
  site = await serveSite({
    "/": `<title>Orders</title><input autofocus oninput="document.title = value"><a href="/next">Next</a>`,
    "/next": `<title>Next</title>`,
    "/select": `<select style="position:fixed;inset:0;width:100%;height:100%" onchange="document.title = value"><option>one<option>two</select>`,
    "/alert": `<script>onclick = () => { document.title = confirm("Sure?") ? "yes" : "no" }</script>`,
    "/leads-nowhere": `<title>Shop</title><script>onclick = () => { location = "/nowhere" }</script>`,
    "/asks-again": `<script>onclick = () => { for (let i = 0; i < 20; i++) alert("again") }</script>`,
    "/opens": `<script>onclick = () => { for (let i = 0; i < 20; i++) open("/next") }; open("/next")</script>`,
    "/file": (_request, response) =>
      response.writeHead(200, { "Content-Disposition": "attachment; filename=a.bin" }).end("bytes"),
    "/sign-in": (request, response) =>
      response
        .writeHead(200, { "Content-Type": "text/html", "Set-Cookie": "who=ann; Max-Age=10000" })
        .end(`<title>${request.headers.cookie ?? "nobody"}</title>`),
  });
});
afterAll(() => site.close());

beforeEach(async () => {
  accounts = await mkdtemp(join(tmpdir(), "norvane-web-"));
  person = "ann";
  web = start();
});
afterEach(async () => {
  // The browser has to be gone before its folder is removed, as it may still write there.
  await web.close();
  await rm(accounts, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * `start` leaves `frames` as it is, so the count runs on from test to test; only the first test
 * looks at it.
 */
const heard = { states: new Map<string, WebPageState>(), frames: 0, notices: [] as WebPageNotice[] };

function start() {
  heard.states.clear();
  heard.notices = [];
  const emitTo = (_window: unknown, channel: string, payload: never) => {
    const { viewId, state } = payload as { viewId: string; state: WebPageState };
    if (channel.endsWith("onState")) heard.states.set(viewId, state);
    else if (channel.endsWith("onNotice")) heard.notices.push(payload);
    else heard.frames++;
  };
  return createWebPages({
    accounts,
    program: TEST_BROWSER,
    pages: { emitTo, emit: (channel: string, payload: never) => emitTo(null, channel, payload) } as never,
    accountId: async () => person,
    language: () => "en-US",
  });
}

function openWindow(): Omit<BrowserViewOperations, `on${string}`> {
  // Nothing aborts the signal and no bytes are waiting, so this window neither goes away nor falls
  // behind with its pictures.
  const window: Page = { signal: new AbortController().signal, unsentBytes: 0 };
  return web.operationsFor(window, async (file) => file === "/chosen.txt") as never;
}

const size = { width: 600, height: 400, scale: 1 };
const titled = (title: string) =>
  vi.waitFor(() => expect(heard.states.get("one")).toMatchObject({ title, isLoading: false }), 10_000);

/**
 * The point is the middle of the 600 by 400 view. The pages listen for clicks on the whole window,
 * or fill it with their field, so it need not be aimed. `buttons` tells what is still held: 1 on
 * the way down, 0 after.
 */
async function press(window: ReturnType<typeof openWindow>, viewId = "one") {
  const at = { kind: "mouse", x: 300, y: 200, modifiers: 0 } as const;
  await window.input(viewId, { ...at, type: "down", button: "left", buttons: 1, clicks: 1 });
  await window.input(viewId, { ...at, type: "up", button: "left", buttons: 0, clicks: 1 });
}

test("a page is shown, typed in with an input method, and left and entered again", async () => {
  const window = openWindow();
  expect(await window.open({ viewId: "one", url: `${site.url}/`, ...size })).toMatchObject({ success: true });
  await titled("Orders");
  const letter = { kind: "key", key: "a", code: "KeyA", keyCode: 65, location: 0, isRepeat: false } as const;
  // The field has the focus by itself, so no press is needed. The text being composed is replaced
  // by the final one: after "a" and "jidu", the title must be "a季度", with no trace of "jidu".
  const typed: WebPageInput[] = [
    { ...letter, type: "down", modifiers: 0 },
    { ...letter, type: "up", modifiers: 0 },
    { kind: "composition", text: "jidu" },
    { kind: "text", text: "季度" },
  ];
  for (const input of typed) await window.input("one", input);
  await titled("a季度");
  expect(heard.frames).toBeGreaterThan(0);

  await window.act("one", { kind: "navigate", url: `${site.url}/next` });
  await titled("Next");
  expect(heard.states.get("one")).toMatchObject({ canGoBack: true, canGoForward: false });
  await window.act("one", { kind: "back" });
  // The title alone wouldn't do as a sign: the way forward opens only once the history stands at
  // its first page again.
  await vi.waitFor(() => expect(heard.states.get("one")?.canGoForward).toBe(true));
});

test("what a browser draws outside of pages comes as a question", async () => {
  const window = openWindow();
  await window.open({ viewId: "one", url: `${site.url}/select`, ...size });
  await vi.waitFor(() => expect(heard.states.get("one")).toMatchObject({ isLoading: false }));
  await press(window);
  await vi.waitFor(() => expect(heard.states.get("one")?.question).toMatchObject({ kind: "choice" }));
  // Choices count from zero, so 1 is the second option, "two".
  await window.act("one", { kind: "answer", accept: true, choice: 1 });
  await titled("two");

  await window.act("one", { kind: "navigate", url: `${site.url}/alert` });
  // The page before was titled "two"; waiting for the empty title keeps the press from landing on
  // it.
  await vi.waitFor(() => expect(heard.states.get("one")).toMatchObject({ title: "", isLoading: false }));
  await press(window);
  await vi.waitFor(() =>
    expect(heard.states.get("one")?.question).toMatchObject({ kind: "confirm", text: "Sure?" }),
  );
  await window.act("one", { kind: "answer", accept: true });
  await titled("yes");
});

test("a page that asks again and again speaks in its own name, and keeps nobody", async () => {
  const window = openWindow();
  await window.open({ viewId: "one", url: `${site.url}/asks-again`, ...size });
  await vi.waitFor(() => expect(heard.states.get("one")).toMatchObject({ isLoading: false }));
  await press(window);
  // Compared as a whole, so a field too many would fail, such as the `value` that only a prompt
  // has.
  const question = { kind: "alert", text: "again", url: `${site.url}/asks-again` };
  await vi.waitFor(() => expect(heard.states.get("one")?.question).toEqual(question));
  // Up to 19 more alerts are waiting behind this one. Leaving refuses the open one and those that
  // follow while it lasts, without asking the person about each.
  await window.act("one", { kind: "navigate", url: `${site.url}/next` });
  await titled("Next");
  expect(heard.states.get("one")).not.toHaveProperty("question");

  // the browser's own words for it would speak of a program that nobody sees
  await window.act("one", { kind: "navigate", url: `${site.url}/leads-nowhere` });
  await titled("Shop");
  await press(window);
  // The page went there by its own script, so no navigation of ours returns an error. The detail
  // is read from the error page that the browser shows for an empty 404 answer.
  await vi.waitFor(() =>
    expect(heard.states.get("one")?.error).toEqual({ kind: "unreachable", detail: "HTTP ERROR 404" }),
  );
});

test("a page opens one more when somebody has pressed in it, and never by itself", async () => {
  const window = openWindow();
  await window.open({ viewId: "one", url: `${site.url}/opens`, ...size });
  await vi.waitFor(() => expect(heard.states.get("one")).toMatchObject({ isLoading: false }));
  // The page has already called `open` once while it loaded, and that must have led to nothing.
  expect(heard.notices).toEqual([]);
  await press(window);
  await vi.waitFor(() => expect(heard.notices).toMatchObject([{ kind: "opened", viewId: "one" }]));
  const [opened] = heard.notices;
  const newViewId = opened?.kind === "opened" ? opened.newViewId : "";
  // Takes over the page that has opened, by the id from the notice and without an address. It is
  // tried again until the title has come.
  await vi.waitFor(async () =>
    expect(await window.open({ viewId: newViewId, url: "", ...size })).toMatchObject({
      state: { title: "Next" },
    }),
  );
  // One press called `open` 20 times, and only one page may come of it.
  expect(heard.notices).toHaveLength(1);
});

test("files are neither taken nor given unasked, and only web pages open", async () => {
  const window = openWindow();
  await window.open({ viewId: "one", url: `${site.url}/next`, ...size });
  await titled("Next");
  await window.act("one", { kind: "navigate", url: `${site.url}/file` });
  await vi.waitFor(() => expect(heard.notices).toMatchObject([{ kind: "download" }]));
  for (const url of ["file:///etc/passwd", "chrome://settings", "javascript:alert(1)"])
    expect(await window.act("one", { kind: "navigate", url })).toMatchObject({ code: "UNSUPPORTED_ADDRESS" });
  // No question is open here, and a page would pass over such an answer in silence. The refusal
  // shows that the files are checked before that.
  expect(await window.act("one", { kind: "answer", accept: true, files: ["/secret"] })).toMatchObject({
    code: "PERMISSION_DENIED",
  });
});

test("sign-ins last over a restart, and belong to their workspace's environment and account", async () => {
  // Gives the cookie that the request brought along, or "nobody". The answer sets the cookie only
  // for later visits, so a first visit always gives "nobody". Loading may end before the title is
  // known, hence the second wait.
  const signIn = async (viewId: string, spaceId: string) => {
    await openWindow().open({ viewId, spaceId, url: `${site.url}/sign-in`, ...size });
    await vi.waitFor(() => expect(heard.states.get(viewId)).toMatchObject({ isLoading: false }), 10_000);
    return vi
      .waitFor(() => expect(heard.states.get(viewId)?.title).toMatch(/./))
      .then(() => heard.states.get(viewId)?.title);
  };
  expect(await signIn("one", "s1")).toBe("nobody");
  // Waits for the browser to end before another one uses the same folder. The cookie has a
  // `Max-Age`, without which it would last only for the browser's session.
  await web.close();
  web = start();
  expect(await signIn("two", "s1")).toBe("who=ann");

  const { environmentOperations: environments } = web;
  const bound = await environments.bindSpace({ spaceId: "s2", name: "Customers" });
  expect(bound).toMatchObject({ success: true, environment: { name: "Customers", using_space_count: 1 } });
  // The same site as before, but s2 has an environment of its own, and the cookie lies in the one
  // that s1 uses.
  expect(await signIn("three", "s2")).toBe("nobody");

  // another workspace uses it, too: it stays when the first one goes
  const id = bound.success ? bound.environment.id : "";
  await environments.bindSpace({ spaceId: "s3", environmentId: id });
  await environments.delete({ spaceId: "s2" });
  expect(await environments.list()).toMatchObject([{ id: "shared" }, { id, space_ids: ["s3"] }]);
  // Deleting by id removes the environment itself, even in use; s3 was the last workspace bound to
  // it, hence 1.
  expect(await environments.delete({ id })).toMatchObject({ rebound_bindings: 1 });
  expect(await environments.list()).toHaveLength(1);
  // the shared one is always there, without its sign-ins
  await environments.delete({ id: "environments.json" });
  await environments.delete({ id: "shared" });
  // An id that belongs to no environment changes nothing, and the shared one stays in the list
  // after its deletion.
  expect(await environments.list()).toHaveLength(1);
  expect(await signIn("shared again", "s1")).toBe("nobody");

  person = "ben";
  expect(await openWindow().act("two", { kind: "copy" })).toMatchObject({ code: "NOT_FOUND" });
  // The visit just before gave ann's shared environment its cookie again, so "nobody" shows that
  // ben's is separate, even for the same workspace.
  expect(await signIn("four", "s1")).toBe("nobody");
});
