/*
 * Follows links through parsing and routing to what a person ends up with: a tab in the store, a
 * call to the host, or a refusal. The host is a stub on the global object and the one backend call
 * is mocked, while the context registry and the stores are the real ones. These are shared by all
 * tests here, so each test starts from cleared tabs and a single space.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { apiService } from "#src/services/api.ts";
import { parseResourcePointer } from "./resourcePointer.ts";
import { openResourceUrlInSpace, resourceRouter } from "./resourceRouter.ts";

/**
 * openResourceUrlInSpace gets no space in these tests, so the router has to derive space1 from
 * this key; the spaceId expected of the memo tab shows that it does.
 */
const SCOPE = "conversation:draft:space1";
const FOLDERS = ["/work/docs", "C:/work/docs"];
const FILES = [
  "/work/a b.ts",
  "/work/a.ts",
  "/work/docs/plan.md",
  "/work/docs/C#.md",
  "/work/Makefile",
  "C:/work/a.ts",
];
const openExternal = vi.fn(async () => ({ success: true }));
const openPath = vi.fn(async () => ({ success: true }));
const fileSystem = {
  pathExists: async (path: string) => ({
    success: /^(\/|C:\/)work\//.test(path),
    exists: [...FOLDERS, ...FILES].includes(path),
    isDirectory: FOLDERS.includes(path),
    isFile: FILES.includes(path),
  }),
};

contextRegistry.register({ type: "file", appId: "files", renderPane: () => null });
contextRegistry.register({ type: "note", appId: "notes", backendAliases: ["memo"], renderPane: () => null });

const tabs = () => useSpaceContextTabsStore.getState();
const activeTab = () => tabScope(SCOPE).items[tabs().getActiveKey(SCOPE) ?? ""];

beforeEach(() => {
  // Forgets the recorded calls but keeps the success answers, so the call lists checked below hold
  // the calls of one test.
  vi.clearAllMocks();
  vi.stubGlobal("Norvane", { openExternal, openPath, fileSystem });
  tabs().clearSpaceTabs(SCOPE);
  useSpaceStore.setState({ spaces: [{ id: "space1", working_dir: "/work" } as WorkspaceRecord] });
});

// A path is tried whole before its "#" part is cut off: docs/C#.md is found at once,
// docs/plan.md#next-steps at the second try. In ./a%20b.ts:12:3 the line is 12 and the 3 is
// dropped.
test.each([
  ["docs/plan.md", "/work/docs/plan.md", undefined],
  ["./a%20b.ts:12:3", "/work/a b.ts", 12],
  ["a.ts:12", "/work/a.ts", 12],
  ["Makefile:3", "/work/Makefile", 3],
  ["docs/plan.md#next-steps", "/work/docs/plan.md", undefined],
  ["docs/C#.md", "/work/docs/C#.md", undefined],
  ["file:///work/a%20b.ts#L7-L9", "/work/a b.ts", 7],
  ["C:\\work\\a.ts:4", "C:/work/a.ts", 4],
  ["C:%5Cwork%5Ca.ts:4", "C:/work/a.ts", 4],
  ["norvane://resource/file/docs%2Fplan.md?title=Plan&line=3", "/work/docs/plan.md", 3],
])("%s shows the file %s at line %s", async (link, path, line) => {
  expect(await openResourceUrlInSpace(link, SCOPE)).toEqual({
    outcome: "in_space_opened",
    tabKey: `file:${path}`,
  });
  expect(activeTab()).toMatchObject({ type: "file", id: path, meta: { path, working_dir: "/work" } });
  expect(activeTab()?.meta?.["line"]).toBe(line);
});

test("a resource opens as a tab of its app, whatever the backend calls it", async () => {
  await openResourceUrlInSpace("norvane://resource/memo/m1?title=Ideas&run=r1", SCOPE);
  expect(activeTab()).toMatchObject({
    type: "note",
    id: "m1",
    title: "Ideas",
    meta: { run: "r1", spaceId: "space1" },
  });
});

test("a tab bears the name that its resource has now, whatever the link calls it", async () => {
  contextRegistry.register({ type: "kivdoc", appId: "kivdoc", renderPane: () => null });
  const api = vi.spyOn(apiService, "call").mockResolvedValue({ name: "Plan 2027" });
  const pointer = parseResourcePointer("norvane://resource/kivdoc/d1?title=Plan");
  await resourceRouter.open("space1", pointer, { tabScopeKey: SCOPE, registerOnly: true });
  expect(tabScope(SCOPE).items["kivdoc:d1"]?.title).toBe("Plan 2027");

  // From here the tab has a title of its own, which wins over the link's "Plan". The backend is
  // asked only when a registerOnly open finds no title in a tab, hence the single call.
  tabs().syncOpenResourceTabTitle({ type: "kivdoc", id: "d1", title: "Plan 2028" });
  await openResourceUrlInSpace("norvane://resource/kivdoc/d1?title=Plan", SCOPE);
  expect(activeTab()?.title).toBe("Plan 2028");
  expect(api).toHaveBeenCalledOnce();
});

test("an agent that has changed an open file leaves its person where they are in it", async () => {
  const open = (link: string, registerOnly: boolean) =>
    resourceRouter.open("space1", parseResourcePointer(link), { tabScopeKey: SCOPE, registerOnly });
  await open("a.ts", false);
  const before = activeTab();
  // Within the same millisecond a renewed opened_at could equal the old one, and a needless change
  // would go unnoticed.
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(Number(before?.meta?.["opened_at"])));
  await open("a.ts", true);
  expect(activeTab()).toBe(before);
  await open("a.ts:12", true);
  expect(activeTab()?.meta?.["line"]).toBe(12);
});

test("web pages and folders open outside of the window", async () => {
  expect(await openResourceUrlInSpace("https://example.com/a?b=1", SCOPE)).toEqual({
    outcome: "opened_outside",
  });
  expect(await openResourceUrlInSpace("docs", SCOPE)).toEqual({ outcome: "opened_outside" });
  for (const link of ["www.example.com/a", "localhost:3000"]) await openResourceUrlInSpace(link, SCOPE);
  expect([openExternal.mock.calls, openPath.mock.calls]).toEqual([
    [["https://example.com/a?b=1"], ["https://www.example.com/a"], ["http://localhost:3000"]],
    [["/work/docs"]],
  ]);
});

// The last link has neither type nor id, so it counts as no resource, names no file either, and
// ends without a handler.
test.each([
  ["/etc/passwd"],
  ["docs/gone.md"],
  ["javascript:alert(1)"],
  ["ms-settings:privacy"],
  ["norvane://resource/unheard-of/1"],
  ["norvane://resource//"],
])("%s is refused in words and reaches no program", async (link) => {
  const outcome = await openResourceUrlInSpace(link, SCOPE);
  expect(outcome).toEqual({ outcome: "error", errorMessage: expect.any(String) });
  expect(openExternal).not.toHaveBeenCalled();
  expect(openPath).not.toHaveBeenCalled();
  expect(activeTab()).toBeUndefined();
});
