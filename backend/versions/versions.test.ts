/*
 * Drives a whole test backend through its HTTP interface and checks when versions are made, who
 * sees them, how they come back and when they go. The tests share one backend, one team and two
 * people, while `beforeEach` puts a new document into `id`, to which the helpers refer. Time
 * passes by `backend.skip`, and timed work runs when a test calls `round`. That work goes on in
 * the background, so its results are awaited with `eventually`.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { CHAT, type ChatSession, type ConversationSegment, type RunState } from "#protocol/api/chat.ts";
import { DOCUMENT, type DocumentAnswer, type DocumentDetail } from "#protocol/api/document.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import {
  VERSION,
  type VersionPage,
  type VersionPreviewData,
  type VersionQuery,
  type VersionRecord,
} from "#protocol/api/version.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { eventually } from "../../tests/eventually.ts";
import { DAY, HOUR, MINUTE } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

// the backend's clock may go on by months, and its rounds come at once when they are called for
const rounds = vi.hoisted(() => new Map<number, (() => void)[]>());
// Vitest lifts this call above the imports, so the factory can use `rounds` just because
// `vi.hoisted` has made it by then. The rest of the module stays real.
vi.mock("../core/time.ts", async (original) => ({
  ...(await original<object>()),
  // Work is collected by its interval and not started, so `round(MINUTE)` runs whatever the
  // backend has registered for a minute. Ending one timer empties the whole map.
  every(milliseconds: number, work: () => void) {
    rounds.set(milliseconds, [...(rounds.get(milliseconds) ?? []), work]);
    return () => rounds.clear();
  },
}));
const round = (milliseconds: number) => rounds.get(milliseconds)!.forEach((work) => work());

let backend: TestBackend;
let ann: TestPerson;
let bob: TestPerson;
let organizationId: string;
let id: string;

beforeAll(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organizationId] = [team.owner, team.id];
  bob = await team.add("editor");
});
afterAll(() => backend.close());

// A new document for each test lets version numbers begin at 1 again, on which the expectations
// rely.
beforeEach(async () => {
  const body = { organization_id: organizationId, title: "Plan" };
  id = (await ask<DocumentAnswer>(ann, "POST", DOCUMENT.CREATE, { body })).document.id;
});

type Request = { body?: unknown; run?: string };
const send = <Data>(person: TestPerson, method: string, path: string, { body, run }: Request = {}) =>
  backend.request<Data>(method, path, {
    token: person.token,
    body,
    ...(run && { headers: { [AGENT_RUN_HEADER]: run } }),
  });
/**
 * Throws the code of a refused request. Tests that expect a refusal use `send` instead and look at
 * the status or `success`.
 */
async function ask<Data>(...request: Parameters<typeof send>): Promise<Data> {
  const { success, code, data } = await send<Data>(...request);
  if (!success) throw new Error(code);
  return data!;
}

/**
 * The first word of a line is its block's id, so "Aims" and "Aims one" are two states of the same
 * block, while "Other aims" is a different block. Lines within one document need different first
 * words to be separate blocks.
 */
const doc = (...lines: string[]): DocumentNode => ({
  type: "doc",
  content: lines.map((text) => ({
    type: "paragraph",
    attrs: { blockId: text.split(" ")[0] },
    content: [{ type: "text", text }],
  })),
});

/** `run` is an agent's, with its session: "run-1 session-1". */
async function write(lines: string[], { person = ann, run }: { person?: TestPerson; run?: string } = {}) {
  // Reading first makes the latest version the base of the save, so these writes don't run into a
  // merge. Markdown and plain text are sent empty; what the tests later read of them is derived
  // from the nodes.
  const { document } = await ask<DocumentDetail>(person, "GET", DOCUMENT.DETAIL(id));
  const content = { content_pm_json: doc(...lines), content_markdown: "", content_plaintext: "" };
  const body = { base_version: document.latest_version, base_updated_at: null, ...content };
  await ask(person, "POST", DOCUMENT.SAVE_CONTENT(id), { body, ...(run && { run }) });
}
const text = async () =>
  (await ask<DocumentDetail>(ann, "GET", DOCUMENT.DETAIL(id))).content!.description_plaintext;

/**
 * A function, since `id` changes before each test.
 */
const resource = () => ({ resource_type: "kivdoc" as const, resource_id: id });
const list = (person = ann, query: Partial<VersionQuery> = {}) =>
  ask<VersionPage>(person, "GET", withQuery(VERSION.LIST, { ...resource(), ...query }));
const keep = async (name?: string, person = ann) =>
  (
    await ask<{ version: VersionRecord | null }>(person, "POST", VERSION.KEEP, {
      body: { ...resource(), name },
    })
  ).version;
const update = (version: string, body: object) => ask(ann, "PATCH", VERSION.UPDATE(version), { body });
const preview = (version: string, person = ann) =>
  ask<VersionPreviewData>(person, "GET", VERSION.PREVIEW(version));
const restore = async (version: string, person = ann) =>
  (await ask<{ version: VersionRecord }>(person, "POST", VERSION.RESTORE(version))).version;
/**
 * The sharing path calls the type "doc", where requests about versions say "kivdoc" for the same
 * document.
 */
const share = (person: TestPerson, permission: string) =>
  ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", id), { body: { user_ids: [person.id], permission } });
/**
 * The order is that of the list: on the first page the pinned ones lead, and the others follow
 * from the newest down.
 */
const numbers = async (...query: Parameters<typeof list>) =>
  (await list(...query)).versions.map(({ number }) => number);

describe("a version is made", () => {
  it("when somebody asks for one, if anything has changed", async () => {
    // Nothing has been written into the document yet, so there is no content to keep.
    expect(await keep()).toBeNull();
    await write(["Aims"]);
    const first = await keep();
    expect(first).toMatchObject({ number: 1, is_current: true, editor_type: "user", expires_at: null });
    expect(await keep()).toEqual(first);
    await write(["Aims", "Budget"]);
    // Version 1 is still the newest, but unkept work has come since, so no version is current.
    expect((await list()).versions[0]).toMatchObject({ number: 1, is_current: false });
    expect(await keep("For the meeting")).toMatchObject({ number: 2, name: "For the meeting" });
    // the same text under another name is another version
    expect(await keep("For the boss")).toMatchObject({ number: 3, name: "For the boss" });
  });

  it("after ten minutes of work", async () => {
    await write(["Aims"]);
    // Nine minutes are short of a sitting; the tenth, skipped below, reaches the limit, which
    // counts as long enough.
    backend.skip(9 * MINUTE);
    round(MINUTE);
    expect(await numbers()).toEqual([]);
    backend.skip(MINUTE);
    round(MINUTE);
    await eventually(async () => expect(await numbers()).toEqual([1]));
  });

  it("before an agent writes, and when its turn has ended, with the way to its conversation", async () => {
    const workspace = await backend.createWorkspace(ann, organizationId);
    const place = { organization_id: organizationId, workspace_id: workspace.id };
    const session = await ask<ChatSession>(ann, "POST", CHAT.CREATE, { body: place });
    const say = (message: { id: string; role: string; [more: string]: unknown }) =>
      ask(ann, "PUT", CHAT.PUT_MESSAGE(session.id, message.id), {
        body: { created_at: "2026-01-01T00:00:00Z", agent_run_id: "turn", ...message },
      });
    await share(bob, "editor");
    await write(["Aims"], { person: bob });
    // The turn's first write makes version 1 out of bob's open work. The helper's write then finds
    // no open work of a person, so it adds no version.
    await write(["Aims of ours"], { run: `turn ${session.id}` });
    await write(["Aims of ours", "Budget"], { run: `helper ${session.id}` });
    expect(await numbers()).toEqual([1]);

    // This block ties the run "helper" to the message "call", from which the agent's version later
    // gets its sub-task and label.
    const runs = [{ subagentRunId: "helper", label: "Reckon" }];
    const result = { type: "tool_result", presentation: { kind: "subagent_result", data: { runs } } };
    await say({ id: "question", role: "user", content: "Tighten it" });
    await say({ id: "call", role: "assistant", content_blocks_json: [result] });
    await say({ id: "answer", role: "assistant", content: "Done" });
    const state: RunState = {
      run_id: "turn",
      sequence: 1,
      revision: 1,
      status: "completed",
      queue_depth: 0,
      state_changed_at: "2026-01-01T00:00:00Z",
    };
    // "completed" is no longer an active state, so the backend keeps the work of both runs in this
    // session as one version.
    await ask(ann, "PUT", CHAT.RUN_STATE(session.id), { body: state });
    await eventually(async () => expect(await numbers()).toEqual([2, 1]));

    const [byAgent, byBob] = (await list()).versions;
    expect(byAgent).toMatchObject({ editor_type: "agent", agent_run_id: "turn", message_id: "answer" });
    expect(byAgent!.sub_tasks).toEqual([{ session_id: session.id, message_id: "call", label: "Reckon" }]);
    expect(byBob).toMatchObject({ editor_type: "user", editors: [{ id: bob.id }], session_id: null });
    expect(await preview(byAgent!.id)).toMatchObject({
      previous_markdown: "Aims",
      markdown: "Aims of ours\n\nBudget",
    });
    // whose conversation it is, that one alone reads it
    expect((await list(bob)).versions[0]).toMatchObject({
      editor_type: "agent",
      session_id: null,
      sub_tasks: [],
    });
    const segment = withQuery(CHAT.CONVERSATION_SEGMENT(session.id), { around_message_id: "answer" });
    // Bob may edit the document, but the conversation is ann's, and to him it is as if it didn't
    // exist.
    expect((await send(bob, "GET", segment)).status).toBe(404);
    const { messages } = await ask<ConversationSegment>(ann, "GET", segment);
    expect(messages.map(({ content, is_anchor }) => [content, is_anchor])).toEqual([
      ["Tighten it", false],
      ["Done", true],
    ]);
    // The way back from a run leads to the question and to the last answer, not to "call", which
    // is of the same run and role.
    expect(await ask(ann, "GET", CHAT.AGENT_RUN("turn"))).toMatchObject({
      session_id: session.id,
      user_message_id: "question",
      assistant_message_id: "answer",
      is_reverted_out: false,
      space_id: workspace.id,
    });
    expect((await send(bob, "GET", CHAT.AGENT_RUN("turn"))).status).toBe(404);
  });

  it("once a minute at most, while somebody writes beside an agent", async () => {
    // The run is "busy" and the session "elsewhere".
    const run = "busy elsewhere";
    await write(["Aims"]);
    await write(["Aims", "Budget"], { run });
    // The run's first write has just kept "Aims" as version 1. When the run writes again below, it
    // has already changed this document and ann's new work is less than a minute old, so nothing
    // is kept until a minute has been skipped.
    await write(["Aims one", "Budget"]);
    await write(["Aims one", "Budget two"], { run });
    expect(await numbers()).toEqual([1]);
    backend.skip(MINUTE);
    await write(["Aims one", "Budget three"], { run });
    expect(await numbers()).toEqual([2, 1]);
  });
});

it("an old state comes back, and the one that it replaces stays", async () => {
  await write(["Aims", "Budget"]);
  const first = (await keep())!;
  await write(["Other aims"]);
  const restored = await restore(first.id);
  // "Other aims" wasn't kept before, so restoring first makes it version 2. The restored text
  // equals version 1, but `keepVersion` compares it with the newest alone, which makes it version
  // 3.
  expect(restored).toMatchObject({ number: 3, is_current: true, editors: [{ id: ann.id }] });
  expect(await text()).toBe("Aims\nBudget");
  const [, replaced] = (await list()).versions;
  expect((await preview(replaced!.id)).markdown).toBe("Other aims");
});

describe("words that had no place", () => {
  // A null `base_version` marks the draft as a part of the text rather than the whole of it.
  const draft = (person: TestPerson, base_version: number | null, ...lines: string[]) =>
    ask<{ id: string }>(person, "POST", DOCUMENT.CREATE_RECOVERY_DRAFT(id), {
      body: { base_version, content_pm_json: doc(...lines), content_markdown: "", content_plaintext: "" },
    });

  it("show to their author, who may only read by now, and to managers", async () => {
    await write(["Aims"]);
    await keep();
    await share(bob, "viewer");
    const { id: draftId } = await draft(bob, 1, "Aims by Bob");
    // The draft takes its number from the same sequence as version 1, which is hidden from bob
    // because he can't edit.
    expect((await list(bob)).versions).toMatchObject([{ id: draftId, number: 2, is_draft: true }]);
    expect((await preview(draftId, bob)).markdown).toBe("Aims by Bob");
    expect(await numbers()).toEqual([2, 1]);
    // As the author he is let through to the draft, yet restoring needs an editor.
    expect((await send(bob, "POST", VERSION.RESTORE(draftId))).success).toBe(false);
    expect((await send(bob, "GET", VERSION.PREVIEW((await list()).versions[1]!.id))).status).toBe(404);
  });

  it("come back beside what stands there, if they are a part of it", async () => {
    await write(["Aims"]);
    const { id: draftId } = await draft(ann, null, "Lost");
    await restore(draftId);
    // A whole version would have replaced "Aims"; a part is added to it.
    expect(await text()).toBe("Aims\nLost");
  });
});

it("a long history comes page by page, what is pinned first", async () => {
  for (let count = 1; count <= 52; count++) {
    await write([`Line ${count}`]);
    await keep();
  }
  await update((await list()).versions.find(({ number }) => number === 10)!.id, { is_pinned: true });
  // Without the pinned 10, a page of 50 runs from 52 down to 2. With 10 in front that makes 51
  // rows, and the cursor 2 leaves number 1 for the next page.
  const first = await list();
  expect([first.total, first.versions.length, first.versions[0]!.number]).toEqual([52, 51, 10]);
  expect(await numbers(ann, { cursor: first.next_cursor })).toEqual([1]);
}, 30_000);

it("versions go after 90 days, but for the newest and those that somebody chose to keep", async () => {
  for (const line of ["One", "Two", "Three", "Four"]) {
    await write([line]);
    await keep();
  }
  const [, third, second] = (await list()).versions;
  await update(third!.id, { is_pinned: true });
  // A name is tidied on its way in: the ends are trimmed and the line break becomes a space.
  await update(second!.id, { name: "  For the\nmeeting " });
  expect((await list()).versions).toMatchObject([
    { number: 3, is_pinned: true, expires_at: null },
    { number: 4, is_current: true, expires_at: null },
    { number: 2, name: "For the meeting", expires_at: null },
    { number: 1, expires_at: expect.any(String) },
  ]);
  expect(await numbers(ann, { named: true })).toEqual([2]);

  // Four steps of 23 days make 92, just over the limit, and ann's token is renewed at each step to
  // keep her signed in.
  for (let month = 1; month <= 4; month++) {
    backend.skip(23 * DAY);
    await backend.renewToken(ann);
  }
  round(HOUR);
  // Number 1 alone goes: 3 is pinned, 2 has a name, and 4 isn't aging, as nothing newer has been
  // kept.
  await eventually(async () => expect(await numbers()).toEqual([3, 4, 2]));
  // one that is let go has as long again
  await update(second!.id, { name: null });
  // Version 2 has been aging for 92 days and would go in this round, had losing its name not set
  // `aging_since` to now.
  round(HOUR);
  expect(await numbers()).toEqual([3, 4, 2]);
});
