/*
 * Runs the comment routes over HTTP against a fresh test backend, with Ann as owner of a team and
 * document and Rob as an invited viewer. Small helpers send the requests and unwrap the answers,
 * while a subscription gathers the comment events. The tests follow threads, mentions, pictures
 * and imported comments through to what readers, notices and events show afterwards.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type AddCommentMessageRequest,
  type CommentMessage,
  type CommentThreadList,
  type CommentThreadRecord,
  type CreateCommentThreadRequest,
  DOCUMENT,
  DOCUMENT_COMMENT,
  DOCUMENT_EVENT,
  type DocumentAnswer,
} from "#protocol/api/document.ts";
import { type NotificationList, NOTIFICATIONS } from "#protocol/api/notifications.ts";
import { RESOURCE_SHARING, RESOURCE_TRASH } from "#protocol/api/resource.ts";
import type { CommentRecord, MentionCandidateRecord } from "#protocol/api/comment.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let ann: TestPerson;
let rob: TestPerson;
let id: string;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;
let events: unknown[];

/**
 * The body is left out entirely when there is none, as for GET and DELETE.
 */
const ask = <Data>({ token }: TestPerson, method: string, path: string, body?: object) =>
  backend.request<Data>(method, path, { token, ...(body && { body }) });

beforeEach(async () => {
  backend = await startTestBackend();
  team = await backend.createTeam();
  [ann, rob] = [team.owner, await team.add("editor")];
  const request = { organization_id: team.id, title: "计划" };
  id = (await ask<DocumentAnswer>(ann, "POST", DOCUMENT.CREATE, request)).data!.document.id;
  // Rob is an editor in the team but only a viewer of this document, which is what the refusals
  // below rest on.
  const invite = { user_ids: [rob.id], permission: "viewer" };
  await ask(ann, "POST", RESOURCE_SHARING.INVITE("kivdoc", id), invite);
  events = [];
  // The callback pushes to whatever list the variable holds, so each test begins with an empty one
  // and sees comment events alone.
  backend.events.subscribe(
    ({ type, payload }) => void (type === DOCUMENT_EVENT.COMMENT && events.push(payload)),
  );
});
afterEach(() => backend.close());

const begin = async (person: TestPerson, request: CreateCommentThreadRequest) =>
  (await ask<{ thread: CommentThreadRecord }>(person, "POST", DOCUMENT_COMMENT.CREATE_THREAD(id), request))
    .data!.thread;
const reply = (person: TestPerson, thread: CommentThreadRecord, request: AddCommentMessageRequest) =>
  ask<{ message: CommentMessage }>(person, "POST", DOCUMENT_COMMENT.ADD_MESSAGE(id, thread.id), request);
/**
 * Ann reads unless somebody else is named.
 */
const threads = async (person = ann) =>
  (await ask<CommentThreadList>(person, "GET", DOCUMENT_COMMENT.THREADS(id))).data!.threads;
/**
 * Other kinds of notices, such as any from the invitation, are kept out of the counts.
 */
const notices = async ({ token }: TestPerson) =>
  (await backend.request<NotificationList>("GET", NOTIFICATIONS.LIST, { token })).data!.notifications.filter(
    ({ type }) => type === "comment_mention",
  );

it("keeps threads with their places, which move as the text does, and tells who has the document open", async () => {
  const anchor = { version: 1 as const, block_ids: ["a"], start_offset: 2 };
  const thread = await begin(rob, { scope: "text_range", anchor, selected_text: "三月", body: "四月？" });
  expect(thread).toMatchObject({ scope: "text_range", anchor, selected_text: "三月", status: "open" });
  await reply(ann, thread, { body: "对" });
  const path = DOCUMENT_COMMENT.UPDATE_THREAD(id, thread.id);
  await ask(rob, "PATCH", path, { anchor: { block_ids: ["b"] }, selected_text: "三月初" });
  // Rob began this thread and may move it, yet as a viewer he may not resolve it.
  expect((await ask(rob, "PATCH", path, { status: "resolved" })).status).toBe(403);
  await ask(ann, "PATCH", path, { status: "resolved" });
  expect(await threads(rob)).toMatchObject([
    {
      anchor: { block_ids: ["b"] },
      selected_text: "三月初",
      status: "resolved",
      resolved_by_user_id: ann.id,
      messages: [
        { kind: "root", body: "四月？", author_user_id: rob.id },
        { kind: "reply", body: "对" },
      ],
    },
  ]);
  // Four entries for four changes: thread, reply, move and resolving. The lists must be equally
  // long, so the refused attempt told nobody.
  expect(events).toMatchObject([
    { action: "created", comment_id: thread.id },
    { action: "created" },
    { action: "updated" },
    { action: "updated" },
  ]);
});

it("calls people again only when an edit names others, and lets nobody change others' words", async () => {
  const thread = await begin(ann, { body: "看", mention_user_ids: [rob.id] });
  // A thread has the id of its first message, so the same id fills both places in the path.
  const path = DOCUMENT_COMMENT.UPDATE_MESSAGE(id, thread.id, thread.id);
  expect((await ask(rob, "PATCH", path, { body: "x" })).status).toBe(403);
  const [before] = await notices(rob);
  // Without a list of mentions the edit leaves them as they are.
  await ask(ann, "PATCH", path, { body: "看这里" });
  // the same notice, with the words as they are now
  expect(await notices(rob)).toEqual([{ ...before, body: "看这里" }]);
  expect((await threads())[0]!.messages[0]).toMatchObject({ body: "看这里", mention_user_ids: [rob.id] });
  // An empty list, unlike a missing one, takes the mention back, and Rob's notice goes with it.
  await ask(ann, "PATCH", path, { body: "看这里", mention_user_ids: [] });
  expect(await notices(rob)).toEqual([]);
  // Named anew after being dropped, Rob gets one notice again.
  await ask(ann, "PATCH", path, { body: "看这里", mention_user_ids: [rob.id] });
  expect(await notices(rob)).toHaveLength(1);
  expect((await ask(rob, "DELETE", DOCUMENT_COMMENT.DELETE_THREAD(id, thread.id))).status).toBe(403);
  await ask(ann, "DELETE", DOCUMENT_COMMENT.DELETE_THREAD(id, thread.id));
  // Deleting the thread also removes the notice that its mention caused.
  expect([await threads(), await notices(rob)]).toEqual([[], []]);
});

it("offers everybody to be mentioned, and says who can't read the document yet", async () => {
  const list = () =>
    ask<{ candidates: MentionCandidateRecord[] }>(rob, "GET", DOCUMENT_COMMENT.MENTION_CANDIDATES(id));
  const people = async () => (await list()).data!.candidates.map((one) => [one.id, one.can_read]);
  // Both sides are sorted, as the order among readers is not what is tested.
  const readers = [ann.id, rob.id].sort().map((reader) => [reader, true]);
  expect((await people()).sort()).toEqual(readers);
  // Max belongs to the team but was not invited to the document.
  const max = await team.add("editor");
  // Not sorted here: whoever can't read has to come last.
  expect((await people()).at(-1)).toEqual([max.id, false]);
});

it("refuses a place that no window could look for", async () => {
  // The cast lets a string through where the types want a list, so that the request itself has to
  // be refused.
  const anchor = { block_ids: "a" } as never;
  const request = { scope: "text_range", anchor, body: "?" };
  expect((await ask(rob, "POST", DOCUMENT_COMMENT.CREATE_THREAD(id), request)).status).toBe(400);
});

it("takes pictures, which readers of the document see, and which go with their comment", async () => {
  // The size is that of the body sent below, three bytes for "png".
  const file = { file_name: "图.png", content_type: "image/png", file_size: 3 };
  const { data: upload } = await ask<{
    upload_url: string;
    upload_token: string;
    headers: Record<string, string>;
  }>(rob, "POST", DOCUMENT_COMMENT.PRESIGN_ATTACHMENT(id), file);
  await fetch(upload!.upload_url, { method: "PUT", body: "png", headers: upload!.headers });
  const confirm = { upload_token: upload!.upload_token };
  const confirmed = await ask<{ attachment: { file_id: string } }>(
    rob,
    "POST",
    DOCUMENT_COMMENT.CONFIRM_ATTACHMENT(id),
    confirm,
  );
  const { file_id } = confirmed.data!.attachment;
  // Ann can't attach what Rob uploaded. The thread she begins for this attempt stays, which is why
  // Rob's is looked up by id below.
  expect(
    (await reply(ann, await begin(ann, { body: "一" }), { body: "", attachment_ids: [file_id] })).status,
  ).toBe(404);
  // A picture alone is enough; the words may be empty.
  const thread = await begin(rob, { body: "", attachment_ids: [file_id] });
  const [attachment] = (await threads()).find((one) => one.id === thread.id)!.messages[0]!.attachments;
  expect(attachment).toMatchObject({ type: "image", metadata: { file_name: "图.png", file_size: 3 } });
  const fresh = () => ask<{ preview_url: string }>(ann, "GET", DOCUMENT_COMMENT.ATTACHMENT(id, file_id));
  expect(await (await fetch((await fresh()).data!.preview_url)).text()).toBe("png");
  await ask(rob, "DELETE", DOCUMENT_COMMENT.DELETE_MESSAGE(id, thread.id, thread.id));
  // Both ways to the picture end: asking for a new address, and the address that was handed out
  // earlier.
  expect([(await fresh()).status, (await fetch(attachment!.preview_url)).status]).toEqual([404, 404]);
});

it("lists what is said about the whole, and forgets everything with the document", async () => {
  // Is about a block, so the simple list below must leave it out.
  await begin(ann, { scope: "block", anchor: { block_ids: ["a"] }, body: "块" });
  const path = DOCUMENT_COMMENT.SIMPLE_LIST(id);
  const first = (await ask<{ comment: CommentRecord }>(rob, "POST", path, { body: "好" })).data!.comment;
  // The mention gives Rob the notice that is followed through trash, restoring and removal.
  await ask(ann, "POST", path, { body: "谢谢", parent_id: first.id, mention_user_ids: [rob.id] });
  const list = await ask<{ comments: CommentRecord[] }>(rob, "GET", path);
  expect(list.data!.comments.map(({ body }) => body)).toEqual(["好", "谢谢"]);
  await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(id));
  // A document in the trash takes no new comments.
  expect((await ask(ann, "POST", path, { body: "?" })).status).toBe(409);
  expect(await notices(rob)).toEqual([]);
  await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(id));
  // The notice was only hidden while the document lay in the trash.
  expect(await notices(rob)).toHaveLength(1);
  await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(id));
  await ask(ann, "DELETE", RESOURCE_TRASH.kivdoc.PERMANENT(id));
  expect(await notices(rob)).toEqual([]);
});

it("what another program's file says at length comes in whole, in several messages", async () => {
  // Numbered words make any loss or change of order show. Together they come to nearly 17,000
  // characters.
  const words = Array.from({ length: 2_000 }, (_, number) => `word${number}`);
  const said = { scope: "document", anchor: {}, selected_text: "", is_resolved: false } as const;
  const comments = [{ ...said, messages: [words.join(" "), "Yes."] }];
  const request = { organization_id: team.id, title: "Lease", markdown: "Rent", comments };
  // The shared id now points to the new document, so threads() reads that one.
  id = (await ask<DocumentAnswer>(ann, "POST", DOCUMENT.CREATE, request)).data!.document.id;
  const [thread] = await threads();
  const bodies = thread!.messages.map(({ body }) => body);
  // More than two means that the long message was split, since "Yes." makes up one of them.
  expect(bodies.length).toBeGreaterThan(2);
  // Joining with single spaces gives the whole text back, so the cuts fall between words.
  expect(bodies.join(" ")).toBe(`${words.join(" ")} Yes.`);
});
