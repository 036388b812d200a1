/*
 * Drives a test backend through its requests and checks how a conversation goes back, comes again
 * and forks, along with the records that agents changed on the way. One backend and one person
 * serve the whole run, while each test starts with a workspace and session of its own. The helpers
 * read the shared `session` at the moment of each call, so a test that assigns another one to it
 * redirects them all.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { ContentBlock, StoredMessage } from "#protocol/agent/messages.ts";
import type { RewindKeep } from "#protocol/agent/timeline.ts";
import {
  type AgentRunRecord,
  CHAT,
  type ChatSession,
  type MessagePage,
  type RetryRecordsAnswer,
  type RewindAnswer,
  type RewindImpact,
  type SessionList,
  type TakeBackAnswer,
  type TakeBackRequest,
} from "#protocol/api/chat.ts";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import {
  SPACE_CHECKPOINT,
  type SpaceCheckpoint,
  type SpaceCheckpointPage,
} from "#protocol/api/checkpoint.ts";
import { DEVICE } from "#protocol/api/device.ts";
import { withQuery } from "#protocol/api/path.ts";
import { createPages } from "../resources/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ann: TestPerson;
let session: ChatSession;
beforeAll(async () => {
  backend = await startTestBackend();
  ann = await backend.signUp();
});
afterAll(() => backend.close());

const ask = <Data>(method: string, path: string, body?: unknown) =>
  backend.request<Data>(method, path, { token: ann.token, body });

// A new session for each test lets the tests use the same short message and run ids, such as "a?"
// and "a", without meeting each other's messages.
beforeEach(async () => {
  const workspace = await backend.createWorkspace(ann);
  const place = { organization_id: workspace.organization_id, workspace_id: workspace.id };
  session = (await ask<ChatSession>("POST", CHAT.CREATE, place)).data!;
});

/** Question and answer of each run, as "run 1?" and "run 1!". */
async function say(...runs: string[]) {
  // The requests go out strictly one after another. The messages carry the same created_at, so
  // their order in the conversation can't come from that time.
  for (const run of runs) {
    await put({ id: `${run}?`, role: "user", content: `${run}?`, agent_run_id: run });
    await put({ id: `${run}!`, role: "assistant", content: `${run}!`, agent_run_id: run });
  }
}

/**
 * The given message is spread last and may replace the default time. Putting an id a second time
 * writes to the same message again.
 */
const put = (message: Partial<StoredMessage> & { id: string }) =>
  ask("PUT", CHAT.PUT_MESSAGE(session.id, message.id), { created_at: "2026-01-01T00:00:00Z", ...message });
const read = async (sessionId = session.id) =>
  (await ask<MessagePage>("GET", CHAT.MESSAGES(sessionId))).data!.messages.map(({ id }) => id);
const current = async (sessionId = session.id) =>
  (await ask<ChatSession>("GET", CHAT.SESSION(sessionId))).data!;

/**
 * Reads the revision right before asking, so the request fits the present state unless `more`
 * brings an older one. The body is returned with the answer because tests need its id for the
 * undo, or send the very same request twice.
 */
async function rewind(target_message_id: string, keep: RewindKeep = "before", more: object = {}) {
  const { revision } = await current();
  const request = { id: randomUUID(), target_message_id, keep, revision, leave: [], records_too: true };
  // `more` comes last so that a test can override any field, as the one with the outdated revision
  // does.
  const body = { ...request, reason: "", restored: 0, left: [], ...more };
  return { body, ...(await ask<RewindAnswer>("POST", CHAT.REWIND(session.id), body)) };
}

const undo = (id: string) => ask<RewindAnswer>("DELETE", CHAT.UNDO_REWIND(session.id, id));

// Three runs make six messages. Naming the answer "b!" with "before" also removes its question
// "b?", since a turn goes as a whole: two messages are left, and the impact must announce 6 - 2 =
// 4.
it.each<[string, RewindKeep, string[]]>([
  ["b?", "before", ["a?", "a!"]],
  ["b!", "before", ["a?", "a!"]],
  ["b?", "upTo", ["a?", "a!", "b?", "b!"]],
  ["a?", "before", []],
  ["c!", "upTo", ["a?", "a!", "b?", "b!", "c?", "c!"]],
])("takes whole turns back: %s, %s", async (target, keep, left) => {
  await say("a", "b", "c");
  const place = { message_id: target, keep };
  // The impact has to be asked for before the rewind, because it foretells what the rewind will
  // remove.
  const { data } = await ask<RewindImpact>("GET", withQuery(CHAT.REWIND_IMPACT(session.id), place));
  await rewind(target, keep);
  expect(await read()).toEqual(left);
  expect(data).toMatchObject({ messages: 6 - left.length });
});

it("hides messages until the person writes again, and shows them again in their places", async () => {
  await say("a", "b");
  // Hides "b?" and "b!", which leaves two messages and makes "a!" the last one, in the list's
  // preview too.
  const { body, data } = await rewind("b?");
  expect(await current()).toMatchObject({
    message_count: 2,
    last_message_id: "a!",
    last_message_preview: "a!",
    rollback_state: { rewind_id: body.id, can_unrevert: true },
  });
  // the answer may have got lost
  expect((await ask("POST", CHAT.REWIND(session.id), body)).data).toEqual(data);
  // late words of what was taken back stay hidden with it
  await put({ id: "b!", role: "assistant", content: "b, whole", agent_run_id: "b" });
  // The put before this one rewrites a message that is already hidden, while this one adds a new
  // id. Both belong to run "b", and that is what keeps them out of sight.
  await put({ id: "b more", role: "assistant", content: "b more", agent_run_id: "b" });
  expect(await read()).toEqual(["a?", "a!"]);

  expect((await undo(body.id)).data!.rewind.undone_at).not.toBeNull();
  // What arrived while the turn was hidden comes back with it, behind the messages that were there
  // before.
  expect(await read()).toEqual(["a?", "a!", "b?", "b!", "b more"]);
  expect((await current()).rollback_state).toBeNull();

  // The same rewind once more, but now a new turn follows it. That makes it final: the undo is
  // refused, and the four messages are those of "a" and "c".
  const again = await rewind("b?");
  await say("c");
  expect((await undo(again.body.id)).code).toBe("REWIND_FINAL");
  expect(await current()).toMatchObject({ rollback_state: null, message_count: 4 });
});

it("undoes rewinds in turn, the last one first", async () => {
  await say("a", "b", "c");
  const first = await rewind("c?");
  const second = await rewind("b?");
  // The second rewind lies on top of the first, so the first can't be undone yet.
  expect((await undo(first.body.id)).code).toBe("REWIND_FINAL");
  await undo(second.body.id);
  // With the second one undone, the first is again the one on offer, and its undo is accepted.
  expect((await current()).rollback_state).toMatchObject({ rewind_id: first.body.id });
  await undo(first.body.id);
  expect(await read()).toHaveLength(6);
});

it("takes back only what the person saw, and nothing that an agent elsewhere works on", async () => {
  await say("a");
  // Remembered before "b" is written, so that the rewind below asks with an outdated revision and
  // is refused.
  const { revision } = await current();
  await say("b");
  expect((await rewind("a?", "before", { revision })).code).toBe("MESSAGES_CHANGED");
  expect((await rewind("z?")).code).toBe("MESSAGE_GONE");
  await say("c");
  // This one succeeds and leaves the four messages of "a" and "b". Its id is kept to try an undo
  // while a run is going on.
  const { body: taken } = await rewind("c?");

  const { phone, password } = ann;
  // A second login of the same person gives another token, under which another device is
  // registered. The run reported with that token therefore counts as one elsewhere.
  const laptop = await backend.request<LoginResult>("POST", AUTH.LOGIN, {
    body: { username: phone, password, remember_me: true },
  });
  const token = laptop.data!.access_token;
  const device = { fingerprint: "other", name: "Other", device_type: "desktop", app_version: "1.0.0" };
  const about = { ...device, os_info: { platform: "linux", arch: "x64" }, capabilities: [] };
  await backend.request("POST", DEVICE.REGISTER, { token, body: about });
  const run = { run_id: "r", sequence: 1, revision: 1, status: "running", queue_depth: 0 };
  const body = { ...run, state_changed_at: "2026-01-01T00:00:00Z" };
  await backend.request("PUT", CHAT.RUN_STATE(session.id), { token, body });
  // The reported run is still "running", which blocks going back and undoing alike. The four
  // messages counted at the end show that neither attempt changed anything.
  expect((await rewind("a?")).code).toBe("RUNS_ELSEWHERE");
  expect((await undo(taken.id)).code).toBe("RUNS_ELSEWHERE");
  expect(await read()).toHaveLength(4);
});

it("takes back what agents did to records, subagents too, and tries again what failed", async () => {
  // Notes for each successful call what kind of run asked for it, which is the part of its id
  // before the colon, and whose changes were to be taken back.
  const taken = new Array<[string | undefined, readonly string[]]>();
  let isBroken = false;
  createPages(backend.resources, "kivdoc", {
    agents: {
      impactOf: (_who, runIds) => runIds.map((id) => ({ id, title: id, changes: 1 })),
      takeBack(who, runIds) {
        // Throws before the call is noted, so a failed attempt leaves no entry in `taken`.
        if (isBroken) throw new Error("no");
        taken.push([who.run?.id.split(":")[0], runIds]);
      },
    },
  });
  vi.spyOn(console, "error").mockReturnValue();
  await say("a");
  // The subagent's run has no message of its own here. Only this tool result names "child", and
  // the impact must find it there.
  const presentation = { kind: "subagent_result", data: { runs: [{ subagentRunId: "child" }] } };
  const result = { type: "tool_result", tool_use_id: "t", content: "{}", is_error: false, presentation };
  await put({
    id: "a more",
    role: "assistant",
    agent_run_id: "a",
    content_blocks_json: [result] as ContentBlock[],
  });
  const query = { message_id: "a?", keep: "before" };
  const { data } = await ask<RewindImpact>("GET", withQuery(CHAT.REWIND_IMPACT(session.id), query));
  expect(data!.records.map(({ type, id }) => [type, id])).toEqual([
    ["kivdoc", "a"],
    ["kivdoc", "child"],
  ]);

  isBroken = true;
  // The rewind itself goes through although the records fail. The type that failed is named in the
  // answer and stays in the session's state until a retry succeeds.
  const { body, data: done } = await rewind("a?");
  expect(done!.rewind.failed).toEqual(["kivdoc"]);
  expect((await current()).rollback_state).toMatchObject({ failed: ["kivdoc"] });
  isBroken = false;
  const retried = await ask<RetryRecordsAnswer>("POST", CHAT.RETRY_RECORDS(session.id), {});
  expect(retried.data!.rollback_state).toMatchObject({ failed: [] });
  await undo(body.id);
  // The first entry comes from the retry, as the failed attempt wasn't noted. The undo takes back
  // the run "rewind:" plus the rewind's id, so a rewind's work on records is itself treated as a
  // run that can be reversed.
  expect(taken).toEqual([
    ["rewind", ["a", "child"]],
    ["undo", [`rewind:${body.id}`]],
  ]);
});

it("takes back the records of a whole turn alone, and brings them again at any time", async () => {
  const taken = new Array<readonly string[]>();
  // Only the records of run "before" have a reason not to be taken back.
  const reasonOf = (id: string) => (id === "before" ? ("changed_since" as const) : undefined);
  createPages(backend.resources, "kivdoc", {
    agents: {
      impactOf: (_who, runIds) =>
        runIds.map((id) => {
          const reason = reasonOf(id);
          // The key is added only where there is a reason, so other records come without it.
          return { id, title: `of ${id}`, changes: 1, ...(reason && { reason }) };
        }),
      takeBack: (_who, runIds) => void taken.push(runIds),
    },
  });
  await say("before", "failed");
  // Marks the next question as a continuation, which joins the runs "failed" and "again" into one
  // turn.
  const metadata = { triggered_by: "continuation" };
  await put({ id: "go on", role: "user", content: "Please go on.", agent_run_id: "again", metadata });
  await put({ id: "again!", role: "assistant", content: "again!", agent_run_id: "again" });
  const takeBack = async (request: TakeBackRequest) =>
    (await ask<TakeBackAnswer>("POST", CHAT.TAKE_BACK_RECORDS(session.id), request)).data!;
  const left = [{ title: "of before", reason: "changed_since" }];
  // The only record of this turn has a reason to stay, so nothing is done: there is no rewind, and
  // the record is listed as left.
  expect(await takeBack({ message_id: "before!" })).toEqual({ rewind: null, left });

  const { rewind: done } = await takeBack({ message_id: "again!" });
  // Naming the last answer reaches back over the continuation to the run "failed". It is also the
  // first call noted, so the attempt on "before" never got as far as the documents.
  expect(taken).toEqual([["failed", "again"]]);
  expect(done).toMatchObject({ is_of_records: true, records: 2, records_left: [], failed: [] });
  // late words of the turn stay, and so does the conversation when its person goes on
  await put({ id: "later", role: "assistant", content: "later", agent_run_id: "again" });
  await say("next");
  // Nothing was hidden: two messages each from "before", "failed", "again" and "next", and the
  // late one, make 9.
  expect(await read()).toHaveLength(9);
  // Unlike a rewind of messages, this one can still be undone after the person has written on.
  expect((await undo(done!.id)).data!.rewind.undone_at).not.toBeNull();
  expect(taken.at(-1)).toEqual([`rewind:${done!.id}`]);
  // Named by its rewind instead of a message, the same taking back is done anew, for the same two
  // runs.
  await takeBack({ rewind_id: done!.id });
  expect(taken.at(-1)).toEqual(["failed", "again"]);

  const { data } = await rewind("before?");
  // Of the four runs, "before" keeps its record for the reason above, which leaves three records
  // to take back.
  expect(data!.rewind).toMatchObject({ messages_removed: 6, records: 3, records_left: left });
  expect((await current()).rollback_state).toMatchObject({ records_left: left });
});

it("forks a conversation up to a turn, never in the middle of a call", async () => {
  await say("a", "b");
  // A call without a result: the message that holds it can't end a fork.
  const call = { type: "tool_use", id: "t", name: "read_file", input: {} };
  await put({ id: "c?", role: "user", content: "c?", agent_run_id: "c" });
  await put({
    id: "c!",
    role: "assistant",
    agent_run_id: "c",
    content_blocks_json: [call] as ContentBlock[],
  });
  const fork = async (body = {}) => (await ask<ChatSession>("POST", CHAT.FORK(session.id), body)).data!;
  const whole = await fork();
  // The question "c?" is copied, but "c!" is left out because its call was never answered.
  expect(await read(whole.id)).toEqual(["a?", "a!", "b?", "b!", "c?"]);
  const early = await fork({ fork_anchor_message_id: "a?" });
  expect(await read(early.id)).toEqual(["a?", "a!"]);
  // The anchor was the question "a?", yet the fork point is "a!", the end of that turn.
  expect(early).toMatchObject({ forked_from_id: session.id, fork_point_message_id: "a!", message_count: 2 });
  expect((await current()).fork_count).toBe(2);

  await ask("POST", CHAT.UNFORK(early.id));
  // Of the two forks counted before, the detached one no longer counts.
  expect((await current()).fork_count).toBe(1);
  await ask("DELETE", CHAT.DELETE(session.id));
  const { data } = await ask<SessionList>("GET", CHAT.ALL_SESSIONS);
  // The other fork outlives the deleted session and merely loses its reference to it.
  expect(data!.sessions.filter(({ id }) => id === whole.id)).toMatchObject([{ forked_from_id: null }]);
});

it("leaves the documents of the first conversation alone when its fork goes back", async () => {
  createPages(backend.resources, "kivdoc", {
    agents: {
      impactOf: (_who, runIds) => runIds.map((id) => ({ id, title: id, changes: 1 })),
      takeBack: () => undefined,
    },
  });
  await say("early", "late");
  const first = session.id;
  // From here on the helpers work on the fork, and `first` keeps the id of the original.
  session = (await ask<ChatSession>("POST", CHAT.FORK(first), {})).data!;
  const whereIs = async (run: string) =>
    (await ask<AgentRunRecord>("GET", CHAT.AGENT_RUN(run))).data!.session_id;
  // The fork has copies of the messages, but the run still belongs to the session in which it took
  // place.
  expect(await whereIs("late")).toBe(first);
  await ask("POST", CHAT.UNFORK(session.id));
  await say("own");
  const query = { message_id: "late?", keep: "before" };
  const { data } = await ask<RewindImpact>("GET", withQuery(CHAT.REWIND_IMPACT(session.id), query));
  // Four messages would go, those of "late" and "own". Only "own" ran in the fork, so only its
  // record is touched, and has_copied tells that copied messages are among them.
  expect(data).toMatchObject({ messages: 4, has_copied: true, run_ids: ["own"], records: [{ id: "own" }] });
  await rewind("late?");
  expect(await read()).toEqual(["early?", "early!"]);
  // from a document's past, people find the conversation that worked on it
  expect(await whereIs("late")).toBe(first);
});

it("lists the moments at which a workspace's folder was kept, for its owner alone", async () => {
  await say("a");
  // Names just the run. The trigger and the ids of question and answer expected below are filled
  // in by the backend.
  const body = { space_id: session.space_id, anchor_session_id: session.id, agent_run_id: "a" };
  const { data: made } = await ask<SpaceCheckpoint>("POST", SPACE_CHECKPOINT.CREATE, body);
  const list = SPACE_CHECKPOINT.LIST(session.space_id);
  expect((await ask<SpaceCheckpointPage>("GET", list)).data).toMatchObject({ data: [made], total: 1 });
  expect((await ask("GET", SPACE_CHECKPOINT.DETAIL(made!.id))).data).toMatchObject({
    trigger: "agent_turn_done",
    context: { user_message_id: "a?", assistant_message_id: "a!" },
  });
  const { token } = await backend.signUp();
  // A stranger gets 404 for the list and the single entry alike, which doesn't reveal that they
  // exist.
  for (const path of [list, SPACE_CHECKPOINT.DETAIL(made!.id)])
    expect((await backend.request("GET", path, { token })).status).toBe(404);
});
