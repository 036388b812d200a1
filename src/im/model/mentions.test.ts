/*
 * Checks how mentions are found in a text, both those chosen from a list, which carry their target
 * in the link, and those typed by hand. The latter are first turned into links by name, then all
 * links are read in the same way.
 */
import { expect, test } from "vitest";
import type { IMConversationMember } from "./conversations.ts";
import { extractMentions, linkMentions, resolveMessageMentions, splitMentionSegments } from "./mentions.ts";

const member = (id: string, nickname: string, isAgent = false) =>
  ({
    member_type: isAgent ? "agent" : "user",
    user_id: isAgent ? null : id,
    agent_id: isAgent ? id : null,
    nickname,
  }) as IMConversationMember;

/**
 * "Li" also begins "Li Lei", and two members are called "Kim", so that neither length nor
 * ambiguity goes untested.
 */
const MEMBERS = [
  member("1", "Li"),
  member("2", "Li Lei"),
  member("3", "Kim"),
  member("4", "Kim"),
  member("5", "Pellor", true),
];

// Expected are user ids, agent ids and whether all are meant. The link's target counts, not its
// label. A full-width colon ends a name but a plain one doesn't, and upper case matters.
test.each([
  ["[@Li](mention:user/1) and [@Pellor](mention:agent/5)", [["1"], ["5"], false]],
  ["@Li, look", [["1"], [], false]],
  ["@Li Lei look", [["2"], [], false]],
  ["[@Li Lei](mention:user/2) look", [["2"], [], false]],
  ["[@所有人](mention:user/1) look", [["1"], [], false]],
  ["@Lisa, look", [[], [], false]],
  // two have this name
  ["@Kim look", [[], [], false]],
  ["@Pellor：compare", [[], ["5"], false]],
  ["@everyone.", [[], [], true]],
  ["@所有人：", [[], [], true]],
  ["@everyone: @EVERYONE", [[], [], false]],
  ["[@Li](mention:elsewhere/1)", [[], [], false]],
])("%s", (text, expected) => {
  const found = resolveMessageMentions(text, MEMBERS);
  expect([found.mentioned_user_ids, found.mentioned_agent_ids, found.mention_all]).toEqual(expected);
});

test("a text falls into words and mentions, and back", () => {
  const text = "[@Li](mention:user/1) 你好 [@所有人](mention:all)";
  const segments = splitMentionSegments(text);
  expect(segments.map((one) => (one.type === "text" ? one.value : one.label))).toEqual([
    "@Li",
    " 你好 ",
    "@所有人",
  ]);
  expect(segments.map((one) => (one.type === "text" ? one.value : one.markdown)).join("")).toBe(text);
  // Even an empty text gives one segment.
  expect(splitMentionSegments("")).toEqual([{ type: "text", value: "" }]);
  expect(extractMentions(text)).toMatchObject({ mentioned_user_ids: ["1"], mention_all: true });
});

test("a name typed by hand shows as a mention, but never in code or addresses", () => {
  // The shorter name stands first here; linkMentions must sort by length itself.
  const targets = [
    { name: "Li", target: { kind: "user", id: "1" } as const },
    { name: "Li Lei", target: { kind: "user", id: "2" } as const },
  ];
  expect(linkMentions("@Li Lei, `@Li` https://x.org/@Li @Li", targets)).toBe(
    "[@Li Lei](mention:user/2), `@Li` https://x.org/@Li [@Li](mention:user/1)",
  );
});
