import { expect, it } from "vitest";
import { linesBetween } from "./versionDiffView.tsx";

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
