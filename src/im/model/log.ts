import type { MessagePage, MessageQuery } from "#protocol/api/im.ts";
import { type IMMessage, mergeIMMessage } from "./messages.ts";

/**
 * The numbered messages of a conversation, as a window knows them: a stretch without holes, oldest first. Each change of
 * a message raises the conversation's revision by one, so that a window knows what it has missed.
 */
export interface Log {
  /** The revision up to which every change is in `messages`; null before the first page. */
  revision: number | null;
  messages: readonly IMMessage[];
  /** Changes that came before those they follow. */
  waiting: readonly Change[];
  /** Whether there are older messages. */
  hasMore: boolean;
  /** Whether there are newer messages: somebody has jumped far back. */
  hasNewer: boolean;
  /** The number of the message up to which the person has cleared the conversation. */
  clearedTo: number;
}

export interface Change {
  revision: number;
  messageId: number;
  /** The whole message, or what becomes of the one that is held. Null: only the server says it, to those who may read it. */
  message: IMMessage | ((held: IMMessage) => IMMessage) | null;
}

export interface Taken {
  log: Log;
  /** Whether something is missing: `since` the log's revision brings it. */
  mustAsk: boolean;
}

export const EMPTY_LOG: Log = {
  revision: null,
  messages: [],
  waiting: [],
  hasMore: false,
  hasNewer: false,
  clearedTo: 0,
};

/** Takes in what events tell, and the answers to one's own requests: each change once, and in its order. */
export function take(log: Log, changes: readonly Change[]): Taken {
  const waiting = [...log.waiting, ...changes].sort((one, other) => one.revision - other.revision);
  if (log.revision === null) return { log: { ...log, waiting }, mustAsk: false };
  let next = log;
  let due = 0;
  for (const change of waiting) {
    const { revision } = next;
    const isKnown = change.revision <= revision!;
    if (!isKnown && (change.revision > revision! + 1 || !change.message)) break;
    due++;
    next = isKnown ? withOwnCopy(next, change) : { ...withChange(next, change), revision: change.revision };
  }
  const left = waiting.slice(due);
  return { log: { ...next, waiting: left }, mustAsk: left.length > 0 };
}

/**
 * Takes in a page, by what it was asked for. One that was read before the latest changes leads to another question, as
 * these may have concerned what it brings.
 */
export function takePage(
  log: Log,
  page: Pick<MessagePage, "revision" | "has_more" | "has_newer"> & { messages: readonly IMMessage[] },
  asked: MessageQuery = {},
): Taken {
  if (asked.since !== undefined) return takeSince(log, page, asked.since);
  const { messages } = page;
  const isOlder = asked.before !== undefined;
  // the list begins elsewhere by now: between both there could be a hole
  if (isOlder && log.messages[0]?.id !== asked.before) return { log, mustAsk: false };

  const isJoined = isOlder || (asked.around !== undefined && doOverlap(log.messages, messages));
  const isBehind = log.revision !== null && page.revision < log.revision;
  const kept = isJoined ? log.messages : isBehind ? newerCopies(log, page, asked) : [];
  const [first, last] = [messages[0], messages.at(-1)];
  const beginsHere = !isJoined || (first !== undefined && first.id <= log.messages[0]!.id);
  const endsHere = !isJoined || (last !== undefined && last.id >= log.messages.at(-1)!.id);
  const next = {
    ...log,
    revision: isJoined && !isBehind ? log.revision : page.revision,
    messages: mergeMessages(kept, messages),
    hasMore: beginsHere || isOlder ? page.has_more : log.hasMore,
    hasNewer: endsHere && !isOlder ? page.has_newer === true : log.hasNewer,
  };
  const taken = take(next, []);
  return { log: taken.log, mustAsk: taken.mustAsk || isBehind };
}

/**
 * Nobody knows what has become of a change that was sent at this revision: all that has happened since then is asked for
 * again, and what the server says of the message counts.
 */
export function unlearn(log: Log, since: number, messageId: number): Log {
  const earlier = ({ revision }: IMMessage) => Math.min(revision, since);
  const messages = log.messages.map((message) =>
    message.id === messageId ? { ...message, revision: earlier(message) } : message,
  );
  return { ...log, messages, revision: log.revision === null ? null : Math.min(log.revision, since) };
}

/** Shortens a log to its newest messages; the others can be asked for again. */
export function trimLog(log: Log, longest: number): Log {
  if (log.messages.length <= longest || log.hasNewer) return log;
  return { ...log, messages: log.messages.slice(-longest), hasMore: true };
}

/** Drops what was said up to this message, as the person wants to see none of it. */
export function clearLog(log: Log, upTo: number): Log {
  const messages = log.messages.filter(({ id }) => id > upTo);
  return { ...log, messages, hasMore: false, hasNewer: log.hasNewer && messages.length > 0, clearedTo: upTo };
}

function takeSince(
  log: Log,
  page: { revision: number; messages: readonly IMMessage[] },
  since: number,
): Taken {
  // an older page has come meanwhile, and asked for more
  if (log.revision === null || log.revision < since) return { log, mustAsk: log.revision !== null };
  const changed = page.messages.reduce(withMessage, log);
  return take({ ...changed, revision: Math.max(log.revision, page.revision) }, []);
}

function withChange(log: Log, { messageId, message, revision }: Change): Log {
  if (!message) return log;
  if (typeof message !== "function") return withMessage(log, message);
  const at = log.messages.findLastIndex(({ id }) => id === messageId);
  const held = log.messages[at];
  if (!held || held.revision >= revision) return log;
  return { ...log, messages: log.messages.with(at, { ...message(held), revision }) };
}

/** Adds or replaces one message, if it lies within the stretch. One that an agent has tried anew has moved to the end. */
function withMessage(log: Log, told: IMMessage): Log {
  const { messages, clearedTo } = log;
  // everybody hears the same, also whoever has cleared away what is quoted
  const message = (told.reply_to_id ?? Infinity) <= clearedTo ? { ...told, reply_to_preview: null } : told;
  const at = messages.findLastIndex((held) => refOf(held) === refOf(message));
  const held = messages[at];
  if (held && held.revision > message.revision) return log;
  if (held?.id === message.id) return { ...log, messages: messages.with(at, mergeIMMessage(held, message)) };
  const others = held ? messages.toSpliced(at, 1) : messages;
  const isOlder = message.id < (messages[0]?.id ?? log.clearedTo + 1);
  const isNewer = log.hasNewer && message.id > (messages.at(-1)?.id ?? 0);
  if (isOlder || isNewer) return held ? { ...log, messages: others } : log;
  const place = others.findLastIndex(({ id }) => id < message.id) + 1;
  return { ...log, messages: others.toSpliced(place, 0, message) };
}

/** The answer to one's own request knows more than the event that came before it, such as who has read the message. */
function withOwnCopy(log: Log, { message }: Change): Log {
  if (typeof message === "function" || !message?.read_receipt) return log;
  const at = log.messages.findLastIndex(({ id }) => id === message.id);
  const held = log.messages[at];
  if (!held || held.read_receipt || held.revision !== message.revision) return log;
  return { ...log, messages: log.messages.with(at, { ...held, read_receipt: message.read_receipt }) };
}

/** What has changed since the page was read, and stands where the page does or behind it. */
function newerCopies(
  log: Log,
  page: { revision: number; messages: readonly IMMessage[] },
  { around }: MessageQuery,
) {
  const reachesEnd = around === undefined && !log.hasNewer;
  const [from, to] = [page.messages[0]?.id ?? 0, reachesEnd ? Infinity : (page.messages.at(-1)?.id ?? 0)];
  return log.messages.filter(({ id, revision }) => revision > page.revision && id >= from && id <= to);
}

/** Joins two lists of messages. Of two copies of a message the one with the higher revision counts. */
function mergeMessages(held: readonly IMMessage[], incoming: readonly IMMessage[]): IMMessage[] {
  const byRef = new Map(held.map((message) => [refOf(message), message]));
  for (const message of incoming) {
    const known = byRef.get(refOf(message));
    byRef.set(refOf(message), known ? mergeIMMessage(known, message) : message);
  }
  return [...byRef.values()].sort((one, other) => one.id - other.id);
}

function doOverlap(held: readonly IMMessage[], page: readonly IMMessage[]): boolean {
  if (held.length === 0 || page.length === 0) return false;
  return page[0]!.id <= held.at(-1)!.id && page.at(-1)!.id >= held[0]!.id;
}

const refOf = ({ metadata }: IMMessage) => metadata.message_ref;
