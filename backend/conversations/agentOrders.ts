import type { MessageAttachment } from "#protocol/agent/messages.ts";
import { type AgentReplyOrder, type GroupWords, MESSAGE_TYPE, type MessageRecord } from "#protocol/api/im.ts";
import { broughtAlong } from "#protocol/broughtAlong.ts";
import { newId } from "#protocol/ids.ts";
import { GROUP_SESSION, insertSession } from "../chat/create.ts";
import type { Backend } from "../core/backend.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { findMessage } from "./messageLog.ts";
import { messageRecords } from "./messageRecords.ts";
import { namesOf } from "./notes.ts";
import { findConversation, membersOf } from "./people.ts";
import { lastMessagesFor } from "./reading.ts";
import type { AgentReplyRow, ConversationRow, MemberRow } from "./schema.ts";

/** How many messages from before the question the agent gets; long ones lose their end. */
const MOST_MESSAGES = 30;
const MATERIAL_LENGTH = 1_000;
const QUOTED_LENGTH = 4_000;
const MOST_NAMED = 3;
const MOST_FILES = 10;

interface WorkspaceRow {
  name: string;
  device_id: string | null;
  working_dir: string | null;
}

/** What the agent's device is told; nothing when there is nobody or nothing left to work for. */
export function orderFor(
  backend: Backend,
  reply: AgentReplyRow,
): { deviceId: string | null; input: AgentReplyOrder } | undefined {
  const { db } = backend;
  const conversation = findConversation(db, reply.no)!;
  const members = membersOf(db, reply.no);
  const agent = members.find(({ member_id }) => member_id === reply.agent_id)!;
  const asker = members.find(({ member_id }) => member_id === reply.asker_id);
  const question = findMessage(db, reply.no, reply.source_seq);
  const workspace = db.get<WorkspaceRow>`SELECT name, device_id, working_dir FROM workspaces
    WHERE id = ${agent.workspace_id} AND user_id = ${reply.owner_id} AND is_archived = 0`;
  const isActive = db.get`SELECT 1 FROM agents WHERE id = ${reply.agent_id} AND is_active = 1`;
  if (!asker || !question || question.recalled_at || !workspace || !isActive) return undefined;

  // nothing from before the time of anybody who reads the answer, not even from the agent's memory of its own answers
  const since = Math.max(agent.from_seq, conversation.joined_seq);
  const [record] = messageRecords(backend, conversation, [question]);
  const quoted = record!.reply_to_id && record!.reply_to_id > since ? record!.reply_to_id : undefined;
  const answered = quoted ? findMessage(db, reply.no, quoted) : undefined;
  const [answer] = answered && !answered.recalled_at ? messageRecords(backend, conversation, [answered]) : [];
  const group = nameOf(backend, conversation, members);
  const said = lastMessagesFor(backend, { no: reply.no, from_seq: since }, MOST_MESSAGES + 1);
  return {
    deviceId: workspace.device_id,
    input: {
      conversation_id: conversation.id,
      message_ref: reply.ref,
      attempt: reply.attempt,
      message_id: newId(backend.now()),
      organization_id: agent.organization_id,
      session_id: sessionFor(backend, conversation, agent, { since, group }),
      workspace_id: agent.workspace_id!,
      workspace_name: workspace.name,
      working_dir: workspace.working_dir,
      agent_id: reply.agent_id,
      asker: {
        userId: asker.member_id,
        name: profilesIn(db, asker.organization_id, [asker.member_id])[0]?.nickname ?? "",
        place: "group",
        group: { id: conversation.id, name: group },
        ...(asker.joined_at > agent.joined_at && { isNew: true }),
      },
      // files tell their names themselves
      words: record!.metadata.card ? wordsOf(record!, Infinity).text : wordsIn(record!.content),
      attachments: [...givenBefore(said, record!), record!, ...(answer ? [answer] : [])]
        .flatMap(fileOf)
        .slice(-MOST_FILES),
      material: {
        group,
        ...(answer && { answers: wordsOf(answer, QUOTED_LENGTH) }),
        messages: said
          .filter(({ id, metadata }) => id !== reply.source_seq && !metadata.ai_error)
          .slice(-MOST_MESSAGES)
          .map((message) => wordsOf(message, MATERIAL_LENGTH)),
      },
    },
  };
}

/**
 * The conversation in which an agent answers: one for each group, folder and circle of readers. Where its person has
 * written by themselves, it is theirs alone from then on: the agent would tell the group of it.
 */
function sessionFor(
  backend: Backend,
  conversation: ConversationRow,
  { organization_id, member_id: agent_id, brought_by, workspace_id }: MemberRow,
  { since, group }: { since: number; group: string },
): string {
  const { db } = backend;
  const draft = `${GROUP_SESSION}${conversation.id}:${agent_id}:${since}:${workspace_id}`;
  db.run`UPDATE chat_sessions SET draft_message_id = NULL
    WHERE user_id = ${brought_by} AND organization_id = ${organization_id} AND draft_message_id = ${draft}
      AND EXISTS (SELECT 1 FROM chat_messages WHERE session_id = chat_sessions.id AND message ->> 'role' = 'user'
        AND message ->> '$.metadata.asker.userId' IS NULL AND message ->> '$.metadata.triggered_by' IS NULL)`;
  const standing = db.get<{ id: string }>`UPDATE chat_sessions SET status = 'active'
    WHERE user_id = ${brought_by} AND organization_id = ${organization_id} AND draft_message_id = ${draft}
    RETURNING id`;
  return (
    standing?.id ??
    insertSession(backend, brought_by!, {
      organization_id,
      workspace_id: workspace_id!,
      agent_id,
      draft_message_id: draft,
      title: group,
    })
  );
}

/** The name of a group; one without a name bears those of its people. */
function nameOf(backend: Backend, { no, name }: ConversationRow, members: readonly MemberRow[]): string {
  if (name) return name;
  const people = members.filter(({ is_agent }) => !is_agent).map(({ member_id }) => member_id);
  const shown = namesOf(backend, no, people.slice(0, MOST_NAMED)).map((person) => person.name);
  return `${shown.join(", ")}${people.length > MOST_NAMED ? "…" : ""}`;
}

/** Mentions as they are read: where they lead, an agent needn't know. */
const wordsIn = (content: string): string => content.replaceAll(/\[(@[^\]]*)\]\(mention:[^)\s]*\)/g, "$1");

/** Whoever sends several files, or one and then asks about it, has them in messages of their own without a word. */
function givenBefore(said: readonly MessageRecord[], question: MessageRecord): MessageRecord[] {
  const own = said.filter(({ id, sender_id }) => id < question.id && sender_id === question.sender_id);
  return own.slice(own.findLastIndex(({ content }) => content !== "") + 1);
}

/** The agent's person is in the conversation, too, and their computer may fetch it. */
function fileOf({ message_type, metadata }: MessageRecord): MessageAttachment[] {
  const { file_id, file_name: filename = "", file_type: mime_type = "", file_size: size = 0 } = metadata;
  const type = message_type === MESSAGE_TYPE.IMAGE ? "image" : "file";
  return file_id ? [{ type, filename, mime_type, size, file_id }] : [];
}

function wordsOf({ sender_name: from, content, metadata }: MessageRecord, length: number): GroupWords {
  const text = [broughtAlong(metadata), wordsIn(content)].filter(Boolean).join(" ");
  return { from, text: text.length > length ? `${text.slice(0, length).toWellFormed()}…` : text };
}
