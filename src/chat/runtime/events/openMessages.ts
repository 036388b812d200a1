import type { ContentEvent, EngineEvents } from "#protocol/agent/events.ts";
import type { MessageErrorInfo, PartialReason } from "#protocol/agent/messages.ts";
import { without } from "#src/services/byId.ts";
import { blocksOf, saysWhy } from "../messageBlocks.ts";
import { withStreamedBlocks } from "../messages/streamedMessage.ts";
import type { ChatMessage, ContentBlockEntry, OpenMessage } from "../types.ts";
import { changeRuntime, runtimeState } from "../useChatRuntimeStore.ts";
import { useChatStore } from "../useChatStore.ts";
import { finalizeContentBlock, endedBefore, openEntry, applyContentBlockDelta } from "./blockEntries.ts";

/**
 * Messages while they come in. Their blocks grow in the runtime store, so that the timeline's own list changes only
 * when a message begins and when it is complete.
 */

/** Begins a message, also anew: after a broken answer, and for a window that comes late. */
export function messageStart(sessionId: string, event: EngineEvents["agent.stream.message_start"]): void {
  const known = openMessage(sessionId, event.message_id);
  if (known && event._seq <= known.lastSeq) return;
  const { role, model_id, agent_id, run_id, subagent_run_id, message_kind } = event;
  const message: ChatMessage = {
    id: event.message_id,
    role,
    content: "",
    created_at: isoTime(event.started_at),
    message_kind: message_kind ?? "llm",
    ...(model_id && { model_id }),
    ...(agent_id && { agent_id }),
    ...((subagent_run_id ?? run_id) && { agent_run_id: subagent_run_id ?? run_id }),
    ...(subagent_run_id && { subagent_run_id }),
  };
  const broken = known?.broken;
  write(sessionId, message.id, { message, blocks: [], lastSeq: event._seq, ...(broken && { broken }) });
  listMessage(sessionId, message);
}

/**
 * Marks a message whose model is asked again: what it has said so far counts no longer, but somebody may be reading it.
 */
export function breakMessage(sessionId: string, messageId: string): void {
  const open = openMessage(sessionId, messageId);
  if (open?.blocks.length) write(sessionId, messageId, { ...open, blocks: [], broken: open.blocks });
}

export function contentBlockStart(
  sessionId: string,
  event: EngineEvents["agent.stream.content_block_start"],
): void {
  const { index, block_id, block, arrival_seq } = event;
  const entry = openEntry(index, block_id, { ...block, block_id, arrival_seq });
  if (openMessage(sessionId, event.message_id))
    change(sessionId, event, ({ blocks }) => ({ blocks: withEntry(blocks, entry) }));
  // a command that went on by itself has ended long after its message
  else if (entry.finalized)
    useChatStore
      .getState()
      .patchMessageById(sessionId, event.message_id, (message) =>
        withStreamedBlocks(message, withEntry(blocksOf(message), entry)),
      );
}

export function contentBlockDelta(
  sessionId: string,
  event: EngineEvents["agent.stream.content_block_delta"],
): void {
  changeBlock(sessionId, event, (entry) =>
    entry.finalized ? entry : applyContentBlockDelta(entry, event.delta),
  );
}

export function contentBlockStop(
  sessionId: string,
  event: EngineEvents["agent.stream.content_block_stop"],
): void {
  changeBlock(sessionId, event, (entry) => finalizeContentBlock(entry));
}

export function messageDelta(sessionId: string, event: EngineEvents["agent.stream.message_delta"]): void {
  const { delta, usage } = event;
  change(sessionId, event, ({ message }) => ({
    message: {
      ...message,
      ...(delta.stop_reason && { stop_reason: delta.stop_reason }),
      ...(usage && { usage_json: usage }),
    },
  }));
}

export function messageStop(sessionId: string, event: EngineEvents["agent.stream.message_stop"]): void {
  if (!isNext(openMessage(sessionId, event.message_id), event)) return;
  completeMessage(sessionId, event.message_id, { error: event.error_info });
}

/** Closes whatever messages a run has left open. */
export function closeOpenMessages(sessionId: string, cutBy: PartialReason): void {
  for (const messageId of Object.keys(runtimeState().openMessagesBySessionId[sessionId] ?? {}))
    completeMessage(sessionId, messageId, { cutBy });
}

export const isMessageOpen = (sessionId: string, messageId: string) =>
  openMessage(sessionId, messageId) !== undefined;

/** Messages that began before the session's list was loaded take their place in it. */
export function listOpenMessages(sessionId: string): void {
  for (const { message } of Object.values(runtimeState().openMessagesBySessionId[sessionId] ?? {}))
    listMessage(sessionId, message);
}

/** Completes a message. From here on it holds its blocks itself: the same objects, so that nothing is drawn anew. */
function completeMessage(
  sessionId: string,
  messageId: string,
  end: { error?: MessageErrorInfo; cutBy?: PartialReason },
): void {
  const open = openMessage(sessionId, messageId)!;
  const cutBy = saysWhy(end.error)
    ? undefined
    : (end.cutBy ?? end.error?.partial_reason ?? "message_stop_fallback");
  const blocks = open.blocks.map((entry) => finalizeContentBlock(entry, cutBy));
  const complete = withStreamedBlocks(
    { ...open.message, ...(end.error && { error_info_json: end.error }) },
    blocks,
  );
  listMessage(sessionId, complete);
  useChatStore.getState().patchMessageById(sessionId, messageId, complete);
  changeRuntime(({ openMessagesBySessionId }) => ({
    openMessagesBySessionId: {
      ...openMessagesBySessionId,
      [sessionId]: without(openMessagesBySessionId[sessionId]!, messageId),
    },
  }));
}

const openMessage = (sessionId: string, messageId: string): OpenMessage | undefined =>
  runtimeState().openMessagesBySessionId[sessionId]?.[messageId];

/** Lists a message. In a session whose messages aren't loaded yet, the list comes first. */
function listMessage(sessionId: string, message: ChatMessage): void {
  const { messagesBySessionId, ensureAssistantMessage } = useChatStore.getState();
  if (messagesBySessionId[sessionId]) ensureAssistantMessage(sessionId, message);
}

function withEntry(
  blocks: readonly ContentBlockEntry[],
  entry: ContentBlockEntry,
): readonly ContentBlockEntry[] {
  const earlier = blocks.filter(({ index }) => index < entry.index).map((other) => endedBefore(other, entry));
  return [...earlier, entry, ...blocks.filter(({ index }) => index > entry.index)];
}

function changeBlock(
  sessionId: string,
  event: ContentEvent & { index: number },
  grow: (entry: ContentBlockEntry) => ContentBlockEntry,
): void {
  change(sessionId, event, ({ blocks }) => {
    const place = blocks.findLastIndex(({ index }) => index === event.index);
    const entry = blocks[place];
    const grown = entry && grow(entry);
    return grown === entry || !grown ? {} : { blocks: blocks.with(place, grown) };
  });
}

function change(
  sessionId: string,
  event: ContentEvent,
  patch: (open: OpenMessage) => Partial<OpenMessage>,
): void {
  const open = openMessage(sessionId, event.message_id);
  if (!isNext(open, event)) return;
  write(sessionId, event.message_id, { ...open, ...patch(open), lastSeq: event._seq });
  // the session's list may have been loaded since the message began
  listMessage(sessionId, open.message);
}

/** What was seen before, or belongs to a message that is complete, changes nothing. */
function isNext(open: OpenMessage | undefined, { _seq }: ContentEvent): open is OpenMessage {
  return open !== undefined && _seq > open.lastSeq;
}

function write(sessionId: string, messageId: string, open: OpenMessage): void {
  changeRuntime(({ openMessagesBySessionId }) => ({
    openMessagesBySessionId: {
      ...openMessagesBySessionId,
      [sessionId]: { ...openMessagesBySessionId[sessionId], [messageId]: open },
    },
  }));
}

function isoTime(text: string | undefined): string {
  const time = Date.parse(text ?? "");
  return new Date(Number.isNaN(time) ? Date.now() : time).toISOString();
}
