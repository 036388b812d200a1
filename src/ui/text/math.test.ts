/*
 * Pins the exact text that `withFormulas` returns: pairs with two equal sides hold prices and code
 * that must come through untouched.
 */
import { expect, test } from "vitest";
import { withFormulas } from "./math.ts";

// In the third pair "|" stands for a line break, because `String.raw` would keep "\n" as two
// characters.
test.each([
  [String.raw`Area \(\pi r^2\).`, String.raw`Area $$\pi r^2$$.`],
  ["1. So:\n   \\[\n   x = 1\n   \\]\n2. End", "1. So:\n   $$\n   x = 1\n   $$\n2. End"],
  [String.raw`So \[x \\[4pt] y\] holds`, String.raw`So |$$|x \\[4pt] y|$$| holds`.replaceAll("|", "\n")],
  ["So:\n  > $$x = 1$$\nand $$y$$", "So:\n  > $$\n  > x = 1\n  > $$\nand $$y$$"],
  ["$$x = y\n+ z$$\n\n$$a\n$$", "$$\nx = y\n+ z\n$$\n\n$$\na\n$$"],
  ["$$ is a number\n\n$$\nx\n$$", "\\$\\$ is a number\n\n$$\nx\n$$"],
  ["with $x^2$ and $n$", "with $$x^2$$ and $$n$$"],
  ["from $5 to $10, or $a/b", "from $5 to $10, or $a/b"],
  ["echo `$A^$B` in $HOME", "echo `$A^$B` in $HOME"],
])("%j has its formulas marked: %j", (text, marked) => {
  expect(withFormulas(text, "answer")).toBe(marked);
});

test("in a document short formulas are some, too, and prices aren't", () => {
  const text = "$ab$ costs $5 and $6, $7-$8";
  // "ab" is neither a single letter nor has a sign such as "^" or "=", so an answer leaves it
  // alone.
  expect(withFormulas(text, "answer")).toBe(text);
  expect(withFormulas(text, "document")).toBe("$$ab$$ costs $5 and $6, $7-$8");
});
