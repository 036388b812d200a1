/*
 * Checks which entries the list shows and in what order, and when a name to save gets an ending,
 * with a type of two endings as the example.
 */
import { expect, test } from "vitest";
import { completeName, visibleEntries } from "./entries.ts";

const text = { name: "Text", extensions: ["txt", "md"] };
/**
 * Here a leading dot makes an entry hidden; the tested code reads the flag, not the name.
 */
const entry = (name: string, isFolder = false) => ({
  name,
  isFolder,
  hidden: name.startsWith("."),
  size: 0,
  modified: 0,
});

test("folders come first, then what fits the type, as people count", () => {
  const entries = ["10.txt", "2.TXT", "a.pdf", ".hidden.txt"].map((name) => entry(name));
  const shown = (showHidden: boolean) =>
    visibleEntries([...entries, entry("z", true)], { filter: text, showHidden }).map(({ name }) => name);
  // "a.pdf" fits neither ending and drops out, "2.TXT" fits despite its case, and the folder needs
  // no ending.
  expect(shown(false)).toEqual(["z", "2.TXT", "10.txt"]);
  expect(shown(true)).toEqual(["z", ".hidden.txt", "2.TXT", "10.txt"]);
});

test.each([
  ["report", text, "report.txt"],
  ["report.MD", text, "report.MD"],
  ["report.v2", text, "report.v2.txt"],
  ["report", { name: "All", extensions: ["*"] }, "report"],
  ["report", undefined, "report"],
])("%s is saved with the type %j as %s", (name, filter, completed) => {
  expect(completeName(name, filter)).toBe(completed);
});
