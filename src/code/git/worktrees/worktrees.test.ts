/*
 * Tests how a worktree's folder is named, which requests are refused, and what moves along when a
 * conversation switches to a new worktree. The first tests call pure functions with tables of
 * cases. The later ones run the real creation and switch against a mocked host and then look into
 * the shared stores for the binding, tabs, open files and composer references. Those stores
 * outlive a single test, so the setup before each one empties bindings and tabs.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { useSessionCodeRootStore } from "#src/chat/runtime/sessionCodeRoots.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { openTab } from "#src/shell/openTab.ts";
import { reportSaved, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { openCodeChangesTab, registerChangesTab, rehomeFileTabs } from "../changesTab.ts";
import { holdFilesOfRoots } from "../../folder/openInRoots.ts";
import { openFile } from "../../pane/session.ts";
import {
  getKivCodeWorkspaceSessionKey,
  readWorkspaceSession,
  useKivCodeStore,
} from "../../pane/useKivCodeStore.ts";
import { createWorktreeAndSwitch, findWorktreeRefusal } from "./createWorktree.ts";
import { cleanFolderName, suggestWorktreePath } from "./location.ts";

// The slash in "fix/cents" becomes a dash, so that it stays one folder. "main" is taken and gets
// the first free number, which starts at 2. Of ".." nothing is left after cleaning, so the
// fallback "worktree" steps in. The root's trailing slash mustn't show up in the result.
test.each([
  ["fix/cents", [], "/code/shop-worktrees/fix-cents"],
  ["main", ["/code/shop", "/code/shop-worktrees/main"], "/code/shop-worktrees/main-2"],
  ["..", [], "/code/shop-worktrees/worktree"],
])("a worktree for %s goes beside the repository", (branch, existing, path) => {
  expect(suggestWorktreePath("/code/shop/", branch, existing)).toBe(path);
});

test("a folder's name can't lead elsewhere", () => {
  // Trimming gives "../a\b:c", replacing the separators gives "..-a-b-c", and cutting dots and
  // dashes from the start leaves "a-b-c".
  expect(cleanFolderName(" ../a\\b:c ")).toBe("a-b-c");
});

// "old fix" counts as existing because it is compared as "old-fix"; a blank name is refused before
// any look at the list.
test.each([
  ["new", true, undefined],
  ["main", true, "branch_exists"],
  ["old fix", true, "branch_exists"],
  ["main", false, undefined],
  ["new", false, "branch_not_found"],
  [" ", true, "branch_required"],
])("branch %j, new: %s", (branch, createBranch, refusal) => {
  const request = { path: "/x", branch, createBranch, existingBranchNames: ["main", "old-fix"] };
  expect(findWorktreeRefusal(request)).toBe(refusal);
});

const SCOPE = "conversation:s1";
const createWorktree = vi.fn();
const bindSessionCodeRoot = vi.fn();

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  vi.spyOn(console, "info").mockImplementation(() => undefined);
  registerChangesTab();
  useSessionCodeRootStore.setState({ bindings: {} });
  useSpaceContextTabsStore.setState({ scopes: {} });
  // mockReset also drops the answers set by an earlier test, so the successful ones have to be
  // given again.
  createWorktree.mockReset().mockResolvedValue({ success: true });
  // The mock gives back the root it was asked for, so the result of a switch shows which folder
  // was bound.
  bindSessionCodeRoot
    .mockReset()
    .mockImplementation(async ({ rootPath }) => ({ success: true, rootPath, revision: 1 }));
  // Built anew for each test, so a test may replace pathExists without affecting the next. By
  // default every path exists.
  window.Norvane = {
    git: { createWorktree },
    agent: { bindSessionCodeRoot },
    fileSystem: {
      pathExists: async () => ({ success: true, exists: true, isDirectory: true, isFile: false }),
    },
  };
});

const REQUEST = {
  sessionId: "s1",
  spaceId: "space",
  tabScopeKey: SCOPE,
  repoRoot: "/shop",
  previousRootPath: "/shop",
  path: "/shop-worktrees/fix",
  branch: "fix",
  createBranch: true,
  baseBranch: "main",
  existingBranchNames: ["main"],
};

test("the conversation goes on in its new worktree, and its tabs and references follow", async () => {
  openCodeChangesTab({ tabScopeKey: SCOPE, rootPath: "/shop", spaceId: "space", sessionId: "s1" });
  const ref = (path: string) => ({ id: path, type: "code_selection", resourceId: path, label: path });
  // One reference lies in the old folder and one outside it, to show that only the first is
  // touched by the switch.
  changeComposer(SCOPE, { contextRefs: [ref("/shop/a.ts"), ref("/elsewhere/b.ts")] });

  expect(await createWorktreeAndSwitch(REQUEST)).toEqual({
    ok: true,
    created: true,
    switched: true,
    rootPath: REQUEST.path,
  });
  expect(createWorktree).toHaveBeenCalledWith("/shop", {
    path: REQUEST.path,
    branch: "fix",
    createBranch: true,
    baseBranch: "main",
  });
  expect(useSessionCodeRootStore.getState().getBinding("s1")).toMatchObject({ rootPath: REQUEST.path });
  const { order, activeKey } = tabScope(SCOPE);
  // The changes tab is replaced by one for the new folder rather than joined by it, and it stays
  // the active tab.
  expect([order, activeKey]).toEqual([[`codechanges:${REQUEST.path}`], `codechanges:${REQUEST.path}`]);
  // The reference into the old folder is dropped, not rewritten to the new one.
  expect(composerContent(SCOPE).contextRefs.map(({ id }) => id)).toEqual(["/elsewhere/b.ts"]);
  expect(contextRegistry.getHandler("codechanges")).toBeDefined();
});

test("files in tabs of their own follow, but for those that aren't there and those with unsaved words", async () => {
  const absent = `${REQUEST.path}/old.ts`;
  window.Norvane!.fileSystem!.pathExists = async (path: string) => ({
    success: true,
    exists: path !== absent,
    isDirectory: false,
    isFile: true,
  });
  // One file for each case: it exists in the new folder, it is absent there, it has unsaved words,
  // it lies outside the old folder. Only the first may change its path, and the order of the tabs
  // must hold.
  for (const path of ["/shop/a.ts", "/shop/old.ts", "/shop/unsaved.ts", "/elsewhere/b.ts"])
    openTab(SCOPE, { type: "file", id: path, title: path, meta: { path } });
  const unsaved = {
    type: "file",
    id: "/shop/unsaved.ts",
    title: "",
    spaceId: null,
    status: "dirty" as const,
  };
  // This has to come before the move, which decides by what is reported as unsaved at that time.
  reportUnsaved({ ...unsaved, save: async () => undefined });

  await rehomeFileTabs({ tabScopeKey: SCOPE, previousRootPath: "/shop", nextRootPath: REQUEST.path });
  const { order, items } = tabScope(SCOPE);
  expect(order.map((key) => items[key]?.meta?.["path"])).toEqual([
    `${REQUEST.path}/a.ts`,
    "/shop/old.ts",
    "/shop/unsaved.ts",
    "/elsewhere/b.ts",
  ]);
  // The setup before each test doesn't take such reports back, so it is done here.
  reportSaved(unsaved);
});

test("files that are open in the code go along, and a folder with unsaved words stays beside the new one", async () => {
  holdFilesOfRoots();
  // Only new.ts is absent from the new worktree, as a file that was never committed would be.
  window.Norvane!.fileSystem!.pathExists = async (path: string) => ({
    success: true,
    exists: !path.endsWith("/fix/new.ts"),
    isDirectory: false,
    isFile: true,
  });
  // A workspace session is keyed by tab scope and folder, so the old and the new folder have
  // separate ones that can be compared.
  const sessionOf = (root: string) =>
    readWorkspaceSession(useKivCodeStore.getState(), getKivCodeWorkspaceSessionKey(SCOPE, root));
  const key = getKivCodeWorkspaceSessionKey(SCOPE, "/shop");
  // The order counts: b.ts is opened last and is therefore the active file, which has to be so in
  // the new folder too.
  for (const path of ["/shop/new.ts", "/shop/a.ts", "/shop/b.ts"])
    useKivCodeStore.getState().changeWorkspaceSession(key, (now) => openFile(now, path));
  openTab(SCOPE, { type: "kivcode", id: "/shop", title: "shop", meta: { path: "/shop" } });
  const unsaved = { type: "file", id: "/shop/a.ts", title: "", spaceId: null, status: "dirty" as const };
  reportUnsaved({ ...unsaved, save: async () => undefined });

  await createWorktreeAndSwitch(REQUEST);
  // new.ts is left out because it isn't there; a.ts is open here as well, although its unsaved
  // words belong to the old folder.
  expect(Object.values(sessionOf(REQUEST.path).groupsById)).toMatchObject([
    { openFiles: [`${REQUEST.path}/a.ts`, `${REQUEST.path}/b.ts`], activeFile: `${REQUEST.path}/b.ts` },
  ]);
  // The unsaved a.ts keeps the old folder's tab alive; the new one is added after it and becomes
  // active.
  expect(tabScope(SCOPE)).toMatchObject({
    order: ["kivcode:/shop", `kivcode:${REQUEST.path}`],
    activeKey: `kivcode:${REQUEST.path}`,
  });
  reportSaved(unsaved);
});

test("a worktree that the conversation can't use yet stays, and says so", async () => {
  bindSessionCodeRoot.mockResolvedValue({ success: false, reason: "session_busy", error: "at work" });
  const result = await createWorktreeAndSwitch(REQUEST);
  // The creation counts as a success even though the session was busy, and the host's reason is
  // passed through.
  expect(result).toMatchObject({ ok: true, switched: false, switchResult: { reason: "session_busy" } });
  // A refused switch mustn't leave a binding to the new folder behind.
  expect(useSessionCodeRootStore.getState().getBinding("s1")).toBeUndefined();

  // Now the creation itself is refused, and the result names that phase instead of the switch.
  createWorktree.mockResolvedValue({ success: false, code: "ALREADY_EXISTS", error: "" });
  expect(await createWorktreeAndSwitch(REQUEST)).toMatchObject({ ok: false, phase: "create" });
});
