import { expect, test } from "vitest";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { canSubmitQuickUse, collectQuickUsePresets, renderQuickUseTemplate } from "./presets.ts";

const skillWith = (...quick_use: unknown[]): SkillRecord => ({
  skill_key: "user:1/poster",
  source: "user",
  display_name: "Poster",
  quick_use,
});

test("takes what can be used of an author's tasks", () => {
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
  expect(presets.map(({ presetId, label, requiredKeys }) => [presetId, label, requiredKeys])).toEqual([
    ["skill.user:1/poster.2", "Poster", ["subject"]],
    ["skill.user:1/poster.plain", "Plain", []],
  ]);
  const [poster, plain] = presets;
  expect(poster!.variables[1]!.options).toEqual([{ value: "1", label: "1" }]);
  expect(canSubmitQuickUse(poster!, { subject: " " })).toBe(false);
  expect(canSubmitQuickUse(poster!, { subject: ["a"] })).toBe(true);
  expect(canSubmitQuickUse(plain!, {})).toBe(true);
  expect(renderQuickUseTemplate(poster!, { subject: ["sun", "sea"] })).toBe("Draw sun、sea in blue.");
  expect(renderQuickUseTemplate(poster!, { style: 0 })).toBe("Draw subject in 0.");
});

test("a skill that isn't somebody's own has none", () => {
  const item = { promptTemplate: "Draw." };
  expect(collectQuickUsePresets({ ...skillWith(item), source: "device" })).toEqual([]);
  expect(collectQuickUsePresets({ ...skillWith(), quick_use: "x" as never })).toEqual([]);
});
