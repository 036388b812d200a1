/*
 * Plays a second window by editing the stored record by hand, and checks that a later save here
 * doesn't wipe out what the other one pinned.
 */
import { expect, test } from "vitest";
import { keepView } from "./keptViews.ts";

const KEY = "norvane-tables";
const readRecord = () => JSON.parse(localStorage.getItem(KEY) ?? "null");

test("views that people pin in two windows stay pinned", () => {
  keepView("here", { isPinned: true });
  // the person goes to the other window
  window.dispatchEvent(new Event("blur"));
  const record = readRecord();
  record.state.views.there = { isPinned: true };
  const newValue = JSON.stringify(record);
  localStorage.setItem(KEY, newValue);
  // Browsers send `storage` only to the other windows, so the test has to dispatch it itself.
  window.dispatchEvent(new StorageEvent("storage", { key: KEY, newValue }));

  keepView("again here", { isPinned: true });
  window.dispatchEvent(new Event("blur"));
  expect(Object.keys(readRecord().state.views)).toEqual(["here", "there", "again here"]);
});
