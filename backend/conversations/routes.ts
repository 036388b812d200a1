import type { Context } from "hono";
import { z } from "zod";
import { IM, IM_LIMITS, MESSAGE_TYPE } from "#protocol/api/im.ts";
import { IM_CHANNEL } from "#protocol/im.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { DAY, isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { requireProject } from "../projects/rights.ts";
import { conversationRecords, memberRecords, PICTURE_CONTEXT, seenBy } from "./conversationRecords.ts";
import { createAgentReplies } from "./agentReplies.ts";
import { serveAgentTasks, tellOfTasks } from "./agentTasks.ts";
import { serveCardAccess } from "./cardAccess.ts";
import { offerConversations } from "./desk.ts";
import { serveLabels, setLabels } from "./labels.ts";
import { messageRecords } from "./messageRecords.ts";
import { addNote } from "./messageLog.ts";
import { peopleOfContacts, personOfContact } from "./external/contacts.ts";
import { serveExternalContacts } from "./external/routes.ts";
import {
  addMembers,
  createGroup,
  endOrganization,
  handOver,
  leaveOrganization,
  openDirect,
  removeFromGroup,
  rename,
} from "./groups.ts";
import { noteOf } from "./notes.ts";
import { type Person, requireOwnWorkspace } from "./people.ts";
import { keepWithProject, openForProject } from "./projects.ts";
import { tellUpdate } from "./changes.ts";
import { listConversations, markRead, readMessages, readPins, readReceipts, readThread } from "./reading.ts";
import { removeRemains } from "./remains.ts";
import { CONVERSATION_MIGRATIONS, type MessageRow, seqOf, SPAN } from "./schema.ts";
import { createMessageSearch } from "./search.ts";
import { requireManager, requireMayWrite, requireSeat, type Seat, seatOf } from "./seats.ts";
import { editMessage, FILE_CONTEXT, pinMessage, react, recallMessage, sendMessage } from "./sending.ts";
import { forgetUnread, settleMention } from "./unread.ts";

const UNSENT_LIFE = 7 * DAY;
const MOST_TYPING = 20;
/** A message has 10,000 characters, and a card at most as many bytes again. */
const MESSAGE_BYTES = 128 * 1024;

const id = z.string().min(1).max(100);
const seq = z.coerce
  .number()
  .int()
  .min(0)
  .max(SPAN - 1);
const people = z.array(id).max(IM_LIMITS.people).default([]);
const agents = z
  .array(z.object({ agent_id: id, workspace_id: id }))
  .max(IM_LIMITS.agents)
  .default([]);
const name = z.string().trim().max(IM_LIMITS.name);

const mentions = {
  mentioned_user_ids: z.array(id).max(IM_LIMITS.people).optional(),
  mentioned_agent_ids: z.array(id).max(IM_LIMITS.agents).optional(),
  mention_all: z.boolean().optional(),
};

const requests = {
  list: z.object({
    organization_id: id,
    before: z.string().max(40).optional(),
    limit: z.coerce.number().int().min(0).max(200).default(200),
  }),
  create: z.object({
    organization_id: id,
    name: name.default(""),
    member_ids: people,
    external_contact_ids: people,
    agents,
    client_request_id: id,
  }),
  direct: z.object({ organization_id: id, user_id: id.optional(), external_contact_id: id.optional() }),
  update: z.object({ name: name.min(1), avatar_file_id: id.nullable() }).partial(),
  mine: z
    .object({
      is_muted: z.boolean(),
      pinned: z.boolean(),
      label_ids: z.array(id).max(IM_LIMITS.labels),
      clear_history: z.literal(true),
    })
    .partial(),
  members: z.object({ user_ids: people, external_contact_ids: people, agents }),
  member: z.object({ workspace_id: id }),
  handOver: z.object({ user_id: id }),
  page: z
    .object({
      before: seq,
      around: seq,
      since: z.coerce.number().int().min(0),
      filter: z.enum(["files", "documents"]),
    })
    .partial(),
  send: z.object({
    client_request_id: z.uuid(),
    content: z.string().default(""),
    message_type: z.number().int().min(MESSAGE_TYPE.TEXT).max(MESSAGE_TYPE.CARD).default(MESSAGE_TYPE.TEXT),
    reply_to_id: seq.nullable().default(null),
    metadata: z
      .object({
        ...mentions,
        file_id: id.optional(),
        card: z.looseObject({ type: z.string() }).optional(),
        forwarded_from: z.object({ original_conversation_id: id, original_message_id: seq }).optional(),
        image_width: z.number().int().min(1).max(100_000).optional(),
        image_height: z.number().int().min(1).max(100_000).optional(),
      })
      .default({}),
  }),
  edit: z.object({ content: z.string(), ...mentions }),
  read: z.object({ seq }),
  search: z.object({
    organization_id: id,
    q: z.string().max(1_000),
    conversation_id: id.optional(),
    cursor: z.string().max(40).optional(),
  }),
};

const asFlag = (value: boolean | null) => (value === null ? null : Number(value));

/** What people write to each other, and who reads it. */
export const conversations: BackendPart = (backend) => {
  const { api, db, events, hooks, messaging, storage, sessions, now } = backend;
  db.migrate("conversations", CONVERSATION_MIGRATIONS);
  const search = createMessageSearch(backend);
  const endRemoving = removeRemains(backend);
  const replies = createAgentReplies(backend);
  offerConversations(backend);
  serveAgentTasks(backend);
  serveCardAccess(backend);
  tellOfTasks(backend);
  serveLabels(backend);
  serveExternalContacts(backend);
  guard();
  hooks.on("memberGone", (gone) => leaveOrganization(backend, gone));
  hooks.on("organizationEnds", ({ organizationId }) => endOrganization(backend, organizationId));
  hooks.on("projectRoleChanged", ({ projectId, userId }) => keepWithProject(backend, projectId, [userId]));
  hooks.on("projectRenamed", ({ projectId }) => keepWithProject(backend, projectId));
  hooks.on("projectMoved", ({ projectId }) => keepWithProject(backend, projectId));
  hooks.on("spaceGone", ({ spaceId }) => void db.run`DELETE FROM conversations WHERE space_id = ${spaceId}`);
  backend.search.add("im", { type: "im", find: search.find });

  api.get(IM.CONVERSATIONS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = readQuery(c, requests.list);
    requireRole(backend, request.organization_id, userId);
    return answer<typeof IM.CONVERSATIONS>(c, listConversations(backend, userId, request));
  });

  api.post(IM.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    const maker = { userId, organizationId: request.organization_id };
    requireRole(backend, maker.organizationId, userId);
    const conversation_id = createGroup(backend, {
      maker,
      name: request.name,
      people: [
        ...peopleOf(maker.organizationId, request.member_ids),
        ...peopleOfContacts(db, maker, request.external_contact_ids),
      ],
      agents: request.agents,
      requestId: request.client_request_id,
    });
    return answer<typeof IM.CREATE>(c, { conversation_id });
  });

  api.post(IM.DIRECT, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.direct);
    const { organization_id: organizationId, user_id: otherId, external_contact_id: contactId } = request;
    requireRole(backend, organizationId, userId);
    const me = { userId, organizationId };
    if (!contactId && (!otherId || otherId === userId)) throw failure("VALIDATION_ERROR");
    const other = contactId ? personOfContact(db, me, contactId) : peopleOf(organizationId, [otherId!])[0]!;
    const conversation_id = openDirect(backend, me, other);
    return answer<typeof IM.DIRECT>(c, { conversation_id });
  });

  api.post(route(IM.OF_PROJECT, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { project } = requireProject(backend, userId, pathId(c, "id"));
    return answer<typeof IM.OF_PROJECT>(c, { conversation_id: openForProject(backend, project) });
  });

  api.get(route(IM.CONVERSATION, "id"), (c) => answer<typeof IM.CONVERSATION>(c, withMembers(seatIn(c))));

  api.patch(route(IM.UPDATE, "id"), async (c) => {
    const seat = seatIn(c);
    requireManager(seat);
    const { conversation, userId, member } = seat;
    const { name: newName, avatar_file_id: fileId } = await readBody(c, requests.update);
    // a project's conversation is called as the project
    if (conversation.type !== 2 || conversation.space_id) throw failure("PERMISSION_DENIED");
    const me = { userId, organizationId: member.organization_id };
    db.transaction(() => {
      if (newName !== undefined && newName !== conversation.name) rename(backend, conversation, newName, me);
      if (fileId !== undefined) setPicture(seat, me, fileId);
    });
    return answer<typeof IM.UPDATE>(c, withMembers(seatIn(c)));
  });

  api.patch(route(IM.MINE, "id"), async (c) => {
    const seat = seatIn(c);
    const { is_muted = null, pinned = null, label_ids, clear_history } = await readBody(c, requests.mine);
    const { conversation, userId, member } = seat;
    db.transaction(() => {
      db.run`UPDATE conversation_members SET is_muted = coalesce(${asFlag(is_muted)}, is_muted),
          is_pinned = coalesce(${asFlag(pinned)}, is_pinned)
        WHERE no = ${conversation.no} AND member_id = ${userId}`;
      if (label_ids) setLabels(backend, seat, label_ids);
      if (clear_history) {
        db.run`UPDATE conversation_members SET cleared_seq = ${conversation.last_seq},
            read_seq = ${conversation.last_seq}, read_counted = ${conversation.counted}
          WHERE no = ${conversation.no} AND member_id = ${userId}`;
        settleMention(backend, conversation, member, conversation.last_seq);
      }
    });
    const { id: conversation_id, ...record } = recordOf(requireSeat(backend, userId, conversation.id));
    const payload = { ...record, conversation_id, organization_id: member.organization_id };
    events.publish({ type: "im.conversation.updated", payload, audience: { userId } });
    return answer<typeof IM.MINE>(c, { id: conversation_id, ...record });
  });

  api.post(route(IM.ADD_MEMBERS, "id"), async (c) => {
    const seat = seatIn(c);
    const {
      user_ids: userIds,
      external_contact_ids,
      agents: newAgents,
    } = await readBody(c, requests.members);
    const { organization_id: organizationId } = seat.member;
    const newcomers = [
      ...peopleOf(organizationId, userIds),
      ...peopleOfContacts(db, { userId: seat.userId, organizationId }, external_contact_ids),
    ];
    const { added, skipped } = addMembers(backend, seat, newcomers, newAgents);
    return answer<typeof IM.ADD_MEMBERS>(c, { members: memberRecords(backend, seat, added), skipped });
  });

  api.patch(route(IM.UPDATE_MEMBER, "id", "memberId"), async (c) => {
    const seat = seatIn(c);
    const { userId, conversation, member } = seat;
    const { workspace_id: workspaceId } = await readBody(c, requests.member);
    requireOwnWorkspace(backend, { userId, organizationId: member.organization_id }, workspaceId);
    const agentId = pathId(c, "memberId");
    const isTheirs = db.run`UPDATE conversation_members SET workspace_id = ${workspaceId}
      WHERE no = ${conversation.no} AND member_id = ${agentId} AND brought_by = ${userId}`;
    if (!isTheirs) throw failure("NOT_FOUND");
    return answer<typeof IM.UPDATE_MEMBER>(c, memberRecords(backend, seat, [agentId])[0]!);
  });

  api.delete(route(IM.REMOVE_MEMBER, "id", "memberId"), (c) => {
    removeFromGroup(backend, seatIn(c), pathId(c, "memberId"));
    replies.look();
    return answer<typeof IM.REMOVE_MEMBER>(c);
  });

  api.put(route(IM.HAND_OVER, "id"), async (c) => {
    const seat = seatIn(c);
    handOver(backend, seat, (await readBody(c, requests.handOver)).user_id);
    return answer<typeof IM.HAND_OVER>(c);
  });

  api.get(route(IM.MESSAGES, "id"), (c) =>
    answer<typeof IM.MESSAGES>(c, readMessages(backend, seatIn(c), readQuery(c, requests.page))),
  );

  api.post(route(IM.SEND, "id"), async (c) => {
    const seat = seatIn(c);
    const request = await readBody(c, requests.send, MESSAGE_BYTES);
    const message = await sendMessage(backend, seat, request, (sent) => replies.ask(seat, sent));
    return answer<typeof IM.SEND>(c, changed(seat, message));
  });

  api.patch(route(IM.EDIT, "id", "seq"), async (c) => {
    const seat = seatIn(c);
    const request = await readBody(c, requests.edit, MESSAGE_BYTES);
    return answer<typeof IM.EDIT>(c, changed(seat, editMessage(backend, seat, seqIn(c), request)));
  });

  api.delete(route(IM.RECALL, "id", "seq"), (c) => {
    const seat = seatIn(c);
    const { row, recalled } = recallMessage(backend, seat, seqIn(c));
    replies.look();
    return answer<typeof IM.RECALL>(c, { ...changed(seat, row), recalled_content: recalled });
  });

  api.put(route(IM.PIN, "id", "seq"), (c) => {
    const seat = seatIn(c);
    return answer<typeof IM.PIN>(c, changed(seat, pinMessage(backend, seat, seqIn(c), true)));
  });
  api.delete(route(IM.UNPIN, "id", "seq"), (c) => {
    const seat = seatIn(c);
    return answer<typeof IM.UNPIN>(c, changed(seat, pinMessage(backend, seat, seqIn(c), false)));
  });

  api.put(route(IM.REACT, "id", "seq", "emoji"), (c) => {
    const seat = seatIn(c);
    return answer<typeof IM.REACT>(
      c,
      changed(seat, react(backend, seat, seqIn(c), pathId(c, "emoji"), true)),
    );
  });
  api.delete(route(IM.UNREACT, "id", "seq", "emoji"), (c) => {
    const seat = seatIn(c);
    return answer<typeof IM.UNREACT>(
      c,
      changed(seat, react(backend, seat, seqIn(c), pathId(c, "emoji"), false)),
    );
  });

  api.get(route(IM.RECEIPTS, "id", "seq"), (c) =>
    answer<typeof IM.RECEIPTS>(c, readReceipts(backend, seatIn(c), seqIn(c))),
  );
  api.get(route(IM.THREAD, "id", "seq"), (c) =>
    answer<typeof IM.THREAD>(c, readThread(backend, seatIn(c), seqIn(c))),
  );
  api.get(route(IM.PINS, "id"), (c) => answer<typeof IM.PINS>(c, { messages: readPins(backend, seatIn(c)) }));

  api.get(route(IM.FILE, "id", "fileId"), (c) => {
    const { userId, conversation } = seatIn(c);
    const fileId = pathId(c, "fileId");
    const owner = storage.ownerOf(fileId);
    const place = owner?.context === FILE_CONTEXT ? placeOf(owner.contextId) : undefined;
    const isHere = place?.conversationId === conversation.id && mayReadFile(userId, owner!.contextId);
    const file = isHere ? storage.find(fileId, userId, FILE_CONTEXT, owner!.contextId) : null;
    if (!file) throw failure("NOT_FOUND");
    return answer<typeof IM.FILE>(c, { download_url: file.access_url });
  });

  api.post(route(IM.READ, "id"), async (c) => {
    const seat = seatIn(c);
    const { seq: upTo } = await readBody(c, requests.read);
    return answer<typeof IM.READ>(c, markRead(backend, seat, upTo));
  });

  api.post(route(IM.TYPING, "id"), (c) => {
    const seat = seatIn(c);
    const { id: conversationId, people: count } = seat.conversation;
    requireMayWrite(backend, seat);
    const payload = { conversation_id: conversationId, user_id: seat.userId };
    if (count <= MOST_TYPING)
      events.publish({ type: "im.typing", payload, audience: { topic: IM_CHANNEL.chat(conversationId) } });
    return answer<typeof IM.TYPING>(c);
  });

  api.get(IM.SEARCH, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId, q, ...rest } = readQuery(c, requests.search);
    requireRole(backend, organizationId, userId);
    const { conversation_id: conversationId, cursor } = rest;
    const within = conversationId ? requireSeat(backend, userId, conversationId) : undefined;
    const found = await search.search({ userId, organizationId }, q, { cursor, within });
    return answer<typeof IM.SEARCH>(c, found);
  });

  // with messages that were never sent
  storage.discardUnclaimed(FILE_CONTEXT, isoTime(now() - UNSENT_LIFE));

  return () => {
    endRemoving();
    replies.close();
    search.close();
    forgetUnread(backend);
  };

  function seatIn(c: Context): Seat {
    return requireSeat(backend, sessions.signedIn(c.req).userId, pathId(c, "id"));
  }

  function seqIn(c: Context): number {
    const found = seq.safeParse(pathId(c, "seq"));
    if (!found.success) throw failure("NOT_FOUND");
    return found.data;
  }

  /** Those of these people who belong to the organisation. */
  function peopleOf(organizationId: string, userIds: readonly string[]): Person[] {
    if (userIds.some((userId) => !sessions.roleIn(organizationId, userId))) throw failure("NOT_FOUND");
    return userIds.map((userId) => ({ userId, organizationId }));
  }

  function recordOf(seat: Seat) {
    return conversationRecords(backend, seat.userId, seenBy(db, seat.userId, [seat.conversation.no]))[0]!;
  }

  function withMembers(seat: Seat) {
    return { ...recordOf(seat), members: memberRecords(backend, seat) };
  }

  function changed(seat: Seat, row: MessageRow) {
    const [message] = messageRecords(backend, seat.conversation, [row], seat);
    return { message: message!, revision: row.revision };
  }

  function setPicture({ conversation, userId }: Seat, me: Person, fileId: string | null) {
    const { no, id: conversationId } = conversation;
    storage.drop(PICTURE_CONTEXT, conversationId);
    const file = fileId ? storage.claim(fileId, userId, PICTURE_CONTEXT, conversationId) : undefined;
    if (file && !file.content_type.startsWith("image/")) throw failure("VALIDATION_ERROR");
    db.run`UPDATE conversations SET has_picture = ${Number(Boolean(file))} WHERE no = ${no}`;
    addNote(backend, no, noteOf(backend, "picture", me));
    tellUpdate(backend, no, { conversation_id: conversationId, avatar_url: file?.access_url ?? "" });
  }

  function guard() {
    messaging.judgeChannels("chat", ({ userId }, conversationId) =>
      Boolean(seatOf(backend, userId, conversationId)),
    );
    storage.judge(FILE_CONTEXT, mayReadFile, { isConfidential: true });
    storage.judge(PICTURE_CONTEXT, (userId, conversationId) =>
      Boolean(seatOf(backend, userId, conversationId)),
    );
  }

  /** A file belongs to one message. */
  function placeOf(ref: string) {
    return db.get<{ conversationId: string; key: number }>`SELECT id AS conversationId, key
      FROM im_messages JOIN conversations ON no = key / 16777216 WHERE ref = ${ref}`;
  }

  function mayReadFile(userId: string, ref: string): boolean {
    const place = placeOf(ref);
    const seat = place && seatOf(backend, userId, place.conversationId);
    return seat !== undefined && seqOf(place!.key) > seat.floor;
  }
};
