import { CHANNEL, type ChannelKind } from "#protocol/api/channel.ts";
import type { AgentReplyFailure, AgentReplyOrder } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { languageFrom } from "#protocol/language.ts";
import { GROUP_SESSION, insertSession } from "../chat/create.ts";
import { modelNoticeOf, readAgentReply } from "../conversations/agentReplies.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure, failure } from "../core/failure.ts";
import { answer, pathId, route } from "../core/http.ts";
import { watchOwnSleep } from "../core/ownSleep.ts";
import { every, MINUTE, SECOND } from "../core/time.ts";
import { askDevice } from "../devices/line.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import type { ChannelMessage } from "./adapter.ts";
import type { AccountRow, ReplyRow } from "./schema.ts";
import { wordsOfFailure } from "./words.ts";

const BEGINS_WITHIN = MINUTE;
/** After how long an answer counts as lost: devices tell of each every 20 seconds. */
const SILENT = 90 * SECOND;
const LOOK = 15 * SECOND;
/** The platform shows for five seconds that somebody writes. */
const SHOWN = 4 * SECOND;

const PLATFORMS: Record<ChannelKind, string> = { telegram: "Telegram" };

interface Surroundings {
  find(accountId: string): AccountRow | undefined;
  say(account: AccountRow, chatId: string, text: string): void;
  showWorking(account: AccountRow, chatId: string): void;
}

/**
 * Has agents answer people on chat platforms, on the device of whoever connected the account. That treats them like
 * newcomers of a group: everything asks its person, reading the folder as well, until they allow it for somebody.
 */
export function createChannelReplies(backend: Backend, { find, say, showWorking }: Surroundings) {
  const { api, db, sessions, now } = backend;
  const heard = new Map<string, { at: number; shownAt: number; isWaiting: boolean }>();
  const attention = watchOwnSleep(now);
  const endLooking = every(LOOK, endSilent);

  api.put(route(CHANNEL.AGENT_REPLY, "ref"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    if (!sessions.isHostItself(c.req)) throw failure("PERMISSION_DENIED");
    const update = await readAgentReply(c);
    const reply = db.get<ReplyRow>`SELECT * FROM channel_replies WHERE ref = ${pathId(c, "ref")}`;
    const account = reply && find(reply.account_id);
    // its device gives it up
    if (!reply || !account?.enabled || account.user_id !== userId) throw failure("NOT_FOUND");
    if (update.status === "working") follow(reply, account, update.summary === "waits_for_owner");
    else end(reply, update.content, update.status === "failed" ? (update.failure ?? "failed") : undefined);
    return answer<typeof CHANNEL.AGENT_REPLY>(c);
  });

  return {
    ask(account: AccountRow, { chatId, person, text }: ChannelMessage) {
      const reply: ReplyRow = {
        ref: newId(now()),
        account_id: account.id,
        person_id: person.id,
        chat_id: chatId,
        language: person.language,
      };
      db.run`INSERT INTO channel_replies (ref, account_id, person_id, chat_id, language)
        VALUES (${reply.ref}, ${reply.account_id}, ${reply.person_id}, ${chatId}, ${reply.language})`;
      db.afterCommit(() => void send(reply, account, { name: person.name, text }));
    },
    /**
     * Drops answers that nobody there, or this person, may have any more. Their devices learn it with the next piece.
     */
    forget({ id, user_id: ownerId }: AccountRow, personId: string | null = null) {
      const gone = db.all<ReplyRow>`DELETE FROM channel_replies
        WHERE account_id = ${id} AND (${personId} IS NULL OR person_id = ${personId}) RETURNING *`;
      for (const reply of gone) {
        heard.delete(reply.ref);
        withdraw(backend, ownerId, noticeOf(reply));
      }
    },
    close() {
      endLooking();
      attention.end();
    },
  };

  async function send(reply: ReplyRow, account: AccountRow, question: { name: string; text: string }) {
    const order = orderFor(reply, account, question);
    if (!order) return end(reply, "", "unavailable");
    if (!order.deviceId) return end(reply, "", "device_offline");
    follow(reply, account, false);
    const place = { userId: account.user_id, deviceId: order.deviceId };
    try {
      await askDevice(backend, place, "agent.reply", order.input, { within: BEGINS_WITHIN });
    } catch (error) {
      const isAway =
        error instanceof ApiFailure && (error.code === "DEVICE_OFFLINE" || error.code === "TASK_TIMEOUT");
      end(reply, "", isAway ? "device_offline" : "failed");
    }
  }

  function orderFor(
    { ref, person_id, chat_id }: ReplyRow,
    account: AccountRow,
    { name, text }: { name: string; text: string },
  ): { deviceId: string | null; input: AgentReplyOrder } | undefined {
    const { organization_id, user_id: userId, agent_id, workspace_id } = account;
    const workspace = db.get<{ name: string; device_id: string | null; working_dir: string | null }>`
      SELECT name, device_id, working_dir FROM workspaces
      WHERE id = ${workspace_id} AND user_id = ${userId} AND is_archived = 0`;
    const isActive = db.get`SELECT 1 FROM agents WHERE id = ${agent_id} AND is_active = 1`;
    if (!workspace || !isActive) return undefined;
    const chat = `${account.channel}/${account.id}/${chat_id}`;
    const group = { id: chat, name: `${PLATFORMS[account.channel]} @${account.handle}` };
    const draft = `${GROUP_SESSION}${chat}:${agent_id}:${workspace_id}`;
    const standing = db.get<{ id: string }>`UPDATE chat_sessions SET status = 'active'
      WHERE user_id = ${userId} AND organization_id = ${organization_id} AND draft_message_id = ${draft}
      RETURNING id`;
    const begun = { organization_id, workspace_id, agent_id, draft_message_id: draft, title: name };
    return {
      deviceId: workspace.device_id,
      input: {
        conversation_id: chat,
        is_from_channel: true,
        message_ref: ref,
        attempt: 1,
        message_id: newId(now()),
        organization_id,
        session_id: standing?.id ?? insertSession(backend, userId, begun),
        workspace_id,
        workspace_name: workspace.name,
        working_dir: workspace.working_dir,
        agent_id,
        asker: { userId: `${account.channel}:${person_id}`, name, place: "group", group, isNew: true },
        words: text,
        material: { group: group.name, messages: [] },
      },
    };
  }

  function follow(reply: ReplyRow, account: AccountRow, isWaiting: boolean) {
    const { shownAt = 0, isWaiting: wasWaiting = false } = heard.get(reply.ref) ?? {};
    const isDue = now() - shownAt >= SHOWN;
    heard.set(reply.ref, { at: now(), shownAt: isDue ? now() : shownAt, isWaiting });
    if (isDue) showWorking(account, reply.chat_id);
    if (isWaiting && !wasWaiting) tellOwner(reply, account);
    if (!isWaiting && wasWaiting) withdraw(backend, account.user_id, noticeOf(reply));
  }

  function tellOwner(reply: ReplyRow, account: AccountRow, key = noticeOf(reply)) {
    const { name = "" } =
      db.get<{ name: string }>`SELECT name FROM agents WHERE id = ${account.agent_id}` ?? {};
    const draft = `${GROUP_SESSION}${account.channel}/${account.id}/${reply.chat_id}:*`;
    const session = db.get<{ id: string }>`SELECT id FROM chat_sessions
      WHERE user_id = ${account.user_id} AND draft_message_id GLOB ${draft} ORDER BY created_at DESC`;
    notify(backend, account.user_id, {
      type: "im_agent_waiting",
      title: { zh: `「${name}」在等你处理`, en: `“${name}” is waiting for you` },
      body: PLATFORMS[account.channel],
      metadata: { session_id: session?.id, agent_name: name },
      organizationId: account.organization_id,
      key,
    });
  }

  /** Ends a reply, only once, whoever is first: the device, or somebody who waits no longer. */
  function end(reply: ReplyRow, content: string, why?: AgentReplyFailure) {
    const account = find(reply.account_id);
    const isFirst = db.run`DELETE FROM channel_replies WHERE ref = ${reply.ref}`;
    if (!isFirst || !account) return;
    if (heard.get(reply.ref)?.isWaiting) withdraw(backend, account.user_id, noticeOf(reply));
    heard.delete(reply.ref);
    if (why === "model") tellOwner(reply, account, modelNoticeOf(account));
    else if (!why) withdraw(backend, account.user_id, modelNoticeOf(account));
    const words = content.trim();
    const reason = why || !words ? wordsOfFailure(why)[languageFrom(reply.language)] : "";
    say(account, reply.chat_id, [words, reason].filter(Boolean).join("\n\n"));
  }

  function endSilent() {
    for (const reply of db.all<ReplyRow>`SELECT * FROM channel_replies`) {
      const heardAt = Math.max(heard.get(reply.ref)?.at ?? 0, attention.since());
      if (heardAt < now() - SILENT) end(reply, "", "device_offline");
    }
  }
}

const noticeOf = ({ ref }: ReplyRow) => `channel-reply/${ref}`;
