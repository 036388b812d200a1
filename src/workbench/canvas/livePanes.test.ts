import { expect, test } from "vitest";
import { conversationScopeKey, draftScopeKey } from "#src/shell/conversationScopes.ts";
import { type LivePane, nextLivePanes } from "./livePanes.ts";

const NOTES = "file:/notes.md";

/** A window in which somebody goes from task to task. */
function openWindow({ unsaved = "", notKept = "" } = {}) {
  const scopes: Record<string, { items: Record<string, { tabKey: string; type: string; id: string }> }> = {};
  let panes: readonly LivePane[] = [];
  const open = (scopeKey: string, ...tabKeys: string[]) => {
    const item = (tabKey: string) => ({ tabKey, type: "file", id: tabKey });
    scopes[scopeKey] = { items: Object.fromEntries(tabKeys.map((tabKey) => [tabKey, item(tabKey)])) };
  };
  return {
    scopes,
    open,
    look(scopeKey: string, ...shown: string[]) {
      panes = nextLivePanes(panes, {
        shown,
        spaceId: "space",
        scopeKey,
        scopes,
        isKeptAlive: ({ tabKey }) => tabKey !== notKept,
        isUnsaved: (tabKey) => tabKey === unsaved,
      });
      return panes;
    },
  };
}

test("behind what shows the last twelve panes of all tasks live on, and whatever isn't saved", () => {
  const { open, look } = openWindow({ unsaved: "file:0", notKept: "file:19" });
  for (let task = 0; task <= 20; task++) {
    open(`task ${task}`, `file:${task}`);
    look(`task ${task}`, `file:${task}`);
  }
  const panes = look("task 20", "file:20");
  expect(panes.map(({ tabKey }) => tabKey)).toEqual([
    "file:20",
    ...[18, 17, 16, 15, 14, 13, 12, 11, 10, 9, 8, 7].map((task) => `file:${task}`),
    "file:0",
  ]);
  // the same answer ends the drawing
  expect(look("task 20", "file:20")).toBe(panes);
});

test("a pane goes with its tab, and a tab that is still on its way has none", () => {
  const { open, look } = openWindow();
  open("task", NOTES, "file:/a");
  look("task", NOTES);
  open("task", "file:/a");
  expect(look("task", NOTES)).toEqual([]);
});

test("a pane is the same one after its tab got another key, or went from a new task to its conversation", () => {
  const { scopes, open, look } = openWindow();
  const draft = draftScopeKey("space");
  open(draft, NOTES);
  const [pane] = look(draft, NOTES);

  const conversation = conversationScopeKey("first");
  delete scopes[draft];
  open(conversation, NOTES);
  expect(look(conversation, NOTES)).toEqual([{ ...pane, scopeKey: conversation }]);

  open(conversation, "file:/plan.md");
  Object.assign(scopes[conversation]!.items["file:/plan.md"]!, { originTabKey: NOTES });
  expect(look(conversation, "file:/plan.md")).toMatchObject([{ id: pane!.id, tabKey: "file:/plan.md" }]);
});
