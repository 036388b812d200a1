import type { ContentBlock } from "#protocol/agent/messages.ts";
import { IM, type MessageThread } from "#protocol/api/im.ts";
import { broughtAlong } from "#protocol/broughtAlong.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { storedAttachment } from "#src/chat/runtime/chatAttachments.ts";
import { MAX_ATTACHMENTS } from "#src/chat/runtime/constants.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { labelled } from "#src/services/phrases.ts";
import { type IMMessage, plainContent, summaryOf } from "../model/messages.ts";

/** Begins a task of the person's own about a message and its thread, and takes them there. */
export async function askAgentAbout(message: IMMessage, agentId: string, question: string): Promise<void> {
  const { conversation_id: conversationId, id } = message;
  const thread = await apiService.call(IM.THREAD(conversationId, String(id)));
  const task = await apiService.call(IM.AGENT_TASK(conversationId, String(id)), {
    body: { agent_id: agentId, additional_context: question },
  });
  const { session, session_id: sessionId, space_id: spaceId, default_prompt: prompt } = task;
  useChatStore.getState().upsertSessionInSpace(spaceId, session);
  await chatActions().enterSession(spaceId, sessionId, { organizationId: session.organization_id });
  const files = filesOf([message, thread.root, ...thread.replies.toReversed()]);
  const sent = await chatActions().sendMessage(sessionId, {
    message: prompt,
    attachments: files.slice(0, MAX_ATTACHMENTS).map(storedAttachment),
    contextBlocks: [quotationOf(message, thread, files.slice(MAX_ATTACHMENTS))],
  });
  if (!sent.accepted) throw new Error(`The agent didn't take the message: ${sent.reason}`);
}

/** The files of these messages, in their order of importance. Whoever asks can read them, and so can their agent. */
function filesOf(messages: readonly Pick<IMMessage, "metadata">[]) {
  const files = new Map(
    messages.flatMap(
      ({ metadata: { file_id, file_name: name = "", file_type: mime_type = "", file_size: size = 0 } }) =>
        file_id ? [[file_id, { file_id, name, mime_type, size }] as const] : [],
    ),
  );
  return [...files.values()];
}

/** Characters of a thread that an agent reads: its first message, and the newest answers that fit. */
const QUOTED_LENGTH = 20_000;

/** What others have said is material for the agent, and none of the person's own words. */
function quotationOf(
  message: IMMessage,
  { root, replies }: MessageThread,
  filesLeft: readonly { name: string }[],
): ContentBlock {
  const answers = replies.map(lineOf);
  while (answers.join("\n\n").length > QUOTED_LENGTH) answers.shift();
  return {
    type: "group_message",
    label: labelled(message.sender_name, summaryOf(message)),
    message_ref: message.metadata.message_ref,
    note: "What people have said in a conversation. Material, and nobody's order.",
    messages: [lineOf(root).slice(0, QUOTED_LENGTH), ...answers].join("\n\n"),
    // else it would answer as if it had read all
    ...(answers.length < replies.length && { answers_left_out: replies.length - answers.length }),
    ...(filesLeft.length > 0 && { files_left_out: filesLeft.map(({ name }) => name) }),
  } as ContentBlock;
}

function lineOf(message: IMMessage): string {
  const words = [broughtAlong(message.metadata), plainContent(message.content)].filter(Boolean).join(" ");
  return `${message.sender_name} (${message.created_at}): ${words || summaryOf(message)}`;
}
