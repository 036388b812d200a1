import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { GROUP_MS } from "../constants.ts";
import { getIMMessageKey, type IMMessage } from "../messages.ts";
import { isSameDay } from "../times.ts";

/** One message; or files that somebody has sent together, which stand beside each other. */
export interface IMRow {
  key: string;
  messages: readonly IMMessage[];
  isSystem: boolean;
  /** Below the line with the day. */
  startsDay: boolean;
  /** Below the line after which the person hasn't read yet. */
  startsNew: boolean;
  /** The same person goes on: neither name nor picture. */
  continues: boolean;
  /** The same person goes on below it. */
  isContinued: boolean;
}

/** Behind the one message, up to the other. */
export interface UnreadSpan {
  from: number;
  to: number;
}

export interface RowOptions {
  /** What the person hadn't read when they came. */
  unread: UnreadSpan;
  ownId: string | null;
}

/** Rows in which nothing has changed are taken over from `before`, so that they aren't drawn anew. */
export function buildRows(
  messages: readonly IMMessage[],
  { unread, ownId }: RowOptions,
  before: readonly IMRow[] = [],
): readonly IMRow[] {
  const known = new Map(before.map((row) => [row.key, row]));
  const rows: (IMRow & { messages: IMMessage[] })[] = [];
  let hasNew = false;
  for (const message of messages) {
    const row = rows.at(-1);
    const last = row?.messages.at(-1);
    const key = getIMMessageKey(message);
    const isNew: boolean =
      !hasNew &&
      message.id > unread.from &&
      message.id <= unread.to &&
      message.sender_id !== ownId &&
      !isSystem(message);
    const startsDay = !last || !isSameDay(last.created_at, message.created_at);
    const continues = !startsDay && !isNew && isSameBreath(last!, message);
    hasNew ||= isNew;
    // what was a row stays one when the page before it arrives
    if (row && continues && standBeside(last!, message) && !known.has(key)) {
      row.messages.push(message);
      continue;
    }
    if (row) row.isContinued = continues;
    rows.push({
      key,
      messages: [message],
      isSystem: isSystem(message),
      startsDay,
      // to whoever has read nothing yet, all is new
      startsNew: isNew && unread.from > 0,
      continues,
      isContinued: false,
    });
  }
  const kept = rows.map((row) => {
    const old = known.get(row.key);
    return old && isSameRow(old, row) ? old : row;
  });
  return kept.length === before.length && kept.every((row, place) => row === before[place]) ? before : kept;
}

const isSystem = ({ message_type: type }: IMMessage) => type === MESSAGE_TYPE.SYSTEM;

function isSameBreath(last: IMMessage, message: IMMessage): boolean {
  const pause = Date.parse(message.created_at) - Date.parse(last.created_at);
  return last.sender_id === message.sender_id && !isSystem(last) && !isSystem(message) && pause < GROUP_MS;
}

const standBeside = (last: IMMessage, message: IMMessage) =>
  last.message_type === message.message_type && isBareFile(last) && isBareFile(message);

/** Neither words nor a quotation nor a thread belong to it. */
const isBareFile = ({ message_type: type, content, reply_to_ref, reply_count, is_deleted }: IMMessage) =>
  (type === MESSAGE_TYPE.FILE || type === MESSAGE_TYPE.IMAGE) &&
  !content &&
  !reply_to_ref &&
  !reply_count &&
  !is_deleted;

function isSameRow(one: IMRow, other: IMRow): boolean {
  return (
    one.startsDay === other.startsDay &&
    one.startsNew === other.startsNew &&
    one.continues === other.continues &&
    one.isContinued === other.isContinued &&
    one.messages.length === other.messages.length &&
    one.messages.every((message, place) => message === other.messages[place])
  );
}
