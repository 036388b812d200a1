/*
 * Checks which ready-made tasks come out of a skill's record: unusable entries dropped, defaults
 * filled in, gaps read from a skill's own text, and nothing for skills from elsewhere.
 */
import { expect, test } from "vitest";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { collectQuickUsePresets } from "./presets.ts";

/**
 * The arguments become the quick_use array, so a call without any gives an empty one. They are
 * unknown so that tests can pass malformed entries.
 */
const skillWith = (...quick_use: unknown[]): SkillRecord => ({
  skill_key: "user:1/poster",
  source: "user",
  display_name: "Poster",
  quick_use,
});

test("takes what can be used of an author's tasks", () => {
  // The blank template and the bare string are to be dropped, as are the variable with an empty
  // key and the option without a value.
  const presets = collectQuickUsePresets(
    skillWith(
      { promptTemplate: "  " },
      "nonsense",
      {
        promptTemplate: "Draw {{ subject }} in {{style}}.",
        variables: [
          { key: "subject", type: "textarea" },
          { key: "" },
          { key: "style", options: [{ value: 1 }, { label: "no value" }], defaultValue: "blue" },
        ],
      },
      { id: "plain", label: "Plain", promptTemplate: "Draw.", canSubmitKeys: [] },
    ),
  );
  // The first id ends in 2, since dropped entries still count towards the position. With no label
  // the skill's name is used, and with no canSubmitKeys the first variable is required. The number
  // 1 becomes the text "1" as both value and label.
  expect(presets.map(({ id, labelKey, variables }) => [id, labelKey, variables])).toMatchObject([
    [
      "skill.user:1/poster.2",
      "Poster",
      [
        { key: "subject", required: true, placeholder: "subject" },
        { key: "style", options: [{ value: "1", label: "1" }], defaultValue: "blue" },
      ],
    ],
    ["skill.user:1/poster.plain", "Plain", []],
  ]);
  // Asked apart, because toMatchObject ignores extra properties and would let a wrongly required
  // "style" pass.
  expect(presets[0]!.variables[1]!.required).toBeUndefined();
});

test("reads them from the lines at the top of the skill", () => {
  // The gap 客户 stands twice in the second task, and one gap has blanks inside its braces.
  const text = `---
name: poster
tasks:
  - Draw the poster of the week
  - "Draw {{客户}} in {{ the style }}, for {{客户}}: large"
---
`;
  // What is read from the text is spread last, so it takes the place of the empty quick_use.
  const presets = collectQuickUsePresets({ ...skillWith(), ...describeSkill(text, "poster") });
  // Both places of 客户 share gap1, so there are two variables for three gaps. The names move into
  // label, and the title shows … for each gap.
  expect(presets).toMatchObject([
    { labelKey: "Draw the poster of the week", promptTemplate: "Draw the poster of the week", variables: [] },
    {
      labelKey: "Draw … in …, for …: large",
      promptTemplate: "Draw {{gap1}} in {{gap2}}, for {{gap1}}: large",
      variables: [
        { key: "gap1", label: "客户", required: true },
        { key: "gap2", label: "the style", required: true },
      ],
    },
  ]);
});

test("a skill that isn't somebody's own has none", () => {
  const item = { promptTemplate: "Draw." };
  // The item is the usable kind and the key is there, so the source alone decides.
  expect(collectQuickUsePresets({ ...skillWith(item), source: "device" })).toEqual([]);
  // Here the source is right, but quick_use is no array.
  expect(collectQuickUsePresets({ ...skillWith(), quick_use: "x" as never })).toEqual([]);
});
