import type { Context } from "hono";
import { z } from "zod";
import {
  AGENT_REPLY_FAILURES,
  AGENT_STEPS,
  type AgentReplyFailure,
  type AgentReplyRecord,
  type AgentReplyUpdate,
  type ConversationEvents,
  IM,
  IM_LIMITS,
  type MessageMentions,
  MESSAGE_TYPE,
  type PersonalIMEvents,
} from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { IM_CHANNEL } from "#protocol/im.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure, failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { createLimiter } from "../core/limiter.ts";
import { watchOwnSleep } from "../core/ownSleep.ts";
import { every, HOUR, isoTime, MINUTE, SECOND } from "../core/time.ts";
import { askDevice } from "../devices/line.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import { orderFor } from "./agentOrders.ts";
import { addMessage, findMessage } from "./messageLog.ts";
import { findConversation } from "./people.ts";
import { type AgentReplyRow, keyOf, type MessageRow, seqOf } from "./schema.ts";
import { requireMayWrite, requireSeat, type Seat } from "./seats.ts";
import { requireReadable } from "./sending.ts";

const MOST_WAITING = 5;
const AN_HOUR = 30;
const BEGINS_WITHIN = MINUTE;
/** Devices tell of each answer every 20 seconds, also while it waits for somebody. */
const SILENT = 90 * SECOND;
/** How often answers are looked at: so long after a start devices listen again, too. */
const LOOK = 15 * SECOND;
/** A whole answer of `IM_LIMITS.content` characters. */
const UPDATE_BYTES = 64 * 1024;

const update = z.object({
  attempt: z.number().int(),
  stage: z.enum(["working", "tool", "responding", "failed"]),
  summary: z.enum(["", ...AGENT_STEPS]),
  stream_seq: z.number().int().min(0),
  content: z.string().max(IM_LIMITS.content),
  status: z.enum(["working", "failed", "succeeded"]),
  failure: z.enum(AGENT_REPLY_FAILURES).optional(),
  suggests_task: z.boolean().optional(),
});

/** What a device tells of an answer. */
export const readAgentReply = (c: Context) => readBody(c, update, UPDATE_BYTES);

/** How far an answer is: passing, and told anew by its device. */
interface Progress extends Pick<AgentReplyUpdate, "stage" | "summary" | "stream_seq" | "content"> {
  heardAt: number;
}

/**
 * Agents answer in groups where somebody calls them. Each works on the device of whoever brought it, which judges by
 * itself what it may do for others; here stands who has asked for what, and how far the answer is.
 */
export function createAgentReplies(backend: Backend) {
  const { api, db, events, sessions, now } = backend;
  const progress = new Map<string, Progress>();
  const limiter = createLimiter(AN_HOUR, HOUR, now);
  const attention = watchOwnSleep(now);
  const endLooking = every(LOOK, look);
  serve();

  return {
    /** Asks the agents that a person's message mentions, in its transaction: whatever agents say calls nobody. */
    ask({ conversation, userId }: Seat, message: MessageRow) {
      const { mentioned_agent_ids: agents = [] } = JSON.parse(message.metadata) as MessageMentions;
      for (const agentId of agents) {
        const { waiting } = db.get<{ waiting: number }>`SELECT count(*) AS waiting FROM im_agent_replies
          WHERE no = ${conversation.no} AND agent_id = ${agentId} AND status = 'queued'`!;
        const time = isoTime(now());
        const reply = db.get<AgentReplyRow>`INSERT INTO im_agent_replies (ref, no, agent_id, owner_id, asker_id,
            source_seq, attempt, status, created_at)
          SELECT ${newId(now())}, no, member_id, brought_by, ${userId}, ${seqOf(message.key)}, 1, 'queued', ${time}
          FROM conversation_members WHERE no = ${conversation.no} AND member_id = ${agentId} AND is_agent = 1
          RETURNING *`;
        if (!reply) continue;
        const refused = !mayAsk(userId) ? "too_often" : waiting >= MOST_WAITING ? "busy" : undefined;
        if (refused) end(reply, { failure: refused });
        else begin(reply);
      }
    },

    /**
     * Somebody has left, or was put out: agents that have gone with them stop at once. So does one whose question was
     * recalled.
     */
    look,
    close() {
      endLooking();
      attention.end();
    },
  };

  function serve() {
    api.get(route(IM.AGENT_REPLIES, "id"), (c) => {
      const { conversation } = requireSeat(backend, sessions.signedIn(c.req).userId, pathId(c, "id"));
      const replies = db.all<AgentReplyRow>`SELECT * FROM im_agent_replies
        WHERE no = ${conversation.no} AND status <> 'failed' ORDER BY created_at, ref`;
      return answer<typeof IM.AGENT_REPLIES>(c, { replies: replies.map(recordOf) });
    });

    api.post(route(IM.RETRY_AGENT_REPLY, "id", "ref"), (c) => {
      const seat = requireSeat(backend, sessions.signedIn(c.req).userId, pathId(c, "id"));
      requireMayWrite(backend, seat);
      const reply = find(seat.conversation.id, pathId(c, "ref"));
      const failed = reply && db.get<MessageRow>`SELECT * FROM im_messages WHERE ref = ${reply.ref}`;
      if (!failed || failed.recalled_at) throw failure("NOT_FOUND");
      requireReadable(backend, seat, seqOf(failed.key));
      // pressed in two windows
      if (reply.status !== "failed") return answer<typeof IM.RETRY_AGENT_REPLY>(c, recordOf(reply));
      limiter.take(seat.userId);
      const next = db.transaction(() => {
        // it still works for whoever wrote the words, and not for whoever presses
        const again =
          db.get<AgentReplyRow>`UPDATE im_agent_replies SET attempt = attempt + 1, status = 'queued',
          created_at = ${isoTime(now())} WHERE ref = ${reply.ref} RETURNING *`!;
        begin(again);
        return again;
      });
      return answer<typeof IM.RETRY_AGENT_REPLY>(c, recordOf(next));
    });

    api.put(route(IM.AGENT_REPLY, "id", "ref"), async (c) => {
      const { userId } = sessions.signedIn(c.req);
      if (!sessions.isHostItself(c.req)) throw failure("PERMISSION_DENIED");
      const given = await readAgentReply(c);
      const reply = find(pathId(c, "id"), pathId(c, "ref"));
      const isCurrent = reply?.status === "working" && reply.attempt === given.attempt;
      // the device ends what nobody waits for any more
      if (!isCurrent || reply.owner_id !== userId) throw failure("NOT_FOUND");
      if (!isThere(reply)) {
        giveUp(reply, "unavailable");
        throw failure("NOT_FOUND");
      }
      if (given.status === "working") follow(reply, given);
      else end(reply, given);
      return answer<typeof IM.AGENT_REPLY>(c);
    });
  }

  function find(conversationId: string, ref: string) {
    return db.get<AgentReplyRow>`SELECT im_agent_replies.* FROM im_agent_replies JOIN conversations USING (no)
      WHERE ref = ${ref} AND id = ${conversationId}`;
  }

  /** Whether the agent is still in its group: its owner may have left, or taken it away. */
  function isThere({ no, agent_id, owner_id }: AgentReplyRow): boolean {
    return (
      db.get`SELECT 1 FROM conversation_members JOIN conversations USING (no)
        WHERE no = ${no} AND member_id = ${agent_id} AND brought_by = ${owner_id}
          AND conversations.organization_id IS NOT NULL` !== undefined
    );
  }

  function mayAsk(userId: string): boolean {
    try {
      limiter.take(userId);
      return true;
    } catch {
      return false;
    }
  }

  function begin(reply: AgentReplyRow) {
    db.afterCommit(() => {
      tell(reply);
      sendNext(reply);
    });
  }

  /** An agent answers one after another in each group. */
  function sendNext({ no, agent_id }: Pick<AgentReplyRow, "no" | "agent_id">) {
    const [first] = db.all<AgentReplyRow>`SELECT * FROM im_agent_replies
      WHERE no = ${no} AND agent_id = ${agent_id} AND status <> 'failed'
      ORDER BY status = 'working' DESC, created_at, ref LIMIT 1`;
    if (first?.status === "queued") void send(first);
  }

  async function send(reply: AgentReplyRow) {
    const order = isThere(reply) ? orderFor(backend, reply) : undefined;
    if (!order) return end(reply, { failure: "unavailable" });
    if (!order.deviceId) return end(reply, { failure: "device_offline" });
    db.run`UPDATE im_agent_replies SET status = 'working', session_id = ${order.input.session_id}
      WHERE ref = ${reply.ref}`;
    progress.set(reply.ref, { stage: "working", summary: "", stream_seq: 0, content: "", heardAt: now() });
    tell({ ...reply, status: "working" });
    const place = { userId: reply.owner_id, deviceId: order.deviceId };
    try {
      await askDevice(backend, place, "agent.reply", order.input, { within: BEGINS_WITHIN });
    } catch (error) {
      if (!(error instanceof ApiFailure)) console.error("[backend] an agent could not be asked:", error);
      const isAway =
        error instanceof ApiFailure && (error.code === "DEVICE_OFFLINE" || error.code === "TASK_TIMEOUT");
      giveUp(reply, isAway ? "device_offline" : "failed");
    }
  }

  function follow(reply: AgentReplyRow, { stage, summary, stream_seq, content }: AgentReplyUpdate) {
    const before = progress.get(reply.ref);
    // a second copy of an older one
    if (before && stream_seq < before.stream_seq) return;
    progress.set(reply.ref, { stage, summary, stream_seq, content, heardAt: now() });
    if (before?.stream_seq !== stream_seq) tell(reply);
    const isWaiting = summary === "waits_for_owner";
    if (isWaiting === (before?.summary === "waits_for_owner")) return;
    if (isWaiting) tellOwner(reply);
    else withdraw(backend, reply.owner_id, noticeOf(reply));
  }

  /** Gives an agent's answer up, though its device may still be at work. */
  function giveUp(reply: AgentReplyRow, why: AgentReplyFailure) {
    const { ref, owner_id: userId, session_id } = reply;
    end(reply, { content: progress.get(ref)?.content ?? "", failure: why });
    // its workspace may have gone on to another one meanwhile
    const place = db.get<{ deviceId: string | null }>`
      SELECT coalesce(run_device_id, device_id) AS deviceId FROM chat_sessions
      JOIN workspaces ON workspaces.id = workspace_id WHERE chat_sessions.id = ${session_id}`;
    if (!place?.deviceId) return;
    const device = { userId, deviceId: place.deviceId };
    // one that is away learns it with the next piece of its answer
    askDevice(backend, device, "agent.reply.stop", { message_ref: ref }, { within: MINUTE }).catch(() => {});
  }

  /**
   * Well or badly: it becomes a message with the next number. That of a later attempt takes the place of the one before,
   * at the end, where people look for it.
   */
  function end(
    { ref, attempt }: AgentReplyRow,
    {
      content = "",
      failure: why,
      suggests_task: suggestsTask = false,
    }: Partial<Pick<AgentReplyUpdate, "content" | "failure" | "suggests_task">>,
  ) {
    db.transaction(() => {
      const reply = db.get<AgentReplyRow>`UPDATE im_agent_replies SET status = 'failed'
        WHERE ref = ${ref} AND attempt = ${attempt} AND status <> 'failed' RETURNING *`;
      if (!reply) return;
      const { no, agent_id: agentId, source_seq: source } = reply;
      const { name } = agentOf(agentId);
      const question = findMessage(db, no, source);
      const reason = why ?? (content.trim() ? undefined : "failed");
      const earlier = takeOutEarlier(reply);
      const row = addMessage(backend, no, {
        ref,
        sender: { id: agentId, type: "agent", name },
        type: MESSAGE_TYPE.TEXT,
        content: content.trim(),
        replyTo: question ? source : null,
        metadata: {
          kind: "agent_final",
          agent_attempt: attempt,
          source_message_id: source,
          ...(question && { source_message_ref: question.ref }),
          ...(reply.session_id && { agent_session_ref: reply.session_id }),
          ...(reason && {
            ai_error: true,
            agent_failure: reason,
            agent_can_retry: reason !== "unavailable" && !question?.recalled_at,
          }),
        },
      });
      if (earlier) bringAlong(no, earlier, row);
      if (!reason) db.run`DELETE FROM im_agent_replies WHERE ref = ${ref}`;
      withdraw(backend, reply.owner_id, noticeOf(reply));
      // its own conversation says what helps
      if (reason === "model") tellOwner(reply, modelNoticeOf(reply));
      else if (!reason) withdraw(backend, reply.owner_id, modelNoticeOf(reply));
      if (suggestsTask && question && !question.recalled_at) suggestTask(reply, name);
      db.afterCommit(() => {
        progress.delete(ref);
        sendNext(reply);
      });
    });
  }

  function suggestTask({ no, source_seq: message_id, asker_id: userId }: AgentReplyRow, agent_name: string) {
    const type: keyof PersonalIMEvents = "im.ai.suggest_task";
    const conversation_id = findConversation(db, no)!.id;
    const payload = { agent_name, conversation_id, message_id };
    db.afterCommit(() => events.publish({ type, payload, audience: { userId } }));
  }

  function takeOutEarlier({ ref, no }: AgentReplyRow): MessageRow | undefined {
    const earlier = db.get<MessageRow>`DELETE FROM im_messages WHERE ref = ${ref} RETURNING *`;
    if (!earlier) return undefined;
    db.run`INSERT INTO im_changes (key) VALUES (${earlier.key})`;
    if (earlier.root !== null)
      db.run`UPDATE im_messages SET replies = replies - 1
        WHERE key = ${keyOf(no, earlier.root)}`;
    return earlier;
  }

  /** Brings to a new attempt what people have answered to the earlier one, and thought of it. */
  function bringAlong(no: number, earlier: MessageRow, { key }: MessageRow) {
    const [from, to] = [seqOf(earlier.key), seqOf(key)];
    db.run`UPDATE im_reactions SET key = ${key} WHERE key = ${earlier.key}`;
    db.run`UPDATE im_messages SET reply_to = ${to} WHERE key > ${earlier.key} AND key < ${keyOf(no + 1, 0)}
      AND reply_to = ${from}`;
  }

  /**
   * Looks for answers to give up: those of which a device has said nothing for so long. What still waits after a
   * restart goes on.
   */
  function look() {
    const standing = db.all<AgentReplyRow>`SELECT * FROM im_agent_replies WHERE status <> 'failed'`;
    for (const reply of standing) {
      const heardAt = Math.max(progress.get(reply.ref)?.heardAt ?? 0, attention.since());
      if (!isThere(reply)) giveUp(reply, "unavailable");
      else if (findMessage(db, reply.no, reply.source_seq)?.recalled_at) giveUp(reply, "stopped");
      else if (reply.status === "queued") sendNext(reply);
      else if (heardAt < now() - SILENT) giveUp(reply, "device_offline");
    }
  }

  function agentOf(agentId: string) {
    return (
      db.get<{ name: string; avatar: string }>`SELECT name, avatar FROM agents WHERE id = ${agentId}` ?? {
        name: "",
        avatar: "",
      }
    );
  }

  function recordOf(reply: AgentReplyRow): AgentReplyRecord {
    const { no, ref, agent_id, source_seq, attempt, status, session_id, created_at } = reply;
    const { name, avatar } = agentOf(agent_id);
    const { stage, summary, stream_seq, content } = progress.get(ref) ?? {
      stage: status === "queued" ? ("queued" as const) : ("working" as const),
      summary: "" as const,
      stream_seq: 0,
      content: "",
    };
    return {
      conversation_id: findConversation(db, no)!.id,
      message_ref: ref,
      sender_id: agent_id,
      sender_name: name,
      sender_avatar: avatar,
      attempt,
      stream_seq,
      content,
      status,
      agent_progress: { stage, index: stream_seq, summary },
      can_retry: false,
      message_id: null,
      seq: null,
      source_message_id: source_seq,
      source_message_ref: findMessage(db, no, source_seq)?.ref ?? "",
      agent_session_ref: session_id,
      created_at,
    };
  }

  function tell(reply: AgentReplyRow) {
    const payload = recordOf(reply);
    const type: keyof ConversationEvents =
      payload.agent_progress.stage === "responding" ? "im.agent.message.stream" : "im.agent.message.progress";
    const audience = { topic: IM_CHANNEL.chat(payload.conversation_id) };
    events.publish({ type, payload: { ...payload }, audience });
  }

  function tellOwner(reply: AgentReplyRow, key = noticeOf(reply)) {
    const { name } = agentOf(reply.agent_id);
    const conversation = findConversation(db, reply.no)!;
    notify(backend, reply.owner_id, {
      type: "im_agent_waiting",
      title: { zh: `「${name}」在等你处理`, en: `“${name}” is waiting for you` },
      body: conversation.name,
      metadata: { session_id: reply.session_id, agent_name: name },
      organizationId: conversation.organization_id!,
      key,
    });
  }
}

const noticeOf = ({ ref }: AgentReplyRow) => `agent-reply/${ref}`;

/** The key of the notice that an agent's model can't answer: one notice, however many ask the agent. */
export const modelNoticeOf = ({ agent_id }: { agent_id: string }) => `agent-model/${agent_id}`;
