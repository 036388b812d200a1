/*
 * Drives the tab store through its actions and through the two ways in which state reaches it from
 * outside: a change of account and a storage event. The store lives as long as the module, so each
 * test begins with empty storage and a fresh sign-in. Signing out and in again also plays a
 * restart, because the store then reads its scopes from storage. Another window is played by a
 * StorageEvent dispatched by hand, since a browser doesn't send a window events for its own
 * writes.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { contextRegistry } from "./contextRegistry.ts";
import { reportSaved, reportUnsaved } from "./unsavedResources.ts";
import {
  noteScopeInSight,
  onScopeMoved,
  tabScope,
  useSpaceContextTabsStore,
} from "./useSpaceContextTabsStore.ts";

const SCOPE = "conversation:s1";
const tabs = () => useSpaceContextTabsStore.getState();
/**
 * A scope without tabs reads as the empty scope, so this gives [] instead of failing for one that
 * was cleared.
 */
const order = (scopeKey = SCOPE) => tabScope(scopeKey).order;
const item = (tabKey: string) => tabScope(SCOPE).items[tabKey];

// The store records an explicit closing only for keys with a prefix from getPersistedOnlyPrefixes,
// so the test on closed tabs needs a type registered with persistOnly.
contextRegistry.register({
  type: "file",
  appId: "files",
  persistOnly: true,
  transientMeta: ["line"],
  renderPane: () => null,
});

function open(...names: string[]): void {
  for (const id of names) tabs().openResourceTab(SCOPE, { type: "file", id });
}

const signIn = (userId: string | null) => fillAccountsPort({ userId: () => userId });

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  // Signing out first is needed: the store ignores a sign-in of the user it already has, and would
  // keep the scopes and navigation intents of the previous test. Storage has to be empty before
  // "me" signs in, because the scopes are read then.
  signIn(null);
  signIn("me");
});

test("a new tab stands behind the active one and becomes active, unless it opens silently", () => {
  open("a", "b", "c");
  tabs().setActiveKey(SCOPE, "file:b");
  open("new");
  // file:new is active by now, so the quiet tab goes behind it and not behind file:b.
  tabs().openResourceTab(SCOPE, { type: "file", id: "quiet", silent: true });
  expect(order()).toEqual(["file:a", "file:b", "file:new", "file:quiet", "file:c"]);
  expect(tabs().getActiveKey(SCOPE)).toBe("file:new");
});

// The place of the active tab decides, counted before closing. In the last case file:c has index
// 2; without a and c the order is b, d, e, and index 2 is file:e. Where the index lies past the
// end, as for c in a, b, c, the last tab left is taken.
test.each([
  ["the next one", ["a", "b", "c"], "b", ["b"], "file:c"],
  ["the last one after the last one", ["a", "b", "c"], "c", ["c"], "file:b"],
  ["nothing after the only one", ["a"], "a", ["a"], null],
  ["the active one stays", ["a", "b", "c"], "a", ["b", "c"], "file:a"],
  ["what has moved to its place", ["a", "b", "c", "d", "e"], "c", ["a", "c"], "file:e"],
])("after closing tabs %s is active", (_, opened, active, closed, expected) => {
  open(...opened);
  tabs().setActiveKey(SCOPE, `file:${active}`);
  tabs().batchCloseTab(
    SCOPE,
    closed.map((id) => `file:${id}`),
  );
  expect(tabs().getActiveKey(SCOPE)).toBe(expected);
});

test("what the person closed comes back only by the person", () => {
  open("a", "b");
  tabs().closeExplicitTab(SCOPE, "file:b");
  tabs().openResourceTab(SCOPE, { type: "file", id: "b", silent: true });
  expect(order()).toEqual(["file:a"]);
  // Opening without silent passes the check on closedKeys and ends the record, too. closeTab adds
  // no new one, unlike closeExplicitTab, so the silent opening below succeeds.
  open("b");
  tabs().closeTab(SCOPE, "file:b");
  tabs().openResourceTab(SCOPE, { type: "file", id: "b", silent: true });
  expect(order()).toEqual(["file:a", "file:b"]);
});

test("a late answer doesn't take the person away from a tab chosen meanwhile", () => {
  open("a", "b");
  const late = { writer: "async_completion", expectedRevision: tabs().getNavigationRevision(SCOPE) } as const;
  expect(tabs().setActiveKey(SCOPE, "file:a", late)).toBe(true);
  // The tab is already active, but pressing it still counts as a decision. Two openings made the
  // revision 2, the late writer left it there, and this raises it to 3, so the next call expecting
  // 2 is refused.
  tabs().setActiveKey(SCOPE, "file:a");
  expect(tabs().setActiveKey(SCOPE, "file:b", late)).toBe(false);
  expect(tabs().getActiveKey(SCOPE)).toBe("file:a");
});

test("a table keeps what its tab knew; another resource shows what was given last", () => {
  tabs().openTableTab(SCOPE, "t1", true, { view: "grid" }, "Customers");
  // A blank title counts as none, so "Customers" stays, and the new meta is merged over the stored
  // one.
  tabs().openTableTab(SCOPE, "t1", true, { record: "r1" }, " ");
  expect(item("kivdata:t1")).toMatchObject({ title: "Customers", meta: { view: "grid", record: "r1" } });

  tabs().openResourceTab(SCOPE, { type: "file", id: "a", title: "A", meta: { path: "/a" } });
  // Without new meta the old path goes; only an icon would have been carried over.
  tabs().openResourceTab(SCOPE, { type: "file", id: "a", title: "B" });
  expect(item("file:a")).toEqual({ tabKey: "file:a", type: "file", id: "a", title: "B" });
});

test("a link without a name leaves the open resource its own", () => {
  tabs().openResourceTab(SCOPE, { type: "file", id: "a", title: "Plan", meta: { icon: "🚢", page: 1 } });
  tabs().openResourceTab(SCOPE, { type: "file", id: "a", meta: { page: 2 } });
  expect(item("file:a")).toMatchObject({ title: "Plan", meta: { icon: "🚢", page: 2 } });
});

test("a renamed resource keeps its place, stays active and remembers its first key", () => {
  open("a", "b", "c");
  // Window memory is filed under scope and tab key, so renaming a tab has to move these entries as
  // well.
  keepInWindow(`${SCOPE}/file:b/isSource`, true);
  tabs().setActiveKey(SCOPE, "file:b");
  tabs().replaceTabKey(SCOPE, "file:b", "file:b2", "b2");
  // The named scope doesn't hold the tab, so the store looks through the others and renames it
  // where it finds it. The origin stays file:b through both renamings, not file:b2.
  tabs().replaceTabKey("elsewhere", "file:b2", "file:b3", "b3");
  expect(order()).toEqual(["file:a", "file:b3", "file:c"]);
  expect(tabs().getActiveKey(SCOPE)).toBe("file:b3");
  expect(item("file:b3")).toMatchObject({ id: "b3", originTabKey: "file:b" });
  expect(readFromWindow(`${SCOPE}/file:b3/isSource`)).toBe(true);
});

test("the tabs of a new task follow it into its conversation, with the places where somebody was in them", () => {
  const draft = "conversation:draft:space1";
  keepInWindow(`${draft}/file:a/isSource`, true);
  tabs().openResourceTab(draft, { type: "file", id: "a" });
  tabs().openResourceTab(draft, { type: "file", id: "b", title: "from the draft" });
  tabs().openResourceTab(SCOPE, { type: "file", id: "b", title: "its own" });

  const moved = vi.fn();
  const end = onScopeMoved(moved);
  expect(tabs().rehomeScopeTabs(draft, SCOPE)).toBe(true);
  end();
  expect(moved.mock.calls).toEqual([[draft, SCOPE]]);
  // The conversation's own tabs come first, and a tab that both scopes hold appears once, with the
  // conversation's title.
  expect(order()).toEqual(["file:b", "file:a"]);
  expect(item("file:b")?.title).toBe("its own");
  expect(tabs().getActiveKey(SCOPE)).toBe("file:b");
  expect(order(draft)).toEqual([]);
  expect(readFromWindow(`${SCOPE}/file:a/isSource`)).toBe(true);
  expect(readFromWindow(`${draft}/file:a/isSource`)).toBeUndefined();
  // Nothing is left to move, not even a remembered closed tab. Listeners are told before that
  // check, so a call that answers false still reaches them.
  expect(tabs().rehomeScopeTabs(draft, SCOPE)).toBe(false);
});

test("tabs that show side by side stand together, close into each other and end with the second one", () => {
  open("a", "b", "c", "d", "e");
  const splits = () => tabScope(SCOPE).splits;
  expect(tabs().splitTab(SCOPE, "file:a", "file:d", "right")).toBe(true);
  expect(tabs().splitTab(SCOPE, "file:d", "file:c", "top")).toBe(true);
  // Three tabs show together already, and a fourth finds no room. The answer comes from comparing
  // the splits object before and after.
  expect(tabs().splitTab(SCOPE, "file:d", "file:b", "right")).toBe(false);
  expect(order()).toEqual(["file:a", "file:c", "file:d", "file:b", "file:e"]);
  // The path [1] leads to the second child of the row, which is the column. Its sizes are shares
  // of their sum: 3 and 1 become 0.75 and 0.25, while the row keeps its halves.
  tabs().resizeSplit(SCOPE, "file:a", [1], [3, 1]);
  const column = {
    direction: "vertical",
    children: [{ key: "file:c" }, { key: "file:d" }],
    sizes: [0.75, 0.25],
  };
  expect(splits()).toEqual([
    { direction: "horizontal", children: [{ key: "file:a" }, column], sizes: [0.5, 0.5] },
  ]);

  tabs().setActiveKey(SCOPE, "file:d");
  tabs().replaceTabKey(SCOPE, "file:a", "file:a2", "a2");
  // By place alone file:b would follow, but a tab that showed with the closed one goes first.
  tabs().closeTab(SCOPE, "file:d");
  expect(tabs().getActiveKey(SCOPE)).toBe("file:c");
  tabs().leaveSplit(SCOPE, "file:a2");
  expect(splits()).toEqual([]);
});

test("a title or a closing reaches the resource wherever it is open, and nobody else is told", () => {
  open("a", "b");
  tabs().openResourceTab("conversation:s2", { type: "file", id: "a" });
  tabs().openResourceTab("conversation:s3", { type: "file", id: "c" });
  // Kept to compare by identity: a scope that doesn't hold the tab must not even be copied.
  const untouched = tabScope("conversation:s3").items;
  tabs().syncOpenResourceTabTitle({ type: "file", id: "a", title: "Plan" });
  tabs().syncOpenResourceTabIcon({ type: "file", id: "a", icon: "🌿" });
  expect(tabScope("conversation:s2").items["file:a"]).toMatchObject({
    title: "Plan",
    meta: { icon: "🌿" },
  });

  const listener = vi.fn();
  const stop = useSpaceContextTabsStore.subscribe(listener);
  // The same title leaves the scope the same object, so the store returns before set and no
  // subscriber runs.
  tabs().syncOpenResourceTabTitle({ type: "file", id: "a", title: "Plan" });
  expect(listener).not.toHaveBeenCalled();
  stop();

  tabs().closeResourceTabEverywhere("file", "a");
  expect([order(), order("conversation:s2")]).toEqual([["file:b"], []]);
  expect(tabScope("conversation:s3").items).toBe(untouched);
});

test("a restart brings back order, titles and the active tab, but not the line to which a link led", () => {
  open("a", "b");
  tabs().openResourceTab(SCOPE, { type: "file", id: "a", title: "A", meta: { path: "/a", line: 7 } });
  expect(item("file:a")?.meta).toEqual({ path: "/a", line: 7 });
  // This empties the scopes in memory only; the kept records stay for the next sign-in.
  signIn(null);
  expect(order()).toEqual([]);
  signIn("me");
  expect(order()).toEqual(["file:a", "file:b"]);
  expect(tabs().getActiveKey(SCOPE)).toBe("file:a");
  expect(item("file:a")).toMatchObject({ title: "A", meta: { path: "/a" } });
});

test("an expired session costs nobody their tabs, and a sign-out leaves none", async () => {
  open("a");
  await runAllResetActions("token_refresh_failed");
  expect(order()).toEqual([]);
  // Another user also changes the owner that the store remembers. Without that, signing in as "me"
  // again would be ignored and nothing read back.
  signIn("somebody else");
  expect(order()).toEqual([]);
  signIn("me");
  expect(order()).toEqual(["file:a"]);
  signIn(null);
  await runAllResetActions("logout");
  expect(localStorage).toHaveLength(0);
});

test("two windows show the same tabs of a conversation, each its own active one", () => {
  open("a", "b");
  const [key, record] = Object.entries(localStorage)[0] as [string, string];
  const other = { ...JSON.parse(record), order: ["file:b", "file:c"], activeKey: "file:c" };
  window.dispatchEvent(new StorageEvent("storage", { key, newValue: JSON.stringify(other) }));
  // The other window's order leads. file:a follows because the copied record still has its item,
  // though its order doesn't name it.
  expect(order()).toEqual(["file:b", "file:c", "file:a"]);
  expect(tabs().getActiveKey(SCOPE)).toBe("file:b");
  // What comes from another window is shown but not written back, or two windows could answer each
  // other without end.
  expect(localStorage.getItem(key)).toBe(record);
  // loaded anew, it comes back to its own
  localStorage.setItem(key, JSON.stringify(other));
  signIn(null);
  signIn("me");
  expect(tabs().getActiveKey(SCOPE)).toBe("file:b");
});

test("a window that is at its home stays there when another one opens something", () => {
  open("a");
  // Null means the home, which the store keeps as a choice of its own and doesn't fill from the
  // other window's record.
  tabs().setActiveKey(SCOPE, null);
  const [key, record] = Object.entries(localStorage)[0] as [string, string];
  const newValue = JSON.stringify({ ...JSON.parse(record), activeKey: "file:a" });
  window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
  expect(tabs().getActiveKey(SCOPE)).toBeNull();
});

test("files in sight beside a new task stay when another window begins it", () => {
  const draft = "conversation:draft:space1";
  const begin = () => {
    tabs().openResourceTab(draft, { type: "file", id: "a" });
    const key = Object.keys(localStorage).find((name) => name.endsWith(draft))!;
    // A removed record is what a window leaves behind once its draft has become a conversation.
    // With the scope in sight, the store writes its own tabs back, which is why they survive the
    // reload.
    localStorage.removeItem(key);
    window.dispatchEvent(new StorageEvent("storage", { key, newValue: null }));
    // a reload finds what is kept
    signIn(null);
    signIn("me");
    return order(draft);
  };
  const leave = noteScopeInSight(draft);
  expect(begin()).toEqual(["file:a"]);
  leave();
  expect(begin()).toEqual([]);
});

test("a tab that another window closes stays where its changes aren't saved", () => {
  open("a", "b", "c");
  const unsaved = { type: "file", id: "b" };
  reportUnsaved({ ...unsaved, title: "B", spaceId: null, status: "dirty", save: async () => {} });
  const [key] = Object.keys(localStorage);
  window.dispatchEvent(new StorageEvent("storage", { key, newValue: JSON.stringify({ order: ["file:a"] }) }));
  // Clears the module-wide note for later tests. The tab stays, since saving doesn't apply the
  // other window's order again.
  reportSaved(unsaved);
  expect(order()).toEqual(["file:a", "file:b"]);
});

// Numbers, keys without a type and repeats are dropped. An id may itself contain a colon, as in
// file:C:/b.md.
test.each([
  [
    "an order without items",
    { order: ["file:a", 7, "nonsense", "file:C:/b.md", "file:a"] },
    ["file:a", "file:C:/b.md"],
  ],
  [
    "items without an order",
    { items: { "file:a": { title: 4 }, broken: {}, "file:b": null } },
    ["file:a", "file:b"],
  ],
  ["a split of lost tabs", { order: ["file:a"], splits: [{ children: [{ key: "file:x" }] }, 3] }, ["file:a"]],
  ["half a record", undefined, []],
])("%s in the storage still gives what can be read", (_, stored, expected) => {
  signIn(null);
  // The active key names a tab that doesn't exist, so the first readable one has to take over, or
  // null if there is none.
  const record = stored ? JSON.stringify({ ...stored, activeKey: "file:gone" }) : '{"order":["file:a"';
  localStorage.setItem(`norvane:tabs:me:${SCOPE}`, record);
  signIn("me");
  expect(order()).toEqual(expected);
  expect(Object.keys(tabScope(SCOPE).items)).toEqual(expected);
  expect(tabs().getActiveKey(SCOPE)).toBe(expected[0] ?? null);
});
