/*
 * Checks what the registry lets a type do to the tabs while one of its own closes, and how names
 * and keys are read. `scope` plays the tab store: the registry reads it before and after
 * `onClose`, and the handlers under test change it in between.
 */
import { beforeEach, expect, test } from "vitest";
import { type ContextTypeHandler, contextRegistry } from "./contextRegistry.ts";

const SCOPE = { tabScopeKey: "conversation:s1", spaceId: "space1" };
const tab = { tabKey: "note:b", type: "note", id: "b" };
let scope = { activeKey: null as string | null, tabOrder: [] as string[] };

// The copy matters: a handler that sets `scope.activeKey` in place would otherwise change the
// earlier snapshot too, and no difference would show. It is shallow, so handlers must replace
// `tabOrder`, not edit it.
contextRegistry.setCloseGuardSnapshotProvider(() => ({ ...scope }));

beforeEach(() => {
  scope = { activeKey: "note:a", tabOrder: ["note:a", "note:b", "note:c"] };
});

/**
 * The registry keeps one handler for each type, so every call replaces the previous `note` handler
 * whole.
 */
function register(handler: Partial<ContextTypeHandler>): void {
  contextRegistry.register({ type: "note", appId: "notes", renderPane: () => null, ...handler });
}

test("a type may let go of its own tab, which then needs no closing", async () => {
  register({ onClose: () => void (scope.tabOrder = ["note:a", "note:c"]) });
  expect(await contextRegistry.dispatchClose(tab, SCOPE)).toEqual({ hasHandler: true, needsClose: false });

  register({ onClose: () => undefined });
  expect(await contextRegistry.dispatchClose(tab, SCOPE)).toEqual({ hasHandler: true, needsClose: true });

  register({});
  expect(await contextRegistry.dispatchClose(tab, SCOPE)).toEqual({ hasHandler: false, needsClose: true });
});

test("a type may move on from its own active tab", async () => {
  scope.activeKey = tab.tabKey;
  register({ onClose: () => void (scope.activeKey = "note:c") });
  expect(await contextRegistry.dispatchClose(tab, SCOPE)).toMatchObject({ needsClose: true });
});

test.each([
  ["activeKey + tabOrder(去除自身)", { activeKey: "note:c", tabOrder: ["note:a", "note:c"] }],
  ["tabOrder", { activeKey: "note:a", tabOrder: ["note:c", "note:b", "note:a"] }],
])("whoever moves other tabs while closing is stopped: %s", async (reason, after) => {
  register({ onClose: () => void (scope = after) });
  // Both expectations read this one promise, since a second closing would start from the scope
  // already moved.
  const closing = contextRegistry.dispatchClose(tab, SCOPE);
  await expect(closing).rejects.toThrow(
    `[ContextRegistry] handler.onClose 违反契约（修改了 ${reason}）: type=note tabKey=note:b\n`,
  );
  await expect(closing).rejects.toMatchObject({
    details: {
      activeKeyBefore: "note:a",
      tabOrderBefore: ["note:a", "note:b", "note:c"],
      tabOrderAfter: after.tabOrder,
    },
  });
});

test("names of the backend lead to their tab type, ids may hold colons", () => {
  register({ backendAliases: ["memo"] });
  expect(["memo", "note", "other"].map(contextRegistry.normalizeBackendType)).toEqual([
    "note",
    "note",
    "other",
  ]);
  // Only the first colon separates type from id; a key with either part empty, or without a colon,
  // gives undefined.
  expect(contextRegistry.parseTabKey("file:C:/notes.md")).toEqual({ type: "file", id: "C:/notes.md" });
  expect(["", ":a", "a:", "plain"].map(contextRegistry.parseTabKey)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});
