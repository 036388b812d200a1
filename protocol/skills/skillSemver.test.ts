/*
 * Pins how version labels are read, compared, suggested and validated, and how skills fall into
 * groups by category. The tables for it.each hold one case per row, with the expected result last.
 * The grouping test also compares the group table with both category lists, so a category that is
 * added to a list but to no group fails here.
 */
import { expect, it } from "vitest";
import {
  formatSkillVersionLabel,
  groupSkillsByCategory,
  maxSkillVersion,
  SKILL_CAPABILITY_CATEGORIES,
  SKILL_CATEGORY_GROUPS,
  SKILL_MARKET_CATEGORIES,
  sanitizeVersionNumberInput,
  suggestNextSkillVersion,
  validateNewSkillVersion,
} from "./skillSemver.ts";

it.each([
  ["V1", "v1.0.0"],
  [" vv2.3 ", "v2.3.0"],
  ["1.02.0", ""],
  ["1.2.3.4", ""],
  ["", ""],
])("reads %j as %j", (text, label) => expect(formatSkillVersionLabel(text)).toBe(label));

it("counts versions as numbers", () => {
  // Compared as text, "1.9.0" would win over "1.10.0"; "x" is no version and is passed over.
  expect(maxSkillVersion(["1.9.0", "x", "1.10.0"])).toBe("1.10.0");
  expect(suggestNextSkillVersion(["1.9.0", "1.10.0"])).toEqual({ major: "1", minor: "10", patch: "1" });
  expect(suggestNextSkillVersion([])).toEqual({ major: "0", minor: "0", patch: "1" });
  expect(["007", "000", "a"].map(sanitizeVersionNumberInput)).toEqual(["7", "0", ""]);
});

it.each([
  ["1.10.0", ["1.9.0"], null],
  ["1.9.0", ["1.10.0"], "notGreater"],
  ["01.0.0", ["1.0.0"], "invalid"],
  ["1.2.0", ["v1.2", "3.0.0"], "duplicate"],
  ["0.0.0", [], null],
])("says of %s after %j: %s", (label, existing, problem) =>
  expect(validateNewSkillVersion(label, existing)).toBe(problem),
);

it("groups skills, those without a known category last", () => {
  const all = [...SKILL_MARKET_CATEGORIES, ...SKILL_CAPABILITY_CATEGORIES];
  expect(SKILL_CATEGORY_GROUPS.flatMap(({ categories }) => categories).sort()).toEqual([...all].sort());
  // The skills go in with the unknown category first, so the result proves the order of the
  // groups, not that of the input.
  const [none, data, web] = [{ category: "?" }, { category: " Data " }, { category: "web" }];
  expect(groupSkillsByCategory([none, web, data]).map(({ groupId, skills }) => [groupId, skills])).toEqual([
    ["data", [data]],
    ["dev_runtime", [web]],
    [null, [none]],
  ]);
});
