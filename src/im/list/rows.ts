import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { GROUP_MS } from "../model/constants.ts";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";

/** One message; or files that somebody has sent together, which stand beside each other. */
export interface IMRow {
  key: string;
  messages: readonly IMMessage[];
  isSystem: boolean;
  /** Whether the message stands below the line with the day. */
  startsDay: boolean;
  /** Whether the message stands below the line after which the person hasn't read yet. */
  startsNew: boolean;
  /** Whether the same person goes on: then neither name nor picture shows. */
  continues: boolean;
  /** Whether the same person goes on below the row. */
  isContinued: boolean;
}

/** The messages behind the one, up to the other. */
export interface UnreadSpan {
  from: number;
  to: number;
}

export interface RowOptions {
  /** The messages that the person hadn't read when they came. */
  unread: UnreadSpan;
  ownId: string | null;
}

/**
 * Rows in which nothing has changed are taken over from `before`, so that they aren't drawn anew. Those were made with
 * the same options.
 */
export function buildRows(
  messages: readonly IMMessage[],
  { unread, ownId }: RowOptions,
  before: readonly IMRow[] = [],
): readonly IMRow[] {
  const begun = untouched(before, messages);
  const known = new Map(before.slice(begun.rows).map((row) => [row.key, row]));
  const rows: (IMRow & { messages: IMMessage[] })[] = before
    .slice(0, begun.rows)
    .map((row) => row as IMRow & { messages: IMMessage[] });
  let hasNew = rows.some(({ startsNew }) => startsNew);
  let day = dayAround(Date.parse(messages[begun.messages - 1]?.created_at ?? ""));
  for (const message of messages.slice(begun.messages)) {
    const time = Date.parse(message.created_at);
    const isSameDay = time >= day.start && time < day.end;
    if (!isSameDay) day = dayAround(time);
    const row = rows.at(-1);
    const last = row?.messages.at(-1);
    const key = getIMMessageKey(message);
    const isNew: boolean =
      !hasNew &&
      // to whoever has read nothing yet, all is new
      unread.from > 0 &&
      message.id > unread.from &&
      message.id <= unread.to &&
      message.sender_id !== ownId &&
      !isSystem(message);
    const startsDay = !last || !isSameDay;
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
      startsNew: isNew,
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

/** The rows at the beginning that stay as they are: nothing has changed in them, nor in the one below. */
function untouched(before: readonly IMRow[], messages: readonly IMMessage[]) {
  let [rows, count] = [0, 0];
  for (const row of before) {
    const start = count;
    if (!row.messages.every((message, place) => message === messages[start + place])) break;
    count += row.messages.length;
    rows++;
  }
  // the last of them may be followed by others now
  const last = before[rows - 1];
  return last ? { rows: rows - 1, messages: count - last.messages.length } : { rows: 0, messages: 0 };
}

/** Asking the calendar for each of thousands would take longer than all the rest. */
function dayAround(time: number): { start: number; end: number } {
  const date = new Date(time);
  const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()];
  return { start: +new Date(year, month, day), end: +new Date(year, month, day + 1) };
}

const isSystem = ({ message_type: type }: IMMessage) => type === MESSAGE_TYPE.SYSTEM;

function isSameBreath(last: IMMessage, message: IMMessage): boolean {
  const pause = Date.parse(message.created_at) - Date.parse(last.created_at);
  return last.sender_id === message.sender_id && !isSystem(last) && !isSystem(message) && pause < GROUP_MS;
}

const standBeside = (last: IMMessage, message: IMMessage) =>
  last.message_type === message.message_type && isBareFile(last) && isBareFile(message);

/** Whether a message is a file alone, without words, a quotation or a thread. */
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
