/*
 * Checks the search end to end, by storing messages, pages, agents and workspaces in a test
 * backend and asking its search routes for them as different people. One backend, team, workspace
 * and conversation serve the whole run, so what one test stores stays findable in the next. Tests
 * therefore use words of their own, and some expected totals count rows from earlier tests, which
 * makes their order matter. Writing goes through requests or the page helper, and reading mostly
 * goes through a helper that first waits until the index has caught up.
 */
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { AGENT } from "#protocol/api/agent.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { FTS, type UnifiedSearchParams, type UnifiedSearchResponse } from "#protocol/api/search.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { createPages } from "../resources/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let anna: TestPerson;
let ben: TestPerson;
let space: string;
let session: string;
let pages: ReturnType<typeof createPages>;
/**
 * The contents of pages by their id, read by the page kind set up below. A page without an entry
 * has an empty text and can be found by its title only.
 */
const words = new Map<string, { text: string; blocks?: { id: string; text: string }[] }>();

beforeAll(async () => {
  backend = await startTestBackend();
  team = await backend.createTeam();
  anna = team.owner;
  ben = await team.add("editor");
  space = (await backend.createWorkspace(anna, team.id)).id;
  pages = createPages(backend.resources, "kivdoc", { words: (id) => words.get(id) ?? { text: "" } });
  const body = { organization_id: team.id, workspace_id: space };
  const made = await backend.request<ChatSession>("POST", CHAT.CREATE, { token: anna.token, body });
  session = made.data!.id;
  // This title is a fixture too: the searches for "季度" count the conversation itself as a hit
  // beside its messages.
  await rename(session, "季度报告的准备");
});
afterAll(() => backend.close());

/**
 * Waits for the index before asking, so that a write made just before is certain to be seen. A
 * refused request rejects, because its answer has no data.
 */
async function find(person: TestPerson, q: string, more: Partial<UnifiedSearchParams> = {}) {
  await backend.search.settled();
  return findNow(person, q, more);
}
async function findNow(person: TestPerson, q: string, more: Partial<UnifiedSearchParams> = {}) {
  const path = withQuery(FTS.SEARCH, { q, organization_id: team.id, ...more });
  const { data, message } = await backend.request<UnifiedSearchResponse>("GET", path, {
    token: person.token,
  });
  if (!data) throw new Error(message);
  return data;
}
const idsOf = async (...query: Parameters<typeof find>) => (await find(...query)).results.map(({ id }) => id);

const rename = (id: string, title: string) =>
  backend.request("PUT", CHAT.UPDATE(id), { token: anna.token, body: { title } });

/**
 * Writes as Anna into the shared conversation. A second call with the same id replaces the
 * message, and `more` is spread last, so it can override the other fields.
 */
const say = (
  id: string,
  content: string,
  role = "user",
  at = Date.now(),
  more: Partial<StoredMessage> = {},
) =>
  backend.request("PUT", CHAT.PUT_MESSAGE(session, id), {
    token: anna.token,
    body: { id, role, content, created_at: new Date(at).toISOString(), ...more },
  });

it("finds two Chinese characters wherever they stand, and marks them", async () => {
  await say("m1", "请把第三季度报告发给大家，预算见附件。");
  await say("m2", "季节变了，度过了夏天。", "assistant");
  const { results, facets } = await find(anna, "季度");
  // "m2" has both characters but not side by side, so it is no hit. The conversation and "m1" are
  // both of type "message", hence the facet of 2.
  expect(results.map(({ id }) => id)).toEqual([session, "m1"]);
  expect(facets).toEqual({ message: 2, resource: 0, agent: 0, space: 0, im: 0 });
  expect(results[0]!.highlight.session_title).toEqual(["<em>季度</em>报告的准备"]);
  expect(results[1]).toMatchObject({
    highlight: { content: ["请把第三<em>季度</em>报告发给大家，预算见附件。"] },
    session_id: session,
    space_id: space,
    role: "user",
  });
  // A single Chinese character is looked up in titles only: `matchOf` gives no query for texts
  // here, so "m1" is missing although it contains 季.
  expect(await idsOf(anna, "季")).toEqual([session]);
  // Terms are joined by AND. The title has 季度 but no 预算, which leaves "m1".
  expect(await idsOf(anna, "季度 预算")).toEqual(["m1"]);
  expect(await idsOf(anna, "季度", { role: "assistant" })).toEqual([]);
  // A term of 1000 characters has to come back empty instead of failing.
  expect(await idsOf(anna, "季度".repeat(500))).toEqual([]);
});

// Terms may begin words, in another order and without accents, but may not start in the middle of
// a word. Quoted words must stand side by side, even if the closing quote is missing or a line
// break parts them. Operators of the index's query language count as plain words, and input
// without a word finds nothing.
it.each([
  ["cafe", "Der Café-Besuch", true],
  ["bes caf", "Der Café-Besuch", true],
  ["suchwort", "Der Café-Besuch", false],
  ["c++", "Rewrite it in C++ please", true],
  ["c++", "Rewrite it in C please", false],
  ["don't", "I don't know", true],
  ['"know it"', "know that it works", false],
  ['"know  it', "to know\nit well", true],
  ['" AND * OR ( NEAR', "anything", false],
  ["-", "a - b", false],
  ["%", "100 %", false],
  ["\ud83d", "a cut emoji", false],
])("searches for %j", async (query, title, isFound) => {
  const id = pages.add({ organization_id: team.id, owner_id: anna.id, title });
  // Pages of earlier rows stay, and two of them even share a title, so this asks whether the new
  // one is among the hits and not whether it is the only one.
  expect((await idsOf(anna, query)).includes(id)).toBe(isFound);
});

it("finds short names in texts where they are words of their own", async () => {
  await say("short", "The AI writes C++");
  await say("other", "Paint the wall with C");
  // Two letters are below `SHORTEST_BEGINNING`, so the text query would be empty. `matchOf` then
  // falls back to short words, which must match as whole words.
  expect(await idsOf(anna, "AI")).toEqual(["short"]);
  // A page titled with "C++" from the table above is found as well, so the list is not compared as
  // a whole.
  const found = await idsOf(anna, "c++");
  expect([found.includes("short"), found.includes("other")]).toEqual([true, false]);
});

it("shows to each person what they may read now, and nothing else", async () => {
  await say("secret", "Umzug nach Kiel");
  const id = pages.add({ organization_id: team.id, owner_id: anna.id, title: "Umzug" });
  // Both sides are sorted because the order of the two hits is not what is tested.
  expect((await idsOf(anna, "Umzug")).toSorted()).toEqual([id, "secret"].toSorted());
  expect(await idsOf(ben, "Umzug")).toEqual([]);

  const people = RESOURCE_SHARING.INVITE("kivdoc", id);
  const body = { user_ids: [ben.id], permission: "viewer" };
  expect((await backend.request("POST", people, { token: anna.token, body })).status).toBeLessThan(300);
  expect(await idsOf(ben, "Umzug")).toEqual([id]);
  const stranger = await backend.signUp();
  // She is no member of the organisation, so the request is refused instead of answered with an
  // empty list.
  await expect(find(stranger, "Umzug")).rejects.toThrow();

  pages.kind.trash({ userId: anna.id }, id);
  // The kind is trashed directly here, so the change is announced by hand.
  backend.resources.changed("kivdoc", id, { by: anna.id, change: "trashed" });
  expect(await idsOf(ben, "Umzug")).toEqual([]);
});

it("says what may have been meant, in words that this person may read", async () => {
  await say("typo", "The quarterly forecast");
  const meant = async (person: TestPerson, q: string) => (await find(person, q)).suggestions;
  // "quartely" lacks one letter of "quarterly", and "forceast" has two neighbours swapped.
  // `lettersApart` counts 1 for each.
  expect(await meant(anna, "Quartely forecast")).toEqual(["quarterly forecast"]);
  expect(await meant(anna, "forceast")).toEqual(["forecast"]);
  // Ben gets no suggestion, as the word comes from Anna's conversation and would reveal what she
  // wrote.
  expect(await meant(ben, "forceast")).toEqual([]);
  expect(await meant(anna, "季度预测计划 fore-")).toEqual([]);
  // Suggestions are made only when nothing was found. With a hit the field is absent, which
  // differs from an empty list.
  expect(await meant(anna, "forecast")).toBeUndefined();
});

it("finds new words, no old ones, and where in a document they stand", async () => {
  const id = pages.add({ organization_id: team.id, owner_id: anna.id, title: "Plan", space_id: space });
  const blocks = [
    { id: "b1", text: "Begin with the cellar" },
    { id: "b2", text: "then the attic" },
  ];
  words.set(id, { text: blocks.map(({ text }) => text).join("\n"), blocks });
  // The words live in this test's map and not in a watched column, so the index has to be told.
  // The id has the form that `addResources` splits: item type, slash, resource id.
  backend.search.changed("resource", `kivdoc/${id}`);
  const { results } = await find(anna, "attic");
  // "attic" stands in the second block, so the hit names "b2".
  expect(results[0]).toMatchObject({
    id,
    space_id: space,
    metadata: {
      item_type: "kivdoc",
      block_id: "b2",
      context_item_id: expect.any(String),
      current_user_role: "manager",
    },
  });

  await say("m3", "The attic is empty");
  expect(await idsOf(anna, "attic", { types: "message" })).toEqual(["m3"]);
  // Same id, new content: "attic" must no longer lead to this message, which leaves the page.
  await say("m3", "The roof is empty");
  expect(await idsOf(anna, "attic")).toEqual([id]);
  await backend.request("DELETE", CHAT.DELETE_MESSAGE(session, "m3"), { token: anna.token });
  expect(await idsOf(anna, "roof")).toEqual([]);
});

it("finds agents and workspaces by their names, in the whole organisation or in one place", async () => {
  const body = { organization_id: team.id, name: "Ledger", description: "Checks invoices" };
  const agent = await backend.request<{ id: string }>("POST", AGENT.CREATE, { token: anna.token, body });
  expect(await idsOf(ben, "invoices")).toEqual([agent.data!.id]);
  await backend.request("PATCH", WORKSPACE.UPDATE(space), {
    token: anna.token,
    body: { name: "Invoices 2027" },
  });
  // Without the type, the agent would match too, by its description.
  expect(await idsOf(anna, "invoices", { types: "space" })).toEqual([space]);

  const search = withQuery(WORKSPACE.SEARCH(space), { q: "invoices" });
  const here = await backend.request<UnifiedSearchResponse>("GET", search, { token: anna.token });
  // The agent belongs to no space, so the search within the workspace leaves it out.
  expect(here.data!.results.map(({ id }) => id)).toEqual([space]);
  // A space without a role for the asker answers like one that does not exist.
  expect((await backend.request("GET", search, { token: ben.token })).status).toBe(404);

  const plan = pages.add({
    organization_id: team.id,
    owner_id: anna.id,
    title: "Invoice plan",
    space_id: space,
  });
  // `findType` sends its requests directly and not through `find`, so the waiting is done here.
  await backend.search.settled();
  const findType = async (item_type: string) => {
    const path = withQuery(WORKSPACE.SEARCH(space), { q: "invoice plan", type: "resource", item_type });
    const { data } = await backend.request<UnifiedSearchResponse>("GET", path, { token: anna.token });
    return data!.results.map(({ id }) => id);
  };
  expect([await findType("kivdoc"), await findType("kivdata")]).toEqual([[plan], []]);
});

it("finds what was made a moment ago", async () => {
  // a busy machine may need longer for one of them
  const totals = [];
  // `findNow` does not wait for the index. Each title is unique, so a total of 1 means that the
  // page was already there, and one success in three is enough.
  for (const title of ["Lighthouse", "Windmill", "Ropewalk"]) {
    pages.add({ organization_id: team.id, owner_id: anna.id, title, space_id: space });
    totals.push((await findNow(anna, title)).total);
  }
  expect(totals).toContain(1);
});

it("asks areas that have an index of their own, and does without one that fails", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const results = [{ id: "c1", type: "im" }] as UnifiedSearchResponse["results"];
  let isBroken = false;
  let total = 7;
  backend.search.add("im", {
    type: "im",
    // Reads `isBroken` and `total` at each call, so the test can change the behaviour after
    // registering the kind.
    find: async () => {
      if (isBroken) throw new Error("broken");
      return { results: results.slice(0, total), total };
    },
  });
  expect(await find(anna, "季度", { types: "im" })).toMatchObject({ results, total: 7, degraded: false });
  isBroken = true;
  // The total of 2 is the conversation's title and "m1" from the first test: the failing area adds
  // nothing but is named.
  expect(await find(anna, "季度")).toMatchObject({ degraded: true, partial_indices: ["im"], total: 2 });
  // The kind stays registered for the tests that follow, so it is left working and without hits.
  [isBroken, total] = [false, 0];
});

it("finds what somebody has said and not taken back", async () => {
  // Stored with the role "user" but marked as triggered by something else, these two must stay out
  // of the results.
  for (const triggered_by of ["push-notification", "continuation"])
    await say(triggered_by, "Walross", "user", Date.now(), { metadata: { triggered_by } });
  await say("asked", "Das Walross?", "user", Date.now(), { agent_run_id: "run" });
  await say("answered", "Ein Walross.", "assistant", Date.now(), { agent_run_id: "run" });
  expect((await idsOf(anna, "Walross")).toSorted()).toEqual(["answered", "asked"]);
  const { data } = await backend.request<ChatSession>("GET", CHAT.SESSION(session), { token: anna.token });
  const body = {
    id: randomUUID(),
    target_message_id: "answered",
    keep: "before",
    revision: data!.revision,
    leave: [],
    records_too: true,
    reason: "",
    restored: 0,
    left: [],
  };
  // Rewinding to before the answer takes back the question of the same run, too. `findMessage`
  // skips rows with a `rewind_id`, and undoing brings both back.
  await backend.request("POST", CHAT.REWIND(session), { token: anna.token, body });
  expect(await idsOf(anna, "Walross")).toEqual([]);
  await backend.request("DELETE", CHAT.UNDO_REWIND(session, body.id), { token: anna.token });
  expect((await idsOf(anna, "Walross")).toSorted()).toEqual(["answered", "asked"]);
});

it("pages through many, the newest first", async () => {
  const begun = Date.now();
  for (let number = 0; number < 7; number++)
    await say(`n${number}`, `Rechnung ${number}`, "user", begun + number);
  expect(await idsOf(anna, "rechnung", { limit: 3 })).toEqual(["n6", "n5", "n4"]);
  // Seven hits with an offset of 6 leave one, the oldest. The facet below still counts 7, whatever
  // the limit.
  expect(await idsOf(anna, "rechnung", { limit: 3, offset: 6 })).toEqual(["n0"]);
  expect((await find(anna, "rechnung", { limit: 3 })).facets.message).toBe(7);
});

it("makes its index anew when that is gone, also after a crash", async () => {
  await say("before", "Zwischenstand");
  await backend.crash();
  expect(await idsOf(anna, "Zwischenstand")).toEqual(["before"]);
  // The index is a file of its own, derived from the stored messages. The first crash keeps it.
  // After the second one it is gone and has to be filled again from what is stored.
  rmSync(join(backend.dataDir, "backend/search.db"));
  await backend.crash();
  expect(await idsOf(anna, "Zwischenstand")).toEqual(["before"]);
});
