/*
 * Pins down which colour a choice ends up with. `withColors` is run over lists that mix picked,
 * inherited and missing colours, and `choicesNamed` directly, to see where a field's sequence
 * starts and how it goes on.
 */
import { expect, test } from "vitest";
import { choicesNamed, withColors } from "./choiceColors.ts";

test("choices without a colour keep the one they had, and else get one that no other has", () => {
  // red is the last of the soft ones: it looks like an alarm
  const [first, second, third] = ["#E0DEDA", "#C3E2FF", "#ECDDB5"];
  const named = (...names: string[]) => names.map((name) => ({ value: name, label: name }));
  expect(withColors(named("Open", "Busy")).map(({ color }) => color)).toEqual([first, second]);

  const before = [{ value: "Open", label: "Open", color: second! }, ...named("Busy")];
  const renamed = { value: "New", label: "New", was: "Open" };
  // "Done" and "New" settle their colours first. "Busy" has none in `before` either, so it gets
  // the first soft colour, and "Late" skips the second, which "New" inherits through `was`.
  const choices = [{ ...named("Done")[0]!, color: "red" }, renamed, ...named("Busy", "Late")];
  expect(withColors(choices, before)).toEqual([
    { value: "Done", label: "Done", color: "red" },
    { ...renamed, color: second },
    { value: "Busy", label: "Busy", color: first },
    { value: "Late", label: "Late", color: third },
  ]);
});

test("the next field of a table begins with other colours, and none with red", () => {
  const colorsOf = (before: number) =>
    choicesNamed("abcdefghi".split(""), [], before).map(({ color }) => color);
  expect(colorsOf(1)).toEqual([...colorsOf(0).slice(4, 8), ...colorsOf(0).slice(0, 4), "#FFD0CF"]);
  const [first, second] = choicesNamed(["a", "b"], [], 1);
  // The count of fields is left out here, so only the known colour of "a" makes the sequence go on
  // at the fifth soft colour.
  expect(choicesNamed(["b"], [first!])).toEqual([second]);
});
