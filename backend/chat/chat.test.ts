/*
 * Checks the chat routes from the outside: requests go to one test backend that all tests share,
 * and the answers, events and lists are compared. Most tests begin with startChat, which gives a
 * new person a workspace and a conversation, so what earlier tests left behind doesn't disturb
 * them. Messages are then written and read with that person's token. Where time matters, a test
 * moves the backend's clock or fakes Date. The titles at the end are cut by a plain function,
 * without the backend.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import {
  CHAT,
  type ChatSession,
  type MessagePage,
  type MessageChangeAnswer,
  type ReadAnswer,
  type RunState,
  type RunStateAnswer,
  type SessionList,
} from "#protocol/api/chat.ts";
import { DEVICE } from "#protocol/api/device.ts";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { type PresignAnswer, STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import { startScriptedServer } from "../../tests/models/scriptedServer.ts";
import { MINUTE } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { titleFromText } from "./title.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/**
 * Hands back the status beside the data, so that a refusal can be compared like any other answer.
 */
const as = <Data = unknown>(person: TestPerson, method: string, path: string, body?: unknown) =>
  backend.request<Data>(method, path, { token: person.token, body });

/**
 * Each call makes a new id but the same creation time, unless `more` says otherwise, as it is
 * spread last. Messages written one after another therefore can't be told apart by `created_at`:
 * the order that tests expect is the order of writing.
 */
const message = (text: string, more: Partial<StoredMessage> = {}): StoredMessage => ({
  id: randomUUID(),
  role: "user",
  created_at: "2026-01-01T00:00:00.000Z",
  content: text,
  ...more,
});

/**
 * The id in the path is the message's own, so putting the same message again addresses the one
 * already there instead of adding another.
 */
const put = async (person: TestPerson, sessionId: string, stored: StoredMessage) =>
  (await as<MessageChangeAnswer>(person, "PUT", CHAT.PUT_MESSAGE(sessionId, stored.id), stored)).data!;

const read = async (person: TestPerson, sessionId: string, query = {}) => {
  const page = await as<MessagePage>(person, "GET", withQuery(CHAT.MESSAGES(sessionId), query));
  return { ...page.data!, texts: page.data?.messages.map(({ content }) => content) };
};

/** Somebody with a conversation in a workspace of theirs. */
async function startChat(owner?: TestPerson, organizationId?: string) {
  const person = owner ?? (await backend.signUp());
  const workspace = await backend.createWorkspace(person, organizationId);
  const request = { organization_id: workspace.organization_id, workspace_id: workspace.id };
  const session = (await as<ChatSession>(person, "POST", CHAT.CREATE, request)).data!;
  return { person, workspace, request, session };
}

describe("sessions", () => {
  it("are their owner's alone, also within an organisation, and not any more once they left it", async () => {
    const team = await backend.createTeam();
    const member = await team.add("editor");
    const { session, request } = await startChat(member, team.id);
    const stored = message("secret");
    await put(member, session.id, stored);
    const run = { run_id: "r", sequence: 1, revision: 1, status: "running", queue_depth: 0 };
    // Deleting the conversation stands last. Had it worked any earlier, the requests after it
    // would answer 404 merely because nothing is left, and prove nothing about who may ask.
    const requests: [string, string, unknown?][] = [
      ["GET", CHAT.SESSION(session.id)],
      ["PUT", CHAT.UPDATE(session.id), { title: "Mine" }],
      ["GET", CHAT.MESSAGES(session.id)],
      ["PUT", CHAT.PUT_MESSAGE(session.id, stored.id), { ...stored, content: "forged" }],
      ["DELETE", CHAT.DELETE_MESSAGE(session.id, stored.id)],
      ["PUT", CHAT.RUN_STATE(session.id), { ...run, state_changed_at: stored.created_at }],
      ["GET", CHAT.PENDING_INTERACTIONS(session.id)],
      ["GET", CHAT.CONTEXT(session.id)],
      ["PUT", CHAT.MODEL(session.id), { model_id: "m" }],
      ["POST", CHAT.GENERATE_TITLE(session.id), { user_message: "x" }],
      ["DELETE", CHAT.DELETE(session.id)],
    ];
    const statusesFor = async (person: TestPerson) => {
      // A set folds equal statuses into one. `[404]` thus means that every request was answered
      // so; a single 200 among them would show as a second entry.
      const statuses = new Set<number>();
      for (const [method, path, body] of requests)
        statuses.add((await as(person, method, path, body)).status);
      const { data } = await as<SessionList>(person, "GET", CHAT.ALL_SESSIONS);
      return { statuses: [...statuses], listed: data!.sessions.length, hears: hears(person) };
    };
    const hears = ({ id: userId }: TestPerson) =>
      backend.gateway.mayHear({ userId, sessionId: "" }, `agent.session.${session.id}`);

    // Shows that the member does hear the conversation at first; without this, the `false`
    // expected below could also come from a wrong topic name.
    expect(hears(member)).toBe(true);
    const nothing = { statuses: [404], listed: 0, hears: false };
    expect(await statusesFor(team.owner)).toEqual(nothing);
    expect((await as(team.owner, "POST", CHAT.CREATE, request)).status).toBe(404);
    await as(member, "POST", ORGANIZATION.LEAVE(team.id));
    expect(await statusesFor(member)).toEqual(nothing);
  });

  it("begin once for a draft, however often its start is asked for", async () => {
    const { person, request } = await startChat();
    const start = () =>
      as<ChatSession>(person, "POST", CHAT.QUICK_START, { ...request, draft_message_id: "d" });
    // Both requests are under way before either has an answer, so the second can't simply find
    // what the first has finished. Equal data includes the id: there is one conversation, not two
    // alike.
    const [first, second] = await Promise.all([start(), start()]);
    expect(second.data).toEqual(first.data);
    expect(first.data).toMatchObject({ space_id: request.workspace_id, title: "", title_is_default: true });
    expect(first.data!.agent_id).toBeTruthy();
  });

  it("stand in the list by their newest message, and it goes on after the last one shown", async () => {
    const { person, session: old, request } = await startChat();
    const next = (await as<ChatSession>(person, "POST", CHAT.CREATE, request)).data!;
    const archived = (await as<ChatSession>(person, "POST", CHAT.CREATE, request)).data!;
    await as(person, "PUT", CHAT.UPDATE(archived.id), { status: "archived" });
    // Makes the oldest conversation the newest by its message. The spaces and the line break in
    // the text have to shrink to single spaces in the preview, and the date far ahead must not be
    // taken over as it is.
    await put(person, old.id, message("  hello\n world", { created_at: "2099-01-01T00:00:00.000Z" }));

    const list = async (query = {}) => {
      const path = withQuery(CHAT.SESSIONS, { space_id: request.workspace_id, status: "active", ...query });
      return (await as<SessionList>(person, "GET", path)).data!.sessions;
    };
    const sessions = await list();
    expect(sessions.map(({ id }) => id)).toEqual([old.id, next.id]);
    expect(sessions[0]).toMatchObject({ last_message_preview: "hello world", message_count: 1 });
    // a clock that runs ahead doesn't keep it on top
    expect(sessions[0]!.last_message_at! <= new Date().toISOString()).toBe(true);
    // `before` takes the id of the last conversation shown. In the list of `old` and `next`, a
    // page of one after `old` holds `next`.
    expect((await list({ limit: 1, before: old.id })).map(({ id }) => id)).toEqual([next.id]);
  });

  it("are named after the first message, by a model where there is one, unless the person names them", async () => {
    const models = await startScriptedServer();
    const { person, session, request } = await startChat();
    const name = (id: string, user_message: string, force?: boolean) =>
      as(person, "POST", CHAT.GENERATE_TITLE(id), { user_message, force });
    const title = async (id: string) => (await as<ChatSession>(person, "GET", CHAT.SESSION(id))).data!.title;
    // No provider is connected yet, so the title comes from the text itself: the empty first line
    // and the heading mark go, and so does the line after the heading.
    await name(session.id, "\n# Mend the build\nplease");
    // The title may be set only after the request has been answered, so this asks until it
    // appears.
    await expect.poll(() => title(session.id)).toBe("Mend the build");

    const service = {
      provider_name: "openai_compatible",
      provider_key: "m",
      display_name: "M",
      base_url: models.url,
    };
    const connect = LLM_ORGANIZATION.CREATE_PROVIDER(request.organization_id);
    await as(person, "POST", connect, { ...service, discover_models: true });
    // Created after the provider was connected. The title expected for it shares no words with the
    // message, which shows that it came from the scripted model and not from the text.
    const other = (await as<ChatSession>(person, "POST", CHAT.CREATE, request)).data!;
    await name(other.id, "Mend the build");
    await expect.poll(() => title(other.id)).toBe("A scripted task");

    // a message that is taken back before anything came of it leaves no name
    const taken = message("Mend the build");
    await put(person, other.id, taken);
    await as(person, "DELETE", CHAT.DELETE_MESSAGE(other.id, taken.id));
    expect(await title(other.id)).toBe("");

    // while the model thinks, the person has a name of their own
    await name(session.id, "Something else", true);
    // Sent without waiting for the title asked for just above. `force` lets that request replace
    // the earlier title, but whatever the model still brings must not overwrite the person's own.
    // A further request without `force` is turned down.
    await as(person, "PUT", CHAT.UPDATE(session.id), { title: "My own" });
    expect((await name(session.id, "Something else")).data).toMatchObject({ accepted: false });
    await models.close();
    // Takes back the only message, as was done with the other conversation. There the generated
    // title went with it; one that the person chose has to stay.
    const only = message("Something else");
    await put(person, session.id, only);
    await as(person, "DELETE", CHAT.DELETE_MESSAGE(session.id, only.id));
    expect(await title(session.id)).toBe("My own");
  });
});

describe("messages", () => {
  it("come in pages, oldest first, the newest page without a place", async () => {
    const { person, session } = await startChat();
    const all = ["1", "2", "3", "4", "5"].map((text) => message(text));
    for (const one of all) await put(person, session.id, one);
    // Each case holds a query, the texts expected and `has_more`, which tells of older messages,
    // not of newer ones: the page "12" from offset 0 has none, though three follow, while "5" from
    // offset 4 has. Around the third message, a limit of 3 gives "234", with one on each side.
    // Around the first there is nothing older, so a limit of 4 is filled with newer ones: "1234".
    const cases: [object, string, boolean][] = [
      [{}, "12345", false],
      [{ limit: 2 }, "45", true],
      [{ limit: 2, before: all[3]!.id }, "23", true],
      [{ limit: 2, before: all[1]!.id }, "1", false],
      [{ limit: 3, around: all[2]!.id }, "234", true],
      [{ limit: 4, around: all[0]!.id }, "1234", false],
      [{ limit: 2, offset: 0 }, "12", false],
      [{ limit: 2, offset: 4 }, "5", true],
    ];
    for (const [query, texts, has_more] of cases) {
      const page = await read(person, session.id, query);
      // The query is part of both objects so that a failing case names itself in the report.
      expect({ query, texts: page.texts!.join(""), has_more: page.has_more, total: page.total }).toEqual({
        query,
        texts,
        has_more,
        total: 5,
      });
    }
    const gone = withQuery(CHAT.MESSAGES(session.id), { before: "gone" });
    // not 404: pages take that for the loss of the whole session
    expect((await as(person, "GET", gone)).status).toBe(410);
  });

  it("keep their place and count one change each, also when they are repeated", async () => {
    const { person, session } = await startChat();
    const [question, reply] = [message("Hi"), message("Hel", { role: "assistant" })];
    await put(person, session.id, question);
    // The question made revision 1 and the reply 2. Repeating the reply unchanged leaves it at 2,
    // the edited question makes it 3, and the deletion below makes it 4.
    expect(await put(person, session.id, reply)).toEqual({ revision: 2, last_message_id: reply.id });
    expect((await put(person, session.id, reply)).revision).toBe(2);
    expect((await put(person, session.id, { ...question, content: "Hi!" })).revision).toBe(3);
    expect((await read(person, session.id)).texts).toEqual(["Hi!", "Hel"]);
    await as(person, "DELETE", CHAT.DELETE_MESSAGE(session.id, reply.id));
    const { data } = await as<ChatSession>(person, "GET", CHAT.SESSION(session.id));
    // With the reply gone, the last message is the question again, and its preview shows the
    // edited text.
    expect(data).toMatchObject({ revision: 4, last_message_id: question.id, last_message_preview: "Hi!" });
  });

  it("show which questions still wait for the person", async () => {
    const { person, session } = await startChat();
    const ask = (request_key: string, status: string, expires_at?: number) =>
      message("", {
        role: "assistant",
        message_kind: "hitl_interaction",
        metadata: {
          hitl: { kind: "ask_user", request_key, status, payload: {}, ...(expires_at && { expires_at }) },
        },
      });
    // One question is open, one ran out long ago, as its expiry is 1, and one has been answered.
    // Just the first may be listed, though the second still says `pending`.
    for (const one of [ask("open", "pending"), ask("late", "pending", 1), ask("done", "resolved")])
      await put(person, session.id, one);
    const { data } = await as<{ interactions: object[] }>(
      person,
      "GET",
      CHAT.PENDING_INTERACTIONS(session.id),
    );
    expect(data!.interactions).toMatchObject([{ request_key: "open", session_id: session.id }]);
  });
});

describe("runs", () => {
  it("are told to the owner's devices in order, and count as unread until somebody has seen their end", async () => {
    const { person, session } = await startChat();
    const heard = new Array<unknown>();
    // The subscription isn't narrowed to this conversation. That works because the tests of this
    // file run one after another, so no other run reports meanwhile.
    const stop = backend.events.subscribe(({ type, payload }) => {
      if (type === "chat.session.run_state.updated") heard.push((payload.run_state as RunState).status);
    });
    // The sequence numbers the runs of a conversation, the revision the states within one run.
    // Together they tell a late or repeated report from a new one, whatever order they arrive in.
    const report = (sequence: number, revision: number, status: RunState["status"]) =>
      as(person, "PUT", CHAT.RUN_STATE(session.id), {
        run_id: `run ${sequence}`,
        sequence,
        revision,
        status,
        queue_depth: 0,
        state_changed_at: "2026-01-01T00:00:00.000Z",
      });
    const unread = async () =>
      (await as<ChatSession>(person, "GET", CHAT.SESSION(session.id))).data!.has_unread_reply;
    const see = async (run_sequence: number, terminal_revision: number) =>
      (await as<ReadAnswer>(person, "PUT", CHAT.READ(session.id), { run_sequence, terminal_revision })).data!;

    await report(1, 1, "running");
    await report(1, 2, "completed");
    await report(1, 1, "running"); // late
    await report(1, 2, "completed"); // twice
    // Four reports, two events: revision 1 after 2 is out of date, and the second 2 brings nothing
    // new.
    expect(heard).toEqual(["running", "completed"]);
    stop();
    expect(await unread()).toBe(true);
    expect((await see(1, 2)).has_unread_reply).toBe(false);
    await report(2, 1, "running");
    // A run that has begun doesn't count as unread; its end does.
    expect(await unread()).toBe(false);
    await report(2, 2, "completed");
    // an older window reports what it has seen
    const { read_state, has_unread_reply } = await see(1, 1);
    // The window reported run 1 at revision 1, less than the revision 2 already seen. The read
    // state must not go back to that, and the end of run 2 stays unread.
    expect(has_unread_reply).toBe(true);
    expect(read_state).toMatchObject({ last_read_run_sequence: 1, last_read_terminal_revision: 2 });
  });
});

it("a file that people gave an agent has its address as long as a conversation names it", async () => {
  const { person, session } = await startChat();
  // The size announced is that of the body uploaded below, four bytes.
  const upload = { file_name: "passport.txt", file_size: 4, content_type: "text/plain" };
  const presigned = await as<PresignAnswer>(person, "POST", STORAGE.PRESIGN, {
    ...upload,
    organization_id: session.organization_id,
    module: "chat",
    context_type: "message",
    is_public: true,
  });
  const { presigned_url, object_key } = presigned.data!;
  await fetch(presigned_url, { method: "PUT", body: "John", headers: { "Content-Type": "text/plain" } });
  const file = (await as<StoredFileRecord>(person, "POST", STORAGE.CONFIRM, { object_key })).data!;
  // Fetches without a token, as somebody who merely has the address would.
  const isOpen = async () => (await fetch(file.access_url)).status === 200;

  const attachment = { type: "file", filename: "passport.txt", mime_type: "text/plain", size: 4 };
  const attachments_json = [{ ...attachment, file_id: file.file_id }];
  const given = message("Who is it?", { attachments_json });
  await put(person, session.id, given);
  // The fork takes over the message it starts from and so names the same file. Deleting the first
  // conversation must leave the file, since the fork still needs it.
  const fork = await as<ChatSession>(person, "POST", CHAT.FORK(session.id), {
    fork_anchor_message_id: given.id,
  });
  await as(person, "DELETE", CHAT.DELETE(session.id));
  expect(await isOpen()).toBe(true);
  await as(person, "DELETE", CHAT.DELETE(fork.data!.id));
  // Looks once, without polling: the file has to be gone by the time the deletion is answered.
  expect(await isOpen()).toBe(false);
});

it("no list shows a conversation whose first message never came", async () => {
  const { person, session } = await startChat();
  const listed = async () =>
    (await as<SessionList>(person, "GET", CHAT.ALL_SESSIONS)).data!.sessions.map(({ id }) => id);
  expect(await listed()).toEqual([session.id]);
  // Moves the backend's clock on. An empty conversation is still listed right after its creation,
  // as the person may be about to write, but no longer after eleven minutes.
  backend.skip(11 * MINUTE);
  expect(await listed()).toEqual([]);
  const { id, ...late } = message("Late");
  await as(person, "PUT", CHAT.PUT_MESSAGE(session.id, id), { id, ...late });
  // The late message brings it back, so it was merely hidden and not deleted.
  expect(await listed()).toEqual([session.id]);
});

it("a run ends for everybody only when its device has really gone silent, and goes on when it wakes up", async () => {
  const { person, session } = await startChat();
  const report = (revision: number, status: RunState["status"], state_changed_at: string) => {
    const run = { run_id: "r", sequence: 1, revision, status, queue_depth: 0, state_changed_at };
    return as<RunStateAnswer>(person, "PUT", CHAT.RUN_STATE(session.id), run);
  };
  const status = async () =>
    (await as<ChatSession>(person, "GET", CHAT.SESSION(session.id))).data!.run_state!.status;
  const fingerprint = `device of ${person.id}`;
  // Goes before each look at the status below, so that the backend has had a request on which to
  // judge which devices are silent.
  const lookAtDevices = () => as(person, "GET", DEVICE.LIST);
  await report(1, "running", "2026-01-01T00:00:00.000Z");
  // a page that reloads says goodbye
  await as(person, "POST", DEVICE.OFFLINE, { fingerprint });
  await lookAtDevices();
  expect(await status()).toBe("running");

  // backend and device slept together: nobody could have been heard
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10 * MINUTE });
  // Only Date is faked, so requests and real timers go on as usual. Everything up to the end of
  // the test stands in this block because a failed expectation would otherwise leave later tests
  // with a clock ten minutes ahead.
  try {
    await lookAtDevices();
    expect(await status()).toBe("running");

    // This time the backend was awake during the silence: it had just answered a request. Two
    // minutes without a word from the device are now enough to end the run.
    backend.skip(2 * MINUTE);
    await lookAtDevices();
    expect(await status()).toBe("interrupted");
    // The device wakes up and repeats its old state. The interruption counts as revision 2, so
    // revision 1 is out of date, and the answer tells the device what holds now.
    const { data } = await report(1, "running", "2026-01-01T00:00:00.000Z");
    expect(data).toMatchObject({ run_state: { status: "interrupted", revision: 2 }, status: "active" });
    // The device counts on from its own revision 1 and arrives at 2, the number that the
    // interruption already has. Its word must win nevertheless, and the next look at the devices
    // must not end the run again.
    await report(2, "completed", "2099-01-01T00:00:00.000Z");
    await lookAtDevices();
    expect(await status()).toBe("completed");
  } finally {
    vi.useRealTimers();
  }
});

it.each([
  ["Fix it", "Fix it"],
  ["```\n- first point", "first point"],
  ["   ", ""],
  ["The quick brown fox jumps over the lazy dog again", "The quick brown fox jumps over the lazy…"],
  ["修复构建脚本里的路径问题并且运行所有的测试，直到它们全部通过为止，然后告诉我结果如何吧谢谢你", undefined],
])("a title from %j", (text, expected) => {
  const title = titleFromText(text);
  // Spreading counts characters by code point, not by UTF-16 unit. The limit includes the
  // ellipsis: "The quick brown fox jumps over the lazy" has 39 characters, and the sign makes it
  // 40.
  expect([...title].length).toBeLessThanOrEqual(40);
  // The Chinese sentence has no spaces at which to cut, so for it the length alone is checked.
  if (expected !== undefined) expect(title).toBe(expected);
});
