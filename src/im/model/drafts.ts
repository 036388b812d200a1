import type { MessageCard } from "#protocol/api/im.ts";
import { keptDrafts, listKeptDrafts } from "#src/services/keptDrafts.ts";
import type { IMMessage } from "./messages.ts";

/** What somebody is writing in a conversation, by its id. */
export interface IMDraft {
  /** The text as it will be sent: Markdown, with mentions as links. */
  content: string;
  replyTo?: IMMessage | null;
  card?: MessageCard | null;
  /** The own message that is written anew. What stands in the draft beside it waits. */
  editing?: { message: IMMessage; content: string } | null;
}

export const imDrafts = keptDrafts<IMDraft>("im");

/** Messages that the server doesn't have yet, by conversation and reference. */
export const imOutbox = keptDrafts<IMMessage>("im-outbox");

/** Drops what somebody has written in a conversation that they leave. */
export function dropDrafts(conversationId: string): void {
  imDrafts.keep(conversationId, null);
  dropOutbox(conversationId);
}

/** Drops the messages of a conversation that takes none any more. */
export function dropOutbox(conversationId: string): void {
  for (const { kind, id } of listKeptDrafts())
    if (kind === "im-outbox" && id.startsWith(`${conversationId}/`)) imOutbox.keep(id, null);
}
