/*
 * Runs linesBetween on short texts and checks the result in two forms: first the rows with their
 * signs and gaps, then only the words marked as changed.
 */
import { expect, it } from "vitest";
import { linesBetween } from "./versionDiffView.tsx";

/**
 * The blank lines that join the texts don't show up in any row, since linesBetween drops empty
 * lines.
 */
const shown = (previous: string[], current: string[]) =>
  linesBetween(previous.join("\n\n"), current.join("\n\n")).map(({ kind, text, skipped }) =>
    kind === "gap" ? `${skipped} more` : `${{ add: "+", remove: "−", same: " " }[kind]}${text}`,
  );

it("shows what changed with a few lines around it", () => {
  const same = ["one", "two", "three", "four", "five", "six"];
  expect(shown(["old", ...same], ["new", ...same])).toEqual([
    "−old",
    "+new",
    ...same.map((line) => ` ${line}`),
  ]);
  // Seven unchanged lines are one too many to show whole: two stay at each end, and 7 - 4 = 3 are
  // counted.
  expect(shown(["old", ...same, "seven"], ["new", ...same, "seven"])).toEqual([
    "−old",
    "+new",
    " one",
    " two",
    "3 more",
    " six",
    " seven",
  ]);
  expect(shown(["one"], ["one", "two"])).toEqual([" one", "+two"]);
});

it("marks the words that are new in a line that was there before, and none in another line", () => {
  const changed = (previous: string, current: string) =>
    linesBetween(previous, current).map(({ words = [] }) =>
      words.filter(({ isChanged }) => isChanged).map(({ text }) => text),
    );
  const clause = "The rent is 4,250 euros a month and is due on the third day.";
  expect(changed(clause, clause.replace("4,250", "4,000"))).toEqual([["250"], ["000"]]);
  // Less than half of the longer line is kept, so neither line gets words.
  expect(changed(clause, "Pets are welcome.")).toEqual([[], []]);
});
