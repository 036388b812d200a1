import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { compareIMMessages, getIMMessageKey, type IMMessage } from "../model/messages.ts";

/** What people have given each other in a conversation: pictures and files, or documents and tables. */
export type AssetKind = "files" | "documents";

const isAsset = ({ message_type: type, metadata }: IMMessage, kind: AssetKind): boolean =>
  kind === "files"
    ? type === MESSAGE_TYPE.IMAGE || type === MESSAGE_TYPE.FILE
    : metadata.card?.type === "document" || metadata.card?.type === "table";

/** Loaded messages as the window knows them by now, with what has come since. */
export function withLive(
  loaded: readonly IMMessage[],
  live: readonly IMMessage[],
  kind: AssetKind,
): IMMessage[] {
  const known = new Map(loaded.map((message) => [getIMMessageKey(message), message]));
  for (const message of live) {
    const key = getIMMessageKey(message);
    if (message.is_deleted || message._failed) known.delete(key);
    // what isn't sent yet can't be opened either
    else if (message.id > 0 && isAsset(message, kind)) known.set(key, message);
  }
  return [...known.values()];
}

export interface HistoryEntry {
  message: IMMessage;
  /** How often the same document was sent. */
  duplicateCount: number;
}

/** Newest first. A document stands there once, however often it was sent; a file as often as that. */
export function groupHistoryEntries(messages: readonly IMMessage[], kind: AssetKind): HistoryEntry[] {
  const entries = new Map<string, HistoryEntry>();
  for (const message of messages) {
    const key = kind === "files" ? getIMMessageKey(message) : documentKey(message);
    const known = entries.get(key);
    const isNewer = !known || compareIMMessages(message, known.message) > 0;
    entries.set(key, {
      message: isNewer ? message : known.message,
      duplicateCount: (known?.duplicateCount ?? 0) + 1,
    });
  }
  return [...entries.values()].toSorted((one, other) => compareIMMessages(other.message, one.message));
}

function documentKey(message: IMMessage): string {
  const { card } = message.metadata;
  return card?.["resource_id"]
    ? `${card.type}:${String(card["resource_id"])}`
    : `message:${getIMMessageKey(message)}`;
}
