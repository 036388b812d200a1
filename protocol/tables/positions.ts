/**
 * Where a record stands among the others: keys that are compared character by character, so that a record moves by
 * getting a new one and all others keep theirs. Each ends in a piece of its record's id: two people who put something
 * into the same gap never make the same key.
 */

const DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
/** A key begins with a number of this many digits, so that a table grows at its ends without longer keys. */
const HEAD = 8;
const HIGHEST = DIGITS.length ** HEAD - 1;
const KEY = /^[\dA-Za-z]{9,250}$/;

/** The longest key of a position: whoever reaches it gives the rows around the gap new keys. */
const MAX_POSITION_LENGTH = 250;

export const isPosition = (key: unknown): key is string =>
  typeof key === "string" && KEY.test(key) && !key.endsWith("0");

/** A key strictly between two others; null stands for an open end. Throws when the gap is used up. */
export function allocatePositionIdBetween(
  left: string | null,
  right: string | null,
  recordId: string,
): string {
  if (left && left.length > MAX_POSITION_LENGTH)
    throw new Error("Left record PositionId exceeds the allocation limit");
  if (right && right.length > MAX_POSITION_LENGTH)
    throw new Error("Right record PositionId exceeds the allocation limit");

  const middle = middleOf(left, right);
  // what follows the same digits in the right key must stay behind what follows here
  const zeros = right?.startsWith(middle) ? /^0*/.exec(right.slice(middle.length))![0].length : 0;
  const key = `${middle}${"0".repeat(zeros + 1)}${pieceOf(recordId)}V`;

  if (key.length > MAX_POSITION_LENGTH)
    throw new Error("Allocated record PositionId exceeds the allocation limit");
  if (!isPosition(key) || (left !== null && key <= left) || (right !== null && key >= right))
    throw new Error("Unable to allocate a valid record PositionId inside the requested bounds");
  return key;
}

/** Keys for records that come to stand one after another in the same gap. */
export function allocatePositionIds(
  left: string | null,
  right: string | null,
  recordIds: readonly string[],
): string[] {
  const keys = recordIds.map(() => "");
  if (right === null) {
    for (const [index, id] of recordIds.entries())
      keys[index] = allocatePositionIdBetween(index > 0 ? keys[index - 1]! : left, null, id);
  } else if (left === null) {
    for (let index = recordIds.length - 1; index >= 0; index--)
      keys[index] = allocatePositionIdBetween(null, keys[index + 1] || right, recordIds[index]!);
  } else fill(0, recordIds.length, left, right);
  return keys;

  /** The middle one first: one after another would use up the gap after some thousand. */
  function fill(from: number, to: number, before: string, after: string) {
    if (from >= to) return;
    const middle = (from + to) >> 1;
    const key = allocatePositionIdBetween(before, after, recordIds[middle]!);
    keys[middle] = key;
    fill(from, middle, before, key);
    fill(middle + 1, to, key, after);
  }
}

function middleOf(left: string | null, right: string | null): string {
  const low = left === null ? undefined : headOf(left);
  const high = right === null ? undefined : headOf(right);
  if (low === undefined && high === undefined) return headText(Math.floor(HIGHEST / 2));
  if (high === undefined && low! < HIGHEST) return headText(low! + 1);
  if (low === undefined && high! > 1) return headText(high! - 1);
  if (low !== undefined && high !== undefined && high - low > 1)
    return headText(Math.floor((low + high) / 2));
  return digitsBetween(left ?? "", right);
}

/** The shortest digits that lie strictly between two texts of digits; `right` null is beyond all of them. */
function digitsBetween(left: string, right: string | null): string {
  let same = "";
  for (let at = 0; ; at++) {
    const low = at < left.length ? DIGITS.indexOf(left[at]!) : 0;
    const high = right === null ? DIGITS.length : at < right.length ? DIGITS.indexOf(right[at]!) : 0;
    if (high - low > 1) return same + DIGITS[(low + high) >> 1]!;
    same += DIGITS[low]!;
    // from here on anything that lies behind the left one lies before the right one
    if (high > low) right = null;
    if (at > MAX_POSITION_LENGTH) return same;
  }
}

function headOf(key: string): number {
  let value = 0;
  for (let at = 0; at < HEAD; at++)
    value = value * DIGITS.length + Math.max(0, DIGITS.indexOf(key[at] ?? "0"));
  return value;
}

function headText(value: number): string {
  let text = "";
  for (let at = 0; at < HEAD; at++) {
    text = DIGITS[value % DIGITS.length]! + text;
    value = Math.floor(value / DIGITS.length);
  }
  return text;
}

/** The end of an id is its random part. */
const pieceOf = (recordId: string) =>
  recordId
    .replace(/[^\dA-Za-z]/g, "")
    .slice(-12)
    .padStart(12, "0");
