/*
 * Checks closing and reopening against the tab store and the registry, with a `note` type whose
 * mocks decide how a closing goes. Tabs are opened through the store, closed with
 * `closeContextTab` and brought back with `reopenClosedTab`. The tests share one scope and don't
 * empty it, so later ones find tabs that earlier ones left, and the first relies on an empty scope
 * and on mocks without calls.
 */
import { expect, test, vi } from "vitest";
import { closeContextTab } from "./closeContextTab.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { contextRegistry } from "./contextRegistry.ts";
import { tabScope, useSpaceContextTabsStore } from "./useSpaceContextTabsStore.ts";

fillAccountsPort({ userId: () => "me" });
const SCOPE = { tabScopeKey: "conversation:s1", spaceId: "space1" };
const beforeClose = vi.fn(async () => true);
const onClose = vi.fn();
contextRegistry.register({
  type: "note",
  appId: "notes",
  persistOnly: true,
  renderPane: () => null,
  beforeClose,
  onClose,
  // `closeContextTab` doesn't remember a blank tab, so the id `blank` gives a closing that can't
  // be undone.
  isBlank: ({ id }) => id === "blank",
});

const tabs = () => useSpaceContextTabsStore.getState();
const open = (id: string, silent = false) =>
  tabs().openResourceTab(SCOPE.tabScopeKey, { type: "note", id, title: `Note ${id}`, silent });
const order = () => tabScope(SCOPE.tabScopeKey).order;

test("a tab closes once its type agrees, and comes back where the person asks for it", async () => {
  open("a");
  open("b");
  beforeClose.mockResolvedValueOnce(false);
  expect(await closeContextTab("note:b", SCOPE)).toBe(false);
  // A question that fails counts as a no: `mayClose` catches the rejection, so the caller gets
  // false instead of an error.
  beforeClose.mockRejectedValueOnce(new Error("can't ask"));
  expect(await closeContextTab("note:b", SCOPE)).toBe(false);
  expect([order(), onClose.mock.calls]).toEqual([["note:a", "note:b"], []]);

  expect(await closeContextTab("note:b", SCOPE)).toBe(true);
  // A silent opening doesn't bring back a tab that the person has closed.
  open("b", true);
  expect(order()).toEqual(["note:a"]);

  expect(tabs().reopenClosedTab(SCOPE.tabScopeKey)).toBe(true);
  expect(tabScope(SCOPE.tabScopeKey).items["note:b"]?.title).toBe("Note b");
  expect(tabs().reopenClosedTab(SCOPE.tabScopeKey)).toBe(false);
});

test("a tab that was closed by mistake comes back to its place, and beside the same ones", async () => {
  for (const id of ["left", "right", "last"]) open(id);
  tabs().splitTab(SCOPE.tabScopeKey, "note:left", "note:right", "bottom");
  tabs().splitTab(SCOPE.tabScopeKey, "note:right", "note:last", "right");
  const { order: before, splits } = tabScope(SCOPE.tabScopeKey);
  await closeContextTab("note:last", SCOPE);
  await closeContextTab("note:left", SCOPE);
  expect(tabScope(SCOPE.tabScopeKey).splits).toEqual([]);
  for (let count = 0; count < 2; count++) tabs().reopenClosedTab(SCOPE.tabScopeKey);
  expect([order(), tabScope(SCOPE.tabScopeKey).splits]).toEqual([before, splits]);

  // where they stand otherwise by now, they keep that
  await closeContextTab("note:last", SCOPE);
  // The split changes while `note:last` is closed, so that tab returns to its place in the order
  // but to no split.
  tabs().leaveSplit(SCOPE.tabScopeKey, "note:left");
  tabs().reopenClosedTab(SCOPE.tabScopeKey);
  expect([order(), tabScope(SCOPE.tabScopeKey).splits]).toEqual([before, []]);
});

test("what was closed before a restart can still be opened again, unless it was deleted", async () => {
  for (const id of ["x", "y", "z"]) open(id);
  const before = order();
  await closeContextTab("note:y", SCOPE);
  // Closed after `note:y`, yet the one reopening below has to bring `note:y`: blank and deleted
  // tabs are passed over.
  open("blank");
  await closeContextTab("note:blank", SCOPE);
  await closeContextTab("note:z", SCOPE);
  tabs().closeResourceTabEverywhere("note", "z");
  // Taking the user away and giving the same one back stands in for the restart.
  fillAccountsPort({ userId: () => null });
  fillAccountsPort({ userId: () => "me" });
  expect(order()).not.toContain("note:y");
  expect(tabs().reopenClosedTab(SCOPE.tabScopeKey)).toBe(true);
  expect(order()).toEqual(before.filter((key) => key !== "note:z"));
});

test("a type that fails to end its tab doesn't keep it open", async () => {
  open("c");
  // `release` turns this failure into true, so the store still closes the tab.
  onClose.mockRejectedValueOnce(new Error("gone already"));
  expect(await closeContextTab("note:c", SCOPE)).toBe(true);
  expect(order()).not.toContain("note:c");
});
