/*
 * Checks the helpers behind the skill screens by input and result: splitting a description,
 * raising a version, reading keys from env text, cutting a list into pages and naming commands.
 * The functions are called directly and no component is rendered.
 */
import { expect, test } from "vitest";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { splitSkillDescription } from "./detail/splitSkillDescription.ts";
import { raiseVersion } from "./editor/versionPublishDialog.tsx";
import { findKeysInEnv } from "./keys/envText.ts";
import { slicePage } from "./panel/paginatedCardGrid.tsx";
import { commandsOf } from "./slashCommands.tsx";

// A split drops the full stop after the capability. Text without a recognised second sentence
// stays whole with a null trigger, and a lone trigger sentence counts as the capability.
test.each([
  ["Writes reports. Use it well.", "Writes reports. Use it well.", null],
  ["写周报。用户要求写周报时使用。", "写周报", "用户要求写周报时使用。"],
  [
    "Writes reports.\n When somebody asks, when to use it.",
    "Writes reports",
    "When somebody asks, when to use it.",
  ],
  ["Writes reports. Somebody knows when to use it.", "Writes reports. Somebody knows when to use it.", null],
  ["用户要求写周报时使用。", "用户要求写周报时使用。", null],
  [undefined, "", null],
])("of %j people read what it does and when", (text, capability, trigger) => {
  expect(splitSkillDescription(text)).toEqual({ capability, trigger });
});

// Raising a part sets the lower ones to zero. With no current version, even a major change starts
// at 0.0.1.
test.each([
  ["1.4.2", "patch", "1.4.3"],
  ["v1.4.2", "minor", "1.5.0"],
  ["1.4.2", "major", "2.0.0"],
  ["", "major", "0.0.1"],
] as const)("after %j comes, with a %s change, %s", (current, part, next) => {
  expect(Object.values(raiseVersion(current, part)).join(".")).toBe(next);
});

test("an .env file gives its keys, and nothing else that stands in it", () => {
  const text = `# OLD_KEY=x
OPENAI_API_KEY=sk-1 # work
export MY_TOKEN='a # b'
DEBUG=1
EMPTY_KEY=
OPENAI_API_KEY="sk-2"`;
  // The later OPENAI_API_KEY replaces the value but keeps the first one's place. Quotes protect
  // the `#` in MY_TOKEN.
  expect(findKeysInEnv(text)).toEqual([
    { variable: "OPENAI_API_KEY", service: "openai", key: "sk-2" },
    { variable: "MY_TOKEN", service: "MY_TOKEN", key: "a # b" },
  ]);
});

test("a page that isn't there any more is the last one that is", () => {
  const cards = Array.from({ length: 25 }, (_, index) => index);
  // Pages hold twelve cards, so page 3 of 25 begins at index 24. Numbers out of range are clamped,
  // and an empty list still has one page.
  expect(slicePage(cards, 3)).toEqual({ shown: 3, count: 3, items: [24] });
  expect(slicePage(cards.slice(0, 5), 3)).toMatchObject({ shown: 1, count: 1 });
  expect(slicePage([], -1)).toEqual({ shown: 1, count: 1, items: [] });
});

test("a message can name each skill that the agent has, also two of one name", () => {
  const skill = (skill_key: string, slug: string, isOn = true) =>
    ({ skill_key, slug, display_name: slug, enabled: true, agent_enabled: isOn }) as SkillRecord;
  const commands = commandsOf(
    [
      skill("user:2/off", "tables", false),
      skill("platform:tables", "tables"),
      skill("user:1/tables", "tables-shared-01234567"),
      skill("user:1/poster", "poster", false),
    ],
    () => "",
  );
  // The usable skill takes `/tables` although a switched-off one stands before it in the input.
  expect(commands.map(({ token, isOff }) => [token, isOff])).toEqual([
    ["/tables", false],
    ["/tables-shared-01234567", false],
    ["/poster", true],
  ]);
});
