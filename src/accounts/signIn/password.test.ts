/*
 * Pins down the password rules, the advice and the lookup of strength texts with small tables of
 * input and result. Only the last test needs the real estimator; the others pass ratings in by
 * hand.
 */
import { expect, test } from "vitest";
import {
  countCharClasses,
  describePasswordStrength,
  findPasswordProblem,
  normalizeStrengthLevel,
  normalizeStrengthSuggestion,
  sanitizePasswordInput,
} from "./password.ts";

// Ideographs outweigh whitespace: "ab 中 c" loses everything. Kana and Hangul are no ideographs and
// stay.
test.each([
  ["   ", { value: "", notice: "whitespace" }],
  [" ab c", { value: "abc", notice: "whitespace" }],
  ["ab 中 c", { value: "", notice: "cjk" }],
  ["パスワード비밀", { value: "パスワード비밀" }],
])("what stays of %j in a password field", (typed, left) => {
  expect(sanitizePasswordInput(typed)).toEqual(left);
});

// Letters and digits count only within ASCII, and those of other scripts are not special signs
// either, so "éàü" has 0 kinds.
test.each([
  ["aB1!", 4],
  ["éàü", 0],
  ["パス비밀", 0],
  ["٣", 0],
  ["a€", 2],
])("%j has %i kinds of characters", (password, count) => {
  expect(countCharClasses(password)).toBe(count);
});

// Four characters times 50 make exactly 200, the longest length allowed; one more is too long.
test.each([
  [" ", "Required"],
  ["abcdefg1", "NotComplex"],
  ["abcdefg1!", undefined],
  ["aB1!", "TooShort"],
  ["aB1! aB1!", "NoWhitespace"],
  ["aB1!".repeat(50), undefined],
  ["aB1!".repeat(50) + "a", "TooLong"],
])("the rule that %j breaks", (password, problem) => {
  expect(findPasswordProblem(password)).toBe(problem);
});

// "Abcdefgh1!" has ten characters of all four kinds, so no advice applies and the fallback is
// given.
test.each([
  ["abcdefgh", 0, ["tooSimple", "requireMixedCase", "requireDigits", "requireSpecialChars", "addLength"]],
  ["Abcdefgh1!", 3, ["moreCharTypes"]],
  ["abcdefgh", 4, ["great"]],
] as const)("advice for %j rated %i", (password, rating, suggestions) => {
  expect(describePasswordStrength(password, rating).suggestions).toEqual(suggestions);
});

// "toString" must not find the method that every object inherits.
test("strength texts are known in the forms in which servers send them", () => {
  expect(["很弱", " Very Weak ", "moderate", "toString"].map(normalizeStrengthLevel)).toEqual([
    "veryWeak",
    "veryWeak",
    "medium",
    undefined,
  ]);
  expect(
    ["minLength8", "密码太简单", "建议使用大小写字母、数字和特殊字符", "MinLength8"].map(
      normalizeStrengthSuggestion,
    ),
  ).toEqual(["minLength8", "tooSimple", "useMixedChars", undefined]);
});

test("a whole text that was pasted is rated like its beginning", async () => {
  // Imported here so that the dictionaries load for this test alone.
  const { evaluatePasswordStrength } = await import("./passwordStrength.ts");
  expect(evaluatePasswordStrength("Ab1!".repeat(1250)).level).toBe("weak");
});
