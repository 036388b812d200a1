/*
 * Feeds resource events to `followInTabs` and looks at the tabs that are left in one
 * conversation's scope. The tabs' store is the real one, as are the registers of unsaved and held
 * tabs, so the cases cover how these work together. They go from opening what an agent makes,
 * through new names, to the reasons for which a tab outlives its resource.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { holdTab } from "#src/shell/heldTabs.ts";
import { reportSaved, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { followInTabs } from "./followInTabs.ts";

/**
 * Has to be the scope that belongs to the session in `byAgent`, or what the agent makes would open
 * where no test looks.
 */
const SCOPE = "conversation:s1";
/**
 * The resource's id and its entry's id differ, so that a test shows which of them a tab is known
 * by.
 */
const event = (type: string, id: string, more: object = {}) => ({
  type: `resource_${type}`,
  resource_type: "kivdoc",
  resource_id: id,
  context_item_id: `item-${id}`,
  organization_id: "o1",
  space_id: "",
  title: `Page ${id}`,
  ...more,
});
/**
 * The count of tabs for a run lives in the module and isn't cleared between tests. Another test
 * that opens tabs needs a run id of its own.
 */
const byAgent = { run: { id: "run-1", session_id: "s1" } };

beforeEach(() => {
  // Without a handler for its type a created resource opens no tab at all.
  for (const type of ["kivdoc", "file"])
    contextRegistry.register({ type, appId: type, persistOnly: true, renderPane: () => null });
  useSpaceContextTabsStore.getState().clearSpaceTabs(SCOPE);
});

test("what an agent makes opens beside its conversation, and only the first in front of nothing", () => {
  // No run comes with this one: what the person makes opens nothing by itself.
  followInTabs(event("created", "mine"));
  expect(tabScope(SCOPE).order).toEqual([]);
  // a file that the agent has changed is listed among the tabs, and doesn't show
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  // Silent, so the scope has a tab but no active one. That is why `kivdoc:a` still comes to the
  // front below, and the file after it doesn't.
  openResourceTab(SCOPE, { type: "file", id: "price.js", title: "price.js", silent: true });
  followInTabs(event("created", "a", byAgent));
  followInTabs(event("created", "f", { ...byAgent, resource_type: "file", space_id: "w1" }));
  const { activeKey, order, items } = tabScope(SCOPE);
  expect([activeKey, order]).toEqual(["kivdoc:a", ["file:price.js", "kivdoc:a", "file:item-f"]]);
  // A file in a space names that space as its host and leaves the organization out.
  expect(items["file:item-f"]!.meta).toEqual({ resource_id: "f", space_id: "w1" });
  // `a` and `f` have used two of the run's eight tabs, so six of these fifty open. With `price.js`
  // that makes nine.
  for (let count = 0; count < 50; count++) followInTabs(event("created", `more-${count}`, byAgent));
  expect(tabScope(SCOPE).order).toHaveLength(9);
});

test("a tab has its resource's present name, and ends with it, but never with words that nobody else has", () => {
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  for (const id of ["a", "b"]) openResourceTab(SCOPE, { type: "kivdoc", id, title: "Old" });
  followInTabs(event("updated", "a", { metadata: { icon: "🌊" } }));
  expect(tabScope(SCOPE).items["kivdoc:a"]).toMatchObject({ title: "Page a", meta: { icon: "🌊" } });

  const unsaved = { type: "kivdoc", id: "b", title: "b", save: async () => true };
  reportUnsaved(unsaved as never);
  for (const id of ["a", "b"]) followInTabs(event("trashed", id));
  expect(tabScope(SCOPE).order).toEqual(["kivdoc:b"]);
  // Takes the mark back, as clearing the tabs in `beforeEach` doesn't touch it.
  reportSaved(unsaved);
});

test("a file's tab follows it, whether a list or a message has led there", () => {
  const file = { resource_type: "file" };
  // Two tabs for one file: `f` as a message names it, `item-f` as a list does. One event has to
  // reach both.
  for (const id of ["f", "item-f"])
    useSpaceContextTabsStore.getState().openResourceTab(SCOPE, { type: "file", id, title: "Old" });
  followInTabs(event("updated", "f", file));
  expect(Object.values(tabScope(SCOPE).items).map(({ title }) => title)).toEqual(["Page f", "Page f"]);
  followInTabs(event("trashed", "f", file));
  expect(tabScope(SCOPE).order).toEqual([]);
});

test("somebody else's deletion closes no tab in which the person is writing", () => {
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  openResourceTab(SCOPE, { type: "kivdoc", id: "a", title: "Letter" });
  document.body.innerHTML = "<div role=tabpanel><textarea></textarea></div>";
  // The event must bubble, since it is sent from the field and noticed further up.
  document.querySelector("textarea")!.dispatchEvent(new Event("input", { bubbles: true }));
  followInTabs(event("trashed", "a", { user_id: "ben" }));
  expect(tabScope(SCOPE).order).toEqual(["kivdoc:a"]);
  // Puts only the next reading of the clock a minute ahead. The typing is then long over, and the
  // same person's deletion closes the tab.
  vi.spyOn(performance, "now").mockReturnValueOnce(performance.now() + 60_000);
  followInTabs(event("deleted", "a", { user_id: "ben" }));
  expect(tabScope(SCOPE).order).toEqual([]);
});

test("a tab that shows something to an audience outlasts its deletion until that is over", () => {
  useSpaceContextTabsStore.getState().openResourceTab(SCOPE, { type: "kivdoc", id: "a", title: "Talk" });
  const release = holdTab("kivdoc:a");
  followInTabs(event("trashed", "a"));
  expect(tabScope(SCOPE).order).toEqual(["kivdoc:a"]);
  // The closing was only put off: letting go carries it out, without another event.
  release();
  expect(tabScope(SCOPE).order).toEqual([]);
});
