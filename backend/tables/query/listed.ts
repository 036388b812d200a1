import { type Asked, readQuestion, type ViewQuestion } from "./asked.ts";
import type { Lists } from "./lists.ts";
import { numbersOf } from "./pageRecords.ts";
import type { ReadingSource } from "./source.ts";
import { join } from "./where.ts";

export interface ListedQuestion extends ViewQuestion {
  /** The only records to list, whatever the rules say, in the order of the view. */
  recordIds?: readonly string[] | undefined;
}

/** The numbers of all records that a view shows, as an `Int32Array`: for what goes through very many. */
export function listRecords(
  source: ReadingSource,
  lists: Lists,
  { recordIds, ...question }: ListedQuestion,
): Uint8Array {
  const asked = readQuestion(source, lists, question);
  return new Uint8Array(Int32Array.from(recordIds ? chosen(asked, recordIds) : listOf(asked)).buffer);
}

const listOf = ({ lists, table, groups, sorts, where }: Asked, condition = where) =>
  lists.of(table, [...groups, ...sorts], condition);

function chosen(asked: Asked, recordIds: readonly string[]): number[] {
  const numbers = new Set(numbersOf(asked.source, asked.table, recordIds));
  return listOf(asked, join([], "and")).filter((n) => numbers.has(n));
}
