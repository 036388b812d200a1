/*
 * Plays sharing and handing over a task through a test backend's routes: Ann owns the task, Ben is
 * the colleague who gets it, and Eve belongs to the same team but was given nothing. One backend
 * and one team serve all tests, while each test gets a new workspace and session. Shares of
 * earlier tests therefore stay in the database, and a check on a whole list has to narrow it to
 * the current session. Requests go through `ask` where a refusal is expected and through `need`
 * where anything but 200 should fail the test.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { SHARED_MATERIAL } from "#protocol/agent/sharedTask.ts";
import { CHAT, type ChatSession, type MessagePage } from "#protocol/api/chat.ts";
import { IM, type MessagePage as Talk } from "#protocol/api/im.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import {
  collaborationTopic,
  GUEST_TOPIC_PREFIX,
  type ReadObject,
  SESSION_CONTINUATION,
  type SessionContinuationDetail,
  SESSION_SHARE,
  type SessionShareDetail,
  SHARED_TASK,
  type SharedResourcesPage,
} from "#protocol/api/sessionShare.ts";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { newId } from "#protocol/ids.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";

let backend: TestBackend;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let ann: TestPerson;
let ben: TestPerson;
let eve: TestPerson;
let session: ChatSession;
/** The folder in which the task's agent works. */
let folder: string;

beforeAll(async () => {
  backend = await startTestBackend();
  team = await backend.createTeam();
  // Eve is an admin on purpose: her being turned away shows that a high role in the team doesn't
  // open somebody else's task.
  [ann, ben, eve] = [await team.add("editor"), await team.add("viewer"), await team.add("admin")];
});
afterAll(() => backend.close());

/**
 * Hands back the status instead of throwing, so that tests can compare 403, 404 and 409.
 */
const ask = <Data>({ token }: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token, body });

/** What must succeed. */
async function need<Data>(person: TestPerson, method: string, path: string, body?: object): Promise<Data> {
  const { data, status, message } = await ask<Data>(person, method, path, body);
  if (status !== 200) throw new Error(`${method} ${path}: ${status} ${message}`);
  return data as Data;
}

beforeEach(async () => {
  const workspace = await backend.createWorkspace(ann, team.id);
  folder = workspace.working_dir!;
  const workspace_id = workspace.id;
  session = await need(ann, "POST", CHAT.CREATE, { organization_id: team.id, workspace_id });
  await need(ann, "PUT", CHAT.UPDATE(session.id), { title: "Launch" });
});

/**
 * `more` is spread last and so wins over the defaults. Each call has a request id of its own and
 * counts as a new request, unless `more` brings one.
 */
const share = (more: object = {}) =>
  need<SessionShareDetail>(ann, "POST", SESSION_SHARE.CREATE, {
    session_id: session.id,
    grantee_user_id: ben.id,
    can_fork: false,
    can_chat: false,
    client_request_id: newId(),
    ...more,
  });

/**
 * Ann shares and Ben joins. A `grantee_user_id` in `more` that names somebody else would make the
 * join fail, since the route accepts the grantee alone.
 */
const joined = async (more: object = {}) =>
  need<SessionShareDetail>(ben, "POST", SESSION_SHARE.JOIN((await share(more)).id));

/**
 * Stores a message as the owner's own device would, whatever its role. The time comes from the
 * backend's clock, not from the machine's.
 */
function keep(message: Omit<StoredMessage, "id" | "created_at">) {
  const whole = { id: newId(), created_at: new Date(backend.now()).toISOString(), ...message };
  return need(ann, "PUT", CHAT.PUT_MESSAGE(session.id, whole.id), whole);
}

it("is offered by a card, opens once the colleague has joined, and closes at the moment it ends", async () => {
  const open = (person: TestPerson, id: string) =>
    ask(person, "GET", withQuery(CHAT.MESSAGES(session.id), { share_id: id }));
  const offered = await share();
  expect(offered).toMatchObject({
    status: "pending",
    phase: "awaitingJoin",
    role: "owner",
    live: null,
    is_reachable: false,
  });
  const { messages } = await need<Talk>(ben, "GET", IM.MESSAGES(offered.conversation_id));
  expect(messages.at(-1)!.metadata.card).toMatchObject({ type: "session_share_v2", object_id: offered.id });
  // Having the card isn't enough: until Ben joins, the share is pending and its messages stay
  // shut.
  expect((await open(ben, offered.id)).status).toBe(403);

  // The epoch is taken out because the topic below needs it. Version 2 is the first version, 1,
  // raised once by joining.
  const { access_epoch, ...active } = await need<SessionShareDetail>(
    ben,
    "POST",
    SESSION_SHARE.JOIN(offered.id),
  );
  expect(active).toMatchObject({ status: "active", phase: "activeView", version: 2, role: "recipient" });
  // Two ways to listen: the guest topic depends on the share's id alone, the collaboration topic
  // on its epoch as well.
  const topics = [
    `${GUEST_TOPIC_PREFIX}.${offered.id}`,
    collaborationTopic({ id: offered.id, access_epoch }),
  ];
  const heard = (userId: string) =>
    topics.map((topic) => backend.gateway.mayHear({ userId, sessionId: "" }, topic));
  // Eve gets 404 and not 403, so she doesn't even learn that there is something to open.
  expect([await open(ben, offered.id), await open(eve, offered.id)].map(({ status }) => status)).toEqual([
    200, 404,
  ]);
  expect([heard(ben.id), heard(eve.id)]).toEqual([
    [true, true],
    [false, false],
  ]);

  await need(ann, "DELETE", SESSION_SHARE.END(offered.id));
  // `heard` still asks for the topics made from the earlier epoch, so this shows that ending a
  // share also silences whoever knows the old names.
  expect([(await open(ben, offered.id)).status, heard(ben.id)]).toEqual([403, [false, false]]);
  // the same colleague needn't join again
  const again = await share({ can_chat: true });
  // The ended row is used again, hence the same id, and it is active at once without a second
  // join. `can_chat` turns the phase from `activeView` into `activeCollaborate`.
  expect(again).toMatchObject({ id: offered.id, status: "active", phase: "activeCollaborate" });
  expect(again.message_id).toBeGreaterThan(offered.message_id);

  // whoever takes the card back takes the task back, but not by the card of an earlier time
  const unsend = ({ message_id }: SessionShareDetail) =>
    need(ann, "DELETE", IM.RECALL(again.conversation_id, String(message_id)));
  // The share now names the newer card, so the hook finds nothing for the older message id and Ben
  // can go on reading.
  await unsend(offered);
  expect((await open(ben, offered.id)).status).toBe(200);
  await unsend(again);
  expect((await open(ben, offered.id)).status).toBe(403);
});

it("is handed over with what it has made, and no longer once the card of that is unsent", async () => {
  const deck = { organization_id: team.id, name: "Programme", pages: [] };
  const { id } = await need<SlideProject>(ann, "POST", SLIDE.CREATE, deck);
  // The block carries no name for the deck. `closedTo` takes the title from the resource's own
  // facts, which is where "Programme" comes from below.
  const payload = { resource_type: "kivslide", resource_id: id };
  const block = { type: "norvane_rich_content", summary: "", payload };
  await keep({ role: "assistant", content: "", content_blocks_json: [block] as never });
  const closed = async () => need(ann, "GET", withQuery(SHARED_TASK.CLOSED(session.id), { user_id: ben.id }));
  const programme = { type: "kivslide", id, title: "Programme" };
  // The deck is listed because both conditions of `closedTo` hold: Ben has no role on it, and Ann,
  // who made it, may manage it.
  expect(await closed()).toEqual({ resources: [programme] });

  const given = await need<SessionContinuationDetail>(ann, "POST", SESSION_CONTINUATION.CREATE, {
    source_session_id: session.id,
    recipient_user_id: ben.id,
    client_request_id: newId(),
    transfer_protocol: 2,
  });
  const permission = { user_ids: [ben.id], permission: "editor" };
  await need(ann, "POST", RESOURCE_SHARING.INVITE("kivslide", id), permission);
  // Now that Ben is an editor of the deck, nothing is closed to him any more.
  expect(await closed()).toEqual({ resources: [] });
  const opened = () => need(ben, "GET", SESSION_CONTINUATION.CONTINUATION(given.id));
  const made = { ref_type: "slide", resource_id: id, accessible: true };
  // `toMatchObject` wants arrays of equal length, so there are exactly two references: the task
  // itself first, then the deck.
  expect(await opened()).toMatchObject({ references: [{ ref_type: "chat_session" }, made] });
  await need(ann, "DELETE", IM.RECALL(given.conversation_id, String(given.message_id)));
  expect(await opened()).toMatchObject({ status: "withdrawn" });
  // Withdrawing the hand-over also takes away the right that the invitation had given, so the deck
  // is closed to Ben again.
  expect(await closed()).toEqual({ resources: [programme] });
});

it("brings a card of its own each time somebody shares it anew, and its owner sees who has it", async () => {
  const first = await joined();
  const again = await share({ can_fork: true });
  expect(again).toMatchObject({ id: first.id, status: "active", can_fork: true });
  const { messages } = await need<Talk>(ben, "GET", IM.MESSAGES(again.conversation_id));
  const cards = messages.filter(({ metadata }) => metadata.card?.["object_id"] === first.id);
  // Both cards stay in the conversation and point to the same share, the older one first.
  expect(cards.map(({ id }) => id)).toEqual([first.message_id, again.message_id]);

  // Without `received` the list goes by owner. Ben therefore gets nothing from it, although he is
  // the one who has the share.
  const given = async (person: TestPerson) => {
    const query = { organization_id: team.id };
    const list = await need<{ shares: SessionShareDetail[] }>(
      person,
      "GET",
      withQuery(SESSION_SHARE.LIST, query),
    );
    return list.shares.filter(({ session_id: id }) => id === session.id).map((one) => one.grantee_user_id);
  };
  expect([await given(ann), await given(ben)]).toEqual([[ben.id], []]);
});

it("stays one share, however often its request arrives", async () => {
  const client_request_id = newId();
  // The same request sent twice at once. Comparing id and version together shows that the second
  // arrival neither made another share nor raised the version.
  const all = await Promise.all([share({ client_request_id }), share({ client_request_id })]);
  expect(new Set(all.map(({ id, version }) => `${id} ${version}`)).size).toBe(1);
});

it("shows a colleague what was said and which steps there were, and nothing of what these read or want", async () => {
  // Put in every place that a colleague must not see; further down, whole answers are searched for
  // it.
  const secret = "SECRET";
  await keep({
    role: "user",
    content: "Compare the offers",
    content_blocks_json: [
      { type: "text", text: "Compare the offers" },
      { type: SHARED_MATERIAL, label: "offer.md", href: "offer.md", preview: secret },
      { type: "code_file", file_path: secret },
    ],
    metadata: { model_text: secret },
  });
  // The tool's name may be seen, its input may not.
  const call = { type: "tool_use", id: "c", name: "read_file", input: { path: secret } } as const;
  await keep({
    role: "assistant",
    content_blocks_json: [
      { type: "thinking", thinking: secret },
      { ...call, provider_metadata: { signature: secret } },
      { type: "tool_result", tool_use_id: "c", content: secret, is_error: false },
      { type: "text", text: "The first one is cheaper." },
    ],
    error_info_json: { error_class: "TOOL_ERROR", error_extras: { reason: "stuck", detail: secret } },
  });
  // Neither this question to the owner nor the summary after it may reach Ben: the page he reads
  // has only the two messages before them.
  const hitl = { kind: "tool_approval", request_key: "k", status: "pending", payload: { command: secret } };
  await keep({ role: "assistant", message_kind: "hitl_interaction", metadata: { hitl } });
  await keep({ role: "assistant", message_kind: "compaction_summary", content: secret });

  const { id } = await joined({ can_fork: true });
  // Forking needs a workspace that is Ben's own and in the same organisation; otherwise the route
  // answers `NOT_FOUND`.
  const { id: workspace_id } = await backend.createWorkspace(ben, team.id);
  const copy = await need<ChatSession>(ben, "POST", SESSION_SHARE.FORK(id), { workspace_id });
  const read = await need<MessagePage>(ben, "GET", withQuery(CHAT.MESSAGES(session.id), { share_id: id }));
  // Each way in which Ben gets to see the task. The copy is read without `share_id`, as it is his
  // own session, and stays last because `all.at(-1)` below relies on that.
  const all = [
    read,
    await need(ben, "GET", withQuery(CHAT.SESSION(session.id), { share_id: id })),
    await need(ben, "GET", withQuery(CHAT.PENDING_INTERACTIONS(session.id), { share_id: id })),
    await need(ben, "GET", SESSION_SHARE.SHARE(id)),
    await need(ben, "GET", CHAT.MESSAGES(copy.id)),
  ].map((answer) => JSON.stringify(answer));
  // Comparing the offending answers with an empty list, rather than counting them, makes a failure
  // print what leaked.
  expect(all.filter((answer) => answer.includes(secret))).toEqual([]);
  // `code_file` and `thinking` are gone, while the remaining blocks keep their order.
  expect(read.messages.map(({ content_blocks_json: blocks = [] }) => blocks.map(({ type }) => type))).toEqual(
    [
      ["text", SHARED_MATERIAL],
      ["tool_use", "tool_result", "text"],
    ],
  );
  // `toEqual` also proves that `detail` is absent, not merely different.
  expect(read.messages.at(-1)!.error_info_json).toEqual({
    error_class: "TOOL_ERROR",
    error_extras: { reason: "stuck" },
  });
  expect(all.at(-1)).toMatch(/Compare the offers.*"triggered_by":"shared-task".*The first one is cheaper/);
});

it("tells a colleague's window as little while the agent speaks", async () => {
  const { id } = await joined();
  const told = new Array<unknown>();
  const stop = backend.events.subscribe(({ type, payload, audience }) => {
    if (type === "chat.session.stream") told.push([audience, payload["messages"]]);
  });
  const event = (type: string, payload: object) => ({ sessionId: session.id, event: { type, payload } });
  // One event that a guest may have, the text, followed by three that stay with the owner: tool
  // input, a request for approval and a notice about a tool.
  const messages = [
    event("agent.stream.content_block_delta", { index: 0, delta: { type: "text_delta", text: "Hi" } }),
    event("agent.stream.content_block_delta", { index: 1, delta: { type: "input_json_delta" } }),
    event("agent.stream.approval_requested", { batch_id: "b" }),
    event("agent.stream.system_notice", { notice_type: "tool_started", input: {} }),
  ];
  const stream = (watcher: string) =>
    need(ann, "POST", CHAT.STREAM(session.id), { watcher, number: 1, messages });
  // The same messages are sent twice. A watcher named `guest:<share id>:…` gets the reduced stream
  // on the guest topic, any other name the full one on the session's topic.
  await stream(`guest:${id}:w`);
  await stream("w");
  stop();
  expect(told).toEqual([
    [{ topic: `${GUEST_TOPIC_PREFIX}.${id}` }, messages.slice(0, 1)],
    [{ topic: `agent.session.${session.id}` }, messages],
  ]);
});

it("lets colleagues change their own words, as they were when they began, and the agent reads them so", async () => {
  const { id } = await joined({ can_chat: true });
  // Ann's device stores the message, so it is this mark that makes the words Ben's.
  const asker = { userId: ben.id, name: "Ben", place: "share" } as const;
  await keep({
    role: "user",
    content: "Two offers",
    metadata: { model_text: "<context/>\n\nTwo offers", asker },
  });
  await keep({ role: "user", content: "Of Ann" });
  const { messages } = await need<MessagePage>(ann, "GET", CHAT.MESSAGES(session.id));
  const edit = (place: number, old_content: string) =>
    ask(ben, "PATCH", SESSION_SHARE.EDIT_MESSAGE(id, messages[place]!.id), {
      content: "Three offers",
      old_content,
    });
  const told: unknown[] = [];
  const stop = backend.events.subscribe(({ type, payload, audience, isPassing }) => {
    if (type === "session.guest.edited") told.push([payload["message_id"], audience, isPassing]);
  });
  // Sent one after another. The first names a text that doesn't stand there, which is a conflict;
  // the second aims at a message that isn't Ben's; the third matches. `told` must then hold one
  // event, so refused edits announce nothing.
  const codes = [await edit(0, "Another"), await edit(1, "Of Ann"), await edit(0, "Two offers")];
  expect(codes.map(({ status }) => status)).toEqual([409, 404, 200]);
  stop();
  // also to those whose line is cut at that moment
  expect(told).toEqual([[messages[0]!.id, { topic: `${GUEST_TOPIC_PREFIX}.${id}` }, false]]);
  const now = await need<MessagePage>(ann, "GET", CHAT.MESSAGES(session.id));
  // The new words replace the old ones inside `model_text` too, and the context in front of them
  // stays.
  expect(now.messages[0]).toMatchObject({
    content: "Three offers",
    metadata: { model_text: "<context/>\n\nThree offers" },
  });
});

it("lists what the task has made, by the rights of whoever looks", async () => {
  const file = (path: string, status = "added") => ({ file: path, status, insertions: 1, deletions: 0 });
  // Of these three only `a.md` may be listed: `b.md` was deleted, and the path of `/etc/passwd`
  // from the working folder begins with `..`.
  const files = [file(`${folder}/a.md`), file(`${folder}/b.md`, "deleted"), file("/etc/passwd")];
  await keep({
    role: "assistant",
    content: "See [the page](https://example.com/x).",
    diff_summary: { changed: 3, insertions: 3, deletions: 0, files } as never,
  });
  const { id } = await joined();
  const list = (query: object) =>
    need<SharedResourcesPage>(
      ben,
      "GET",
      withQuery(SHARED_TASK.RESOURCES(session.id), { share_id: id, ...query }),
    );
  const titles = ({ items }: SharedResourcesPage) => items.map(({ title, kind }) => `${kind} ${title}`);
  // Within one message links are collected before written files, and the whole list is then
  // reversed, so the file comes first.
  expect(titles(await list({}))).toEqual(["local_file a.md", "link the page"]);
  // The cursor is the id of the page's last item, here `file:a.md` at index 0, so the next page
  // starts at index 1 with the link.
  const first = await list({ limit: 1 });
  expect(titles(await list({ limit: 1, cursor: first.next_cursor }))).toEqual(["link the page"]);
  // The query is trimmed and lowercased to "page", which "the page" contains and "a.md" doesn't.
  expect(titles(await list({ q: " PAGE " }))).toEqual(["link the page"]);
});

it("ends for whoever leaves the organisation", async () => {
  // Somebody of their own, because Ben has to stay in the team for the other tests.
  const gone = await team.add("editor");
  const { id } = await share({ grantee_user_id: gone.id });
  await need(gone, "POST", SESSION_SHARE.JOIN(id));
  await need(gone, "POST", ORGANIZATION.LEAVE(team.id));
  const seen = await Promise.all(
    [ann, gone].map((person) =>
      need<ReadObject<SessionShareDetail>[]>(person, "POST", SESSION_SHARE.READ, { ids: [id] }),
    ),
  );
  // Reading by ids answers 200 for everybody. Ann still sees the share, now ineligible, while the
  // one who left gets an entry without `detail`, having no role in the organisation any more.
  expect(seen.map(([one]) => one!.detail?.phase)).toEqual(["ineligible", undefined]);
});
