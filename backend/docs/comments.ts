/*
 * Serves the comments of a document over HTTP, on top of the general comment store. A request has
 * its body checked, then admit finds the document and the caller's role, and the store reads or
 * writes under both. New comments go through say, which saves, calls the people mentioned and
 * announces the change as one step. Threads keep their place in the document as JSON, which is
 * unpacked when they are read. Comments that arrive with an imported document take a shorter way,
 * without calls or events.
 */
import type { Context } from "hono";
import { z } from "zod";
import { COMMENT_MAX_LENGTH, type CommentRecord } from "#protocol/api/comment.ts";
import {
  type CommentAnchor,
  type CommentMessage,
  type CommentScope,
  type CommentThreadRecord,
  DOCUMENT_COMMENT,
  DOCUMENT_EVENT,
  type DocumentCommentPayload,
  documentTopic,
  type ImportedThread,
} from "#protocol/api/document.ts";
import { requireOn } from "../access/roles.ts";
import { mentionable, mentionQuery, tellMentioned } from "../comments/mentions.ts";
import type { Commenter, CommentPlace } from "../comments/place.ts";
import { type CommentThread, readComment, readThreads, toAttachment } from "../comments/readComments.ts";
import { FILE_CONTEXT } from "../comments/schema.ts";
import {
  addComment,
  deleteComment,
  deleteThread,
  editComment,
  moveThread,
  type NewComment,
  setThreadStatus,
} from "../comments/writeComments.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { Actor, ResourcePlace } from "../core/resourceDesk.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { contentType } from "../storage/contentType.ts";
import { partsOf } from "../core/partsOf.ts";
import { placeOf } from "./catalog/records.ts";
import { findDocument } from "./schema.ts";

/**
 * Counted in characters of the anchor's JSON, unknown keys included.
 */
const MAX_ANCHOR = 20_000;

const scope = z.enum(["document", "text_range", "block"]);
const word = z.string().optional();
const count = z.number().int().min(0).optional();
/** Where a comment stands, kept as it was sent: each window finds the place by itself. */
const anchor = z
  .looseObject({
    block_ids: z.array(z.string()).optional(),
    block_type: word,
    selected_text: word,
    start_offset: count,
    end_offset: count,
    prefix_text: word,
    suffix_text: word,
    node_offset: count,
    node_size: count,
    node_id: word,
    yjs_from: word,
    yjs_to: word,
  })
  .refine((value) => JSON.stringify(value).length <= MAX_ANCHOR)
  .transform((value) => value as CommentAnchor);
const selectedText = z.string().max(COMMENT_MAX_LENGTH);
/**
 * Messages have no upper length here, because addImportedThreads splits long ones. At least one
 * that isn't blank is required, so that a thread has a first message.
 */
export const importedThread = z.object({
  scope,
  anchor,
  selected_text: selectedText,
  messages: z.array(z.string().trim().min(1)).min(1),
  is_resolved: z.boolean(),
});
/**
 * The body is trimmed and may be empty, since a message can consist of pictures alone; say refuses
 * one that has neither.
 */
const message = z.object({
  body: z.string().trim().max(COMMENT_MAX_LENGTH).default(""),
  attachment_ids: z.array(z.string()).max(20).default([]),
  mention_user_ids: z.array(z.string()).max(100).default([]),
  client_request_id: z.string().max(100).nullish(),
});
/**
 * The defaults make a bare body a valid thread about the whole document. The update has none, so a
 * missing field stays missing and is not mistaken for a change. An edit needs words, and its
 * mentions stay optional to tell "unchanged" from "nobody".
 */
const requests = {
  message,
  thread: message.extend({
    scope: scope.default("document"),
    anchor: anchor.default({}),
    selected_text: selectedText.default(""),
  }),
  update: z.object({ status: z.enum(["open", "resolved"]), anchor, selected_text: selectedText }).partial(),
  edit: z.object({
    body: z.string().trim().min(1).max(COMMENT_MAX_LENGTH),
    mention_user_ids: z.array(z.string()).max(100).optional(),
  }),
  presign: z.object({
    file_name: z.string().trim().min(1).max(255),
    content_type: contentType,
    file_size: z.number().int().min(0),
  }),
  confirm: z.object({ upload_token: z.string() }),
  simple: message.extend({ parent_id: z.string().optional() }),
};

/** Where a thread stands in its document. */
interface About {
  scope: CommentScope;
  anchor: CommentAnchor;
  selected_text: string;
}

/** Adds what was said about a new document before it came here. */
export function addImportedThreads(
  backend: Backend,
  who: Actor,
  document: ResourcePlace,
  threads: readonly ImportedThread[],
): void {
  // The place is shared by every thread added here, as they all belong to the one new document.
  const place: CommentPlace = { ...document, part: "" };
  // Acts as manager of an open document, whatever the caller's role, so that threads can also be
  // resolved on the way in.
  const commenter: Commenter = { who, role: "manager", isClosed: false };
  // Either all threads come in or none does.
  backend.db.transaction(() => {
    for (const { messages, is_resolved, ...about } of threads) {
      let parentId: string | undefined;
      // other programs know longer ones
      for (const body of messages.flatMap((message) => partsOf(message, COMMENT_MAX_LENGTH))) {
        // The first part has no parent and so begins the thread. With messages "a" and "b", "a" is
        // added alone and "b" as a reply to it.
        const { id } = addComment(backend, place, commenter, { body, parentId, about });
        // Set once only: later parts answer the first one, not each other.
        parentId ??= id;
      }
      // Comes after the messages, when the thread exists and its id is known.
      if (is_resolved) setThreadStatus(backend, place, commenter, parentId!, "resolved");
    }
  });
}

/** What people say about a document, a passage or a block of it. */
export function documentComments(backend: Backend) {
  const { api, db, events, resources, storage } = backend;

  api.get(route(DOCUMENT_COMMENT.THREADS, "id"), (c) => {
    const { place, commenter } = admit(c);
    return answer<typeof DOCUMENT_COMMENT.THREADS>(c, {
      threads: readThreads(backend, place, commenter).map(toThread),
      capabilities: ["comment_threads"],
    });
  });

  api.post(route(DOCUMENT_COMMENT.CREATE_THREAD, "id"), async (c) => {
    // The body is awaited before admit, so nothing else can run between the check of role and
    // state and the write that relies on it.
    const { scope, anchor, selected_text, ...request } = await readBody(c, requests.thread);
    const { place, commenter } = admit(c);
    const about: About = { scope, anchor, selected_text };
    const { id } = say(place, commenter, { ...commentOf(request), about });
    return answer<typeof DOCUMENT_COMMENT.CREATE_THREAD>(c, { thread: threadOf(place, commenter, id) });
  });

  api.patch(route(DOCUMENT_COMMENT.UPDATE_THREAD, "id", "thread"), async (c) => {
    const { status, ...about } = await readBody(c, requests.update);
    const { place, commenter } = admit(c);
    const id = pathId(c, "thread");
    // Status and place change together or not at all, and are announced as one update.
    db.transaction(() => {
      if (status) setThreadStatus(backend, place, commenter, id, status);
      // A request with only a status leaves nothing in about, so the thread is not moved.
      if (Object.keys(about).length > 0) moveThread(backend, place, commenter, id, about);
      tell(place, { comment_id: id, action: "updated" });
    });
    return answer<typeof DOCUMENT_COMMENT.UPDATE_THREAD>(c, { thread: threadOf(place, commenter, id) });
  });

  api.delete(route(DOCUMENT_COMMENT.DELETE_THREAD, "id", "thread"), (c) => {
    const { place, commenter } = admit(c);
    const id = pathId(c, "thread");
    deleteThread(backend, place, commenter, id);
    tell(place, { comment_id: id, action: "deleted" });
    return answer<typeof DOCUMENT_COMMENT.DELETE_THREAD>(c);
  });

  api.post(route(DOCUMENT_COMMENT.ADD_MESSAGE, "id", "thread"), async (c) => {
    const request = await readBody(c, requests.message);
    const { place, commenter } = admit(c);
    // The thread in the path becomes the parent, which makes this a reply.
    const comment = say(place, commenter, { ...commentOf(request), parentId: pathId(c, "thread") });
    return answer<typeof DOCUMENT_COMMENT.ADD_MESSAGE>(c, { message: toMessage(comment) });
  });

  api.patch(route(DOCUMENT_COMMENT.UPDATE_MESSAGE, "id", "thread", "message"), async (c) => {
    const { body, mention_user_ids } = await readBody(c, requests.edit);
    const { place, commenter } = admit(c);
    const id = pathId(c, "message");
    db.transaction(() => {
      // Returns the people to call for this edit. Undefined mentions leave the earlier ones
      // standing, while an empty list removes them.
      const called = editComment(backend, place, commenter, id, { body, mentions: mention_user_ids });
      callPeople(place, commenter, { id, body }, called);
      tell(place, { comment_id: id, action: "updated" });
    });
    // Read again after the edit, so the answer shows what was stored.
    const comment = readComment(backend, place, commenter, id);
    return answer<typeof DOCUMENT_COMMENT.UPDATE_MESSAGE>(c, { message: toMessage(comment) });
  });

  api.delete(route(DOCUMENT_COMMENT.DELETE_MESSAGE, "id", "thread", "message"), (c) => {
    remove(c, pathId(c, "message"));
    return answer<typeof DOCUMENT_COMMENT.DELETE_MESSAGE>(c);
  });

  api.post(route(DOCUMENT_COMMENT.PRESIGN_ATTACHMENT, "id"), async (c) => {
    const { file_name, content_type, file_size } = await readBody(c, requests.presign);
    const { place, commenter } = admit(c);
    // Prepares an upload that goes to the returned address, not through this route. The file
    // belongs to no comment yet; that happens when a message names its id.
    const { file_id, address, expires_in } = storage.expectWhole({
      name: file_name,
      content_type,
      size: file_size,
      organization_id: place.organization_id,
      user_id: commenter.who.userId,
      context: FILE_CONTEXT,
      contextId: "",
    });
    // The token is the file id itself. The client has to send it back to confirm, and to upload
    // with the content type given here.
    return answer<typeof DOCUMENT_COMMENT.PRESIGN_ATTACHMENT>(c, {
      upload_url: address,
      upload_token: file_id,
      method: "PUT",
      headers: { "Content-Type": content_type },
      expires_in,
    });
  });

  api.post(route(DOCUMENT_COMMENT.CONFIRM_ATTACHMENT, "id"), async (c) => {
    const { upload_token } = await readBody(c, requests.confirm);
    const { commenter } = admit(c);
    // The caller's id goes along with the token, so that the upload is matched to the person and
    // not just to the id.
    const file = storage.confirm(upload_token, commenter.who.userId);
    return answer<typeof DOCUMENT_COMMENT.CONFIRM_ATTACHMENT>(c, { attachment: toAttachment(file) });
  });

  api.get(route(DOCUMENT_COMMENT.ATTACHMENT, "id", "file"), (c) => {
    const { place, commenter } = admit(c);
    const fileId = pathId(c, "file");
    // Searches the comments of this document only. A file that was uploaded but never attached, or
    // whose message is gone, is therefore not found.
    const file = readThreads(backend, place, commenter)
      .flatMap(({ comments }) => comments.flatMap(({ attachments }) => attachments))
      .find(({ file_id }) => file_id === fileId);
    if (!file) throw failure("NOT_FOUND");
    return answer<typeof DOCUMENT_COMMENT.ATTACHMENT>(c, { preview_url: file.preview_url });
  });

  api.get(route(DOCUMENT_COMMENT.MENTION_CANDIDATES, "id"), (c) => {
    const { place } = admit(c);
    // The facts can't be missing, as admit has just found the document.
    const candidates = mentionable(backend, resources.facts("kivdoc", place.id)!, readQuery(c, mentionQuery));
    return answer<typeof DOCUMENT_COMMENT.MENTION_CANDIDATES>(c, { candidates });
  });

  // the same comments, as far as they are about the whole
  api.get(route(DOCUMENT_COMMENT.SIMPLE_LIST, "id"), (c) => {
    const { place, commenter } = admit(c);
    // Threads about a passage or block are dropped, then the messages of the others are merged
    // into one list ordered by id, so replies may stand between messages of other threads.
    const comments = readThreads(backend, place, commenter)
      .filter((thread) => aboutOf(thread).scope === "document")
      .flatMap(({ comments }) => comments)
      .sort((one, other) => (one.id < other.id ? -1 : 1));
    return answer<typeof DOCUMENT_COMMENT.SIMPLE_LIST>(c, { comments });
  });

  api.post(route(DOCUMENT_COMMENT.CREATE_SIMPLE, "id"), async (c) => {
    const { parent_id, ...request } = await readBody(c, requests.simple);
    const { place, commenter } = admit(c);
    // Always about the whole document, so that the comment turns up in the simple list. Without a
    // parent_id it begins a thread of its own.
    const about: About = { scope: "document", anchor: {}, selected_text: "" };
    const comment = say(place, commenter, { ...commentOf(request), parentId: parent_id, about });
    return answer<typeof DOCUMENT_COMMENT.CREATE_SIMPLE>(c, { comment });
  });

  api.delete(route(DOCUMENT_COMMENT.DELETE_SIMPLE, "id", "comment"), (c) => {
    remove(c, pathId(c, "comment"));
    return answer<typeof DOCUMENT_COMMENT.DELETE_SIMPLE>(c);
  });

  // Every route passes through here first. An unknown document ends in NOT_FOUND. An archived or
  // trashed one is still admitted but marked closed, which leaves it to the comment store to
  // refuse what may not happen there.
  function admit(c: Context): { place: CommentPlace; commenter: Commenter } {
    const who = backend.sessions.actor(c.req);
    const document = findDocument(db, pathId(c, "id"));
    if (!document) throw failure("NOT_FOUND");
    const { id, organization_id } = document;
    const role = requireOn(backend, who.userId, placeOf(document));
    return {
      place: { organization_id, type: "kivdoc", id, part: "" },
      commenter: { who, role, isClosed: resources.stateOf("kivdoc", id) !== "active" },
    };
  }

  function say(place: CommentPlace, commenter: Commenter, comment: NewComment): CommentRecord {
    // Bodies arrive trimmed, so one of blanks only counts as empty and needs at least one file
    // beside it.
    if (!comment.body && !comment.files?.length) throw failure("VALIDATION_ERROR");
    // Comment, calls and event hang together: if calling people fails, the comment is not kept
    // either.
    const id = db.transaction(() => {
      const added = addComment(backend, place, commenter, comment);
      callPeople(place, commenter, { id: added.id, body: comment.body }, added.mentioned);
      tell(place, { comment_id: added.id, action: "created" });
      return added.id;
    });
    // Reads the comment back for its author in the form that other readers get.
    return readComment(backend, place, commenter, id);
  }

  function callPeople(
    place: CommentPlace,
    { who }: Commenter,
    comment: { id: string; body: string },
    people: readonly string[],
  ) {
    // Taken fresh from the resource desk, because a notice needs more about the document than its
    // place holds.
    const facts = resources.facts("kivdoc", place.id)!;
    tellMentioned(backend, facts, { ...comment, by: who.userId }, people);
  }

  // Shared by both delete routes. The event is sent only if deleteComment did not throw.
  function remove(c: Context, id: string) {
    const { place, commenter } = admit(c);
    deleteComment(backend, place, commenter, id);
    tell(place, { comment_id: id, action: "deleted" });
  }

  // Picks one thread out of all of the document's. It must exist, so this is called only after a
  // write to it has succeeded.
  const threadOf = (place: CommentPlace, reader: Commenter, id: string) =>
    toThread(readThreads(backend, place, reader).find((thread) => thread.id === id)!);

  function tell({ id, organization_id }: CommentPlace, payload: DocumentCommentPayload) {
    // Waits for the commit, so whoever reads the comments on hearing of the change finds it
    // stored, and a change that was rolled back is not announced.
    db.afterCommit(() =>
      events.publish({
        type: DOCUMENT_EVENT.COMMENT,
        payload,
        audience: { topic: documentTopic(id) },
        organizationId: organization_id,
      }),
    );
  }
}

/**
 * Translates the field names of a request into those of the comment store. A null request id is
 * treated like a missing one.
 */
const commentOf = (request: z.infer<typeof message>): NewComment => ({
  body: request.body,
  files: request.attachment_ids,
  mentions: request.mention_user_ids,
  clientRequestId: request.client_request_id ?? undefined,
});

/**
 * The store keeps this as text and does not look inside; what goes in as About comes out as About.
 */
const aboutOf = ({ about }: CommentThread) => JSON.parse(about) as About;

/**
 * The anchor status follows from the scope alone: "document" gives "none", while "text_range" and
 * "block" give "attached".
 */
function toThread(thread: CommentThread): CommentThreadRecord {
  const { scope, anchor, selected_text } = aboutOf(thread);
  return {
    id: thread.id,
    document_id: thread.place_id,
    scope,
    status: thread.status,
    anchor,
    anchor_status: scope === "document" ? "none" : "attached",
    selected_text,
    created_by_user_id: thread.created_by,
    resolved_by_user_id: thread.resolved_by,
    resolved_at: thread.resolved_at,
    created_at: thread.created_at,
    updated_at: thread.updated_at,
    messages: thread.comments.map(toMessage),
  };
}

/**
 * The first message shares its id with the thread, which is how it is told from the replies.
 */
const toMessage = (comment: CommentRecord): CommentMessage => ({
  ...comment,
  kind: comment.id === comment.thread_id ? "root" : "reply",
});
