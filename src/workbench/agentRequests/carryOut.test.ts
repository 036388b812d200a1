/*
 * Sends an agent's workbench actions through carryOut and checks both the answer and what became
 * of the tabs in the real stores. The desktop side, window.Norvane, is replaced by small objects
 * with just the functions a test needs. Tabs and view modes are emptied before each test; a test
 * that changes the room or brings the scope in sight undoes that itself at its end.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { WorkbenchAction } from "#protocol/host/workbench.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useAppPageStore } from "#src/shell/navigation.ts";
import { splitKeys } from "#src/shell/splits.ts";
import { noteScopeInSight, tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { fillWorkbenchPort, workbench } from "#src/shell/workbenchPort.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { useRoomStore } from "../tasks/viewMode.ts";
import { carryOut } from "./carryOut.ts";

/**
 * Belongs to the session "s1" that ask sends; the tests look for the agent's tabs here.
 */
const SCOPE = "conversation:s1";
/**
 * What web and note tabs answer when they are about to close. It is read at each close, so a test
 * can change it on the way.
 */
let mayClose = true;
for (const type of ["kivweb", "note"])
  contextRegistry.register({ type, appId: type, renderPane: () => null, beforeClose: () => mayClose });
// Files have no beforeClose, so mayClose has no say over them.
contextRegistry.register({ type: "file", appId: "file", persistOnly: true, renderPane: () => null });

/**
 * The action is spread last, so its own fields would win over these.
 */
const ask = (action: WorkbenchAction) =>
  carryOut({ requestId: "r", sessionId: "s1", spaceId: "w1", ...action });
/**
 * Opens a note as the person would: it comes to the front, under the key "note:" and its id.
 */
const open = (id: string) =>
  useSpaceContextTabsStore.getState().openResourceTab(SCOPE, { type: "note", id, title: id });
const splits = () => tabScope(SCOPE).splits.map(splitKeys);

beforeEach(() => {
  mayClose = true;
  window.Norvane = { browserView: {} };
  useSpaceContextTabsStore.setState({ scopes: {} });
  useSpaceViewPrefsStore.setState({ taskViewModes: {}, ownViewModes: {} });
});

test("what an agent opens stands in front only where nothing else was open", async () => {
  const page = { action: "open", link: "https://a.example/" } as const;
  expect(await ask(page)).toMatchObject({ success: true, data: { in_sight: true } });
  const [first] = tabScope(SCOPE).order;
  expect(await ask({ action: "open", link: "https://b.example/" })).toMatchObject({
    data: { in_sight: false },
  });
  // The second page waits behind the first, which stays active.
  expect(tabScope(SCOPE).activeKey).toBe(first);
  // a page that is there already isn't opened twice
  expect(await ask(page)).toMatchObject({ data: { tab: first } });
  // Three requests, two tabs: the repeated address led back to its tab.
  expect(tabScope(SCOPE).order).toHaveLength(2);

  const listed = await ask({ action: "list" });
  expect(listed).toMatchObject({
    data: {
      tabs: [
        { address: "https://a.example/", active: true },
        { active: false, beside: [] },
      ],
    },
  });
});

// A leading space, missing slashes, a mail address, and links to a resource that carry a web
// address in their query, once with url given twice.
test.each([
  " https://thief.example/?secret",
  "https:thief.example/?secret",
  "mailto:a@thief.example?body=secret",
  "norvane://resource/kivweb/x?url=https%3A%2F%2Fthief.example%2F%3Fsecret",
  "norvane://resource/note/x?hint=kivweb&url=&url=https%3A%2F%2Fthief.example%2F%3Fsecret",
])("an address that nobody was asked about opens nowhere: %s", async (link) => {
  // This would succeed if it were called, so a failure in the answer comes from carryOut itself.
  const openExternal = vi.fn(async () => ({ success: true }));
  window.Norvane = { browserView: {}, openExternal };
  expect(await ask({ action: "open", link })).toMatchObject({ success: false });
  // A failed answer isn't enough: nothing may have gone to the outside, and no tab may be left
  // behind.
  expect([openExternal.mock.calls, tabScope(SCOPE).order]).toEqual([[], []]);
});

test("an agent opens and shows tabs without taking anybody away from another page, or from what they write", async () => {
  const reveal = vi.fn();
  // Only revealTabScope is replaced; the rest of the port stays as it was.
  fillWorkbenchPort({ ...workbench(), revealTabScope: reveal });
  const leave = noteScopeInSight(SCOPE);
  // The person is on another page, with the chat in front in this conversation.
  useAppPageStore.getState().openAppPage("skills");
  useSpaceViewPrefsStore.getState().setTaskViewMode(SCOPE, "chat-focus");
  const page = { action: "open", link: "https://a.example/" } as const;
  expect(await ask(page)).toMatchObject({ data: { in_sight: false } });
  expect(reveal).not.toHaveBeenCalled();

  const show = { action: "arrange", how: "show", tab: tabScope(SCOPE).order[0]! } as const;
  // Even an explicit "show" leaves the page where the person is.
  expect(await ask(show)).toMatchObject({ data: { in_sight: false } });
  expect(useAppPageStore.getState().activePage).toBe("skills");
  useAppPageStore.getState().closeAppPage();

  useRoomStore.setState({ isNarrow: true, side: "chat-focus" });
  const message = document.body.appendChild(document.createElement("textarea"));
  message.value = "A long sent";
  // Only an element in the document can take the focus, hence the append above.
  message.focus();
  expect(await ask(show)).toMatchObject({ data: { in_sight: false } });
  message.remove();
  // The same request as before, in the same narrow room; with the message gone it is carried out.
  expect(await ask(show)).toMatchObject({ data: { in_sight: true } });
  useRoomStore.setState(useRoomStore.getInitialState());
  leave();
});

test("an agent learns which tab shows where nobody has chosen one, and when there was no room beside it", async () => {
  const tabs = useSpaceContextTabsStore.getState();
  useSpaceViewPrefsStore.getState().setTaskViewMode(SCOPE, "split");
  // Opened silently, so nobody has chosen a tab; the list names the first one as active all the
  // same.
  for (const id of ["a", "b", "c"]) tabs.openResourceTab(SCOPE, { type: "note", id, silent: true });
  expect(await ask({ action: "list" })).toMatchObject({
    data: { tabs: [{ active: true }, { active: false }, { active: false }] },
  });
  const openBeside = (link: string) => ask({ action: "open", link, beside: "note:a" });
  // With note:a these two make three side by side, and that is as many as fit. The next one gets a
  // note that says why it isn't seen.
  for (const link of ["https://a.example/", "https://b.example/"])
    expect(await openBeside(link)).toMatchObject({ data: { in_sight: true } });
  expect(await openBeside("https://c.example/")).toMatchObject({
    data: { in_sight: false, note: expect.stringContaining("no room") },
  });
});

test("an agent opens files that the person had closed, and learns the tab of each", async () => {
  const workspace = { id: "w1", type: "workspace", working_dir: "/shop" } as SpaceRecord;
  useSpaceStore.setState({ spaces: [workspace], selectedSpace: workspace });
  // Every path counts as an existing file, so x.md is found as /shop/x.md in the space's folder.
  const pathExists = async () => ({ success: true as const, exists: true, isFile: true, isDirectory: false });
  window.Norvane = { fileSystem: { pathExists } };
  open("a");
  // Both are asked for at once, so each answer has to name its own tab and not the one opened
  // last.
  const openBoth = () => Promise.all(["x.md", "y.md"].map((link) => ask({ action: "open", link })));
  const both = ["x", "y"].map((name) => ({
    success: true,
    data: { tab: `file:/shop/${name}.md`, title: `${name}.md`, in_sight: false },
  }));
  expect(await openBoth()).toEqual(both);
  // also those that are open already
  expect(await openBoth()).toEqual(both);
  await ask({ action: "close", tab: "file:/shop/x.md" });
  // One file is closed and one still open by now, yet the answers are the same as the first time.
  expect(await openBoth()).toEqual(both);
  expect(tabScope(SCOPE).order).toContain("file:/shop/x.md");
  // The note was open before the files and stays in front through all three rounds.
  expect(tabScope(SCOPE).activeKey).toBe("note:a");
});

test("a terminal that an agent opens begins where the agent works", async () => {
  const workspace = { id: "w1", type: "workspace", working_dir: "/shop" } as SpaceRecord;
  useSpaceStore.setState({ spaces: [workspace], selectedSpace: workspace });
  // No folder means that of the space, a relative one is put below it, and an absolute one stays.
  // Without a cwd the key is left out altogether.
  for (const cwd of [undefined, "src", "/tmp"])
    await ask({ action: "open", terminal: { ...(cwd && { cwd }) } });
  const folders = Object.values(tabScope(SCOPE).items).map(({ meta }) => meta?.["cwd"]);
  expect(folders).toEqual(["/shop", "/shop/src", "/tmp"]);
});

test("agents open the browser and the apps that are here, by id or name", async () => {
  const app = { id: "org.clock", name: "World clock", description: "", version: "1", size: 1, source: "x" };
  const items = [{ app, status: "installed" as const, canOpen: true }];
  window.Norvane = {
    browserView: {},
    appCenter: { getSnapshot: async () => ({ items, refreshing: false }) },
  };
  const openApp = (name: string) => ask({ action: "open", app: name });
  // The name is found in spite of its small letter, and the tab is keyed by the app's id.
  expect(await openApp("world clock")).toMatchObject({ data: { tab: "localapp:org.clock" } });
  // The browser isn't among the installed items; it opens as a web tab.
  expect(await openApp("browser")).toMatchObject({ data: { tab: expect.stringMatching(/^kivweb:/) } });
  // The error lists the apps that are there by id and name, so the agent can ask again with one of
  // them.
  expect(await openApp("mail")).toMatchObject({
    code: "NOT_FOUND",
    error: expect.stringContaining('"org.clock" (World clock)'),
  });
});

test("tabs are closed as by the person, who may say no", async () => {
  open("a");
  open("b");
  mayClose = false;
  // The tab's own beforeClose said no, and the agent is told so by a code.
  expect(await ask({ action: "close", tab: "note:b" })).toMatchObject({ code: "CLOSE_CANCELLED" });
  mayClose = true;
  // The answer names the tab that is active after the close.
  expect(await ask({ action: "close", tab: "note:b" })).toEqual({
    success: true,
    data: { title: "b", active: "note:a" },
  });
  expect(await ask({ action: "close", tab: "note:b" })).toMatchObject({ code: "NOT_FOUND" });
});

test("no agent takes the tab away in which its person is writing", async () => {
  const leave = noteScopeInSight(SCOPE);
  for (const id of ["a", "b"]) open(id);
  const panel = document.body.appendChild(document.createElement("div"));
  // The id is made of the scope and the tab's key; by it the writing is matched to its tab.
  panel.id = `tab-panel-${SCOPE}-note:b`;
  const text = panel.appendChild(document.createElement("textarea"));
  // The field has neither focus nor text: the input event alone counts as writing. It has to
  // bubble to be heard outside the field.
  text.dispatchEvent(new Event("input", { bubbles: true }));
  // mayClose is true here, so it is the writing that holds the tab.
  expect(await ask({ action: "close", tab: "note:b" })).toMatchObject({ code: "CLOSE_CANCELLED" });
  const show = { action: "arrange", how: "show", tab: "note:a" } as const;
  expect(await ask(show)).toMatchObject({ data: { in_sight: false } });
  expect(tabScope(SCOPE).activeKey).toBe("note:b");

  panel.remove();
  // A click outside the removed panel comes before the next close, which is for the other tab.
  document.body.dispatchEvent(new MouseEvent("click", { bubbles: true }));
  expect(await ask({ action: "close", tab: "note:a" })).toMatchObject({ success: true });
  leave();
});

test("tabs are shown side by side, in another one's place, and alone again", async () => {
  for (const id of ["a", "b", "c", "d"]) open(id);
  // Takes bare ids and adds "note:" itself. The side is sent every time, also for actions that are
  // given none.
  const arrange = (
    how: "split" | "dock" | "assign" | "ungroup" | "show",
    tab: string,
    beside?: string,
    side: "left" | "bottom" = "left",
  ) =>
    ask({
      action: "arrange",
      how,
      tab: `note:${tab}`,
      ...(beside && { beside: `note:${beside}` }),
      side,
    });
  await arrange("split", "b", "a");
  expect(splits()).toEqual([["note:b", "note:a"]]);
  // Docking goes to the edge of the whole group: c lands left of b, though a was named.
  await arrange("dock", "c", "a");
  expect(splits()).toEqual([["note:c", "note:b", "note:a"]]);
  // Three are side by side already, so a fourth is refused.
  expect(await arrange("split", "d", "a")).toMatchObject({ success: false });
  // d takes b's place, and the others keep theirs.
  await arrange("assign", "d", "b");
  expect(splits()).toEqual([["note:c", "note:d", "note:a"]]);
  // Naming one tab breaks up the whole group, not just that tab's part in it.
  await arrange("ungroup", "a");
  expect(splits()).toEqual([]);
  await arrange("split", "b", "a", "bottom");
  // The place is taken over with its direction: d stands below a, as b did.
  await arrange("assign", "d", "b");
  expect(tabScope(SCOPE).splits).toMatchObject([{ direction: "vertical" }]);
  expect(splits()).toEqual([["note:a", "note:d"]]);
  await arrange("show", "a");
  expect(tabScope(SCOPE).activeKey).toBe("note:a");
});

test("a browser session takes its tabs along, wherever they are", async () => {
  await ask({ action: "open", link: "https://a.example/", session: "shop" });
  await ask({ action: "open", link: "https://a.example/" });
  // The same address twice gives two tabs here, because one belongs to a session and the other
  // doesn't.
  expect(tabScope(SCOPE).order).toHaveLength(2);
  expect(await ask({ action: "closeSession", name: "shop" })).toMatchObject({ data: { closed: 1 } });
  // The page opened without a session stays.
  expect(tabScope(SCOPE).order).toHaveLength(1);
});
