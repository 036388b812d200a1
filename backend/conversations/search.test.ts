/*
 * Checks message search through the API, on one backend that all the tests share and that is
 * closed at the end. Each test searches as a certain person, so what is found depends on the
 * conversations that person is in and on what they may read there. Since messages stay from test
 * to test, each test uses a group of its own or words that the others don't.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { IM, type MessageSearchPage } from "#protocol/api/im.ts";
import { withQuery } from "#protocol/api/path.ts";
import { FTS, type UnifiedSearchResponse } from "#protocol/api/search.ts";
import type { TestPerson } from "../testing.ts";
import { startTalk } from "./testing.ts";

const {
  backend,
  team,
  talk,
  people: [ann, ben, eve],
} = await startTalk("editor", "editor", "editor");
const group = await talk.group(ann, ben);
afterAll(() => backend.close());

const search = (person: TestPerson, q: string, more = {}) =>
  talk.need<MessageSearchPage>(person, "GET", withQuery(IM.SEARCH, { organization_id: team.id, q, ...more }));
/**
 * Flattens the hits into their texts, conversation by conversation, so the order of the answer is
 * kept and can be compared.
 */
const find = async (person: TestPerson, q: string, more = {}) =>
  (await search(person, q, more)).conversations.flatMap(({ messages }) =>
    messages.map(({ content }) => content),
  );

// Chinese characters must stand side by side: 季报 fails because 度 lies between them in 季度报告. Other
// words match from their start and in any order, so "budg" finds "budget" and "udget" doesn't,
// while quoted words must follow each other. Query operators and blanks find nothing, but must not
// fail either.
it.each([
  ["季度", "第三季度报告", true],
  ["季度报告", "第三季度报告", true],
  ["季报", "第三季度报告", false],
  ["季", "第三季度报告", true],
  ["度报季度", "第三季度报告", false],
  ["budg", "The budget is ready", true],
  ["ready budget", "The budget is ready", true],
  ["udget", "The budget is ready", false],
  ['"the ready"', "The budget is ready", false],
  ["cafe", "Im Café", true],
  ['" AND * NEAR(', "anything", false],
  ["  ", "anything", false],
])("searches for %j in %j", async (q, content, isFound) => {
  const id = await talk.group(ann);
  await talk.say(ann, id, content);
  // Without the conversation's id, the same text from an earlier row would count as a hit.
  expect((await find(ann, q, { conversation_id: id })).length > 0).toBe(isFound);
});

it("finds what was said in one's own conversations, the newest first, as it stands now", async () => {
  const said = [];
  for (let number = 1; number <= 5; number++) said.push(await talk.say(ann, group, `Umzug ${number}`));
  const other = await talk.direct(ann, eve);
  await talk.say(eve, other, "Der Umzug beginnt");
  // All five matches are counted, but only the newest three are listed.
  expect(await search(ann, "umzug")).toMatchObject({
    conversations: [
      { conversation: { id: other }, match_count: 1 },
      {
        conversation: { id: group },
        match_count: 5,
        messages: [{ content: "Umzug 5" }, { content: "Umzug 4" }, { content: "Umzug 3" }],
      },
    ],
    cursor: "",
  });
  expect(await find(eve, "umzug")).toEqual(["Der Umzug beginnt"]);
  // `said[4]` is "Umzug 5" and `said[3]` is "Umzug 4", which leaves three matches.
  await talk.need(ann, "DELETE", IM.RECALL(group, String(said[4]!.id)));
  await talk.need(ann, "PATCH", IM.EDIT(group, String(said[3]!.id)), { content: "Einzug" });
  expect(await find(ben, "umzug")).toEqual(["Umzug 3", "Umzug 2", "Umzug 1"]);
  expect(await find(ben, "einzug")).toEqual(["Einzug"]);

  // Eve reads only what comes after she joined, so the older three stay hidden from her.
  await talk.need(ann, "POST", IM.ADD_MEMBERS(group), { user_ids: [eve.id] });
  await talk.say(ann, group, "Nach dem Umzug");
  expect(await find(eve, "umzug")).toEqual(["Nach dem Umzug", "Der Umzug beginnt"]);
  await talk.need(ann, "DELETE", IM.REMOVE_MEMBER(group, eve.id));
  expect(await find(eve, "umzug")).toEqual(["Der Umzug beginnt"]);
});

it("is part of the one search, and makes its index anew when that is gone", async () => {
  const id = await talk.group(ann, ben);
  const { id: seq } = await talk.say(ann, id, "[@Ben](mention:user/b) **Zwischenstand**?");
  const everywhere = withQuery(FTS.SEARCH, { organization_id: team.id, q: "zwischenstand" });
  const hits = async (person: TestPerson) =>
    (await talk.need<UnifiedSearchResponse>(person, "GET", everywhere)).results;
  expect(await hits(ben)).toMatchObject([
    {
      type: "im",
      session_id: id,
      title: "Launch",
      snippet: "@Ben Zwischenstand?",
      metadata: { message_id: seq },
    },
  ]);
  expect(await hits(eve)).toEqual([]);
  await backend.crash();
  // SQLite keeps recent writes in the "-wal" file, so all three must go for the index to be really
  // lost.
  for (const suffix of ["", "-wal", "-shm"])
    rmSync(join(backend.dataDir, `backend/messageWords.db${suffix}`), { force: true });
  await backend.crash();
  expect(await find(ben, "zwischenstand")).toEqual(["[@Ben](mention:user/b) **Zwischenstand**?"]);
});
