import { replaceEqualDeep } from "@tanstack/react-query";
import { type ContentBlock, isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import type { ChatMessage } from "../types.ts";

/**
 * Brings a session's messages level with the server's. Every side keeps a message's id, so that copies are told by it
 * alone; what is equal stays the same object, and nothing of it is drawn anew.
 */

export interface MergedMessages {
  /** The given list itself when nothing has changed. */
  messages: readonly ChatMessage[];
  changed: boolean;
  /** How many this window didn't have. */
  newCount: number;
  /** The list begins with the page: whether older messages exist is as the page says. */
  startsWithPage: boolean;
}

/**
 * `page` is a stretch without holes that ends with the newest message, oldest first. `isOpen` names the messages that
 * are coming in right now: they stay as they are.
 */
export function mergeServerMessages(
  local: readonly ChatMessage[],
  page: readonly StoredMessage[],
  isOpen: (messageId: string) => boolean,
): MergedMessages {
  if (page.length === 0) return { messages: local, changed: false, newCount: 0, startsWithPage: false };
  const known = new Map(local.map((message) => [message.id, message]));
  const merged = page.map((server) => {
    const own = known.get(server.id);
    if (!own) return server;
    return isOpen(own.id) ? own : mergeMessage(own, server);
  });
  const { older, following, startsWithPage } = placeOwn(local, page);
  const all = [...older, ...merged.flatMap((message, place) => [message, ...(following.get(place) ?? [])])];
  const isUnchanged = all.length === local.length && all.every((message, place) => message === local[place]);
  return {
    messages: isUnchanged ? local : all,
    changed: !isUnchanged,
    newCount: page.filter(({ id }) => !known.has(id)).length,
    startsWithPage,
  };
}

/**
 * Where the messages stand that the page doesn't have: those before it, and behind which of its messages the others
 * come. Without a common message there would be a hole behind the older ones: they are left out, to be loaded again.
 */
function placeOwn(local: readonly ChatMessage[], page: readonly StoredMessage[]) {
  const places = new Map(page.map(({ id }, place) => [id, place]));
  const firstShared = Math.max(
    local.findIndex(({ id }) => places.has(id)),
    0,
  );
  const older = local.slice(0, firstShared);
  const following = new Map<number, ChatMessage[]>();
  let last = -1;
  for (const message of local.slice(firstShared)) {
    const shared = places.get(message.id);
    const place = shared ?? page.findLastIndex((other) => other.created_at <= message.created_at);
    last = Math.max(last, place);
    if (shared !== undefined) continue;
    if (last >= 0) following.set(last, [...(following.get(last) ?? []), message]);
    else if (isUnsent(message)) older.push(message);
  }
  return { older, following, startsWithPage: firstShared === 0 };
}

const isUnsent = ({ sendStatus }: ChatMessage) => sendStatus === "sending" || sendStatus === "failed";

/** The server's copy counts, except for what this window has heard of the message since. */
function mergeMessage(own: ChatMessage, server: StoredMessage): ChatMessage {
  const { blocks, sendStatus, ...stored } = own;
  const merged: ChatMessage = replaceEqualDeep(stored, {
    ...stored,
    ...server,
    ...((stored.metadata || server.metadata) && { metadata: { ...stored.metadata, ...server.metadata } }),
    ...(stored.content_blocks_json &&
      server.content_blocks_json && {
        content_blocks_json: mergeBlocks(stored.content_blocks_json, server.content_blocks_json),
      }),
  });
  if (merged === stored && !isUnsent(own)) return own;
  return {
    ...merged,
    ...(sendStatus && { sendStatus: "sent" as const }),
    ...(blocks && merged.content_blocks_json === stored.content_blocks_json && { blocks }),
  };
}

/** A text that was cut on its way here, or on its way to the server, is taken from where it is longer. */
function mergeBlocks(own: readonly ContentBlock[], server: readonly ContentBlock[]): ContentBlock[] {
  const ids = new Set(server.map(({ block_id }) => block_id));
  const merged = server.map((block) => {
    const known = block.block_id && own.find(({ block_id }) => block_id === block.block_id);
    return known && textLength(known) > textLength(block) ? known : block;
  });
  const missing = own.filter(({ block_id }) => block_id && !ids.has(block_id));
  return missing.length === 0 ? merged : [...merged, ...missing].toSorted(byArrival);
}

function textLength(block: ContentBlock): number {
  if (isBlock(block, "text")) return block.text.length;
  return isBlock(block, "thinking") ? block.thinking.length : 0;
}

const byArrival = (one: ContentBlock, other: ContentBlock) =>
  (one.arrival_seq ?? 0) - (other.arrival_seq ?? 0);
