import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { searchedDate } from "#protocol/tables/dateWords.ts";
import type { Source } from "../schema.ts";

type Query = Parameters<Source["query"]>[0];

/** The database as the thread has it, which only reads. */
export interface ReadingSource extends Source {
  /** Rows as lists of their columns: of very many rows these are there several times sooner. */
  lists<Row extends readonly unknown[]>(query: Query): Row[];
  /** Within `work`, queries know the group of each record, by its number, as `group_of(n)`. */
  grouped<Result>(groups: readonly number[], work: () => Result): Result;
  /** Reads several things as they are at one moment. */
  atOnce<Result>(work: () => Result): Result;
}

const STATEMENTS_KEPT = 300;

export function openSource(database: string): ReadingSource {
  const connection = new DatabaseSync(database, { readOnly: true, timeout: 5000 });
  connection.function("folded", { deterministic: true }, (text) =>
    text === null ? null : String(text as string).toLowerCase(),
  );
  connection.function("clock_in", { deterministic: true }, (zone, date) =>
    date === null
      ? null
      : searchedDate(String(date as string), {
          options: { formatting: { timeZone: String(zone as string) } },
        }),
  );
  let groupOf: readonly number[] = [];
  connection.function("group_of", (n) => groupOf[Number(n)] ?? null);
  const prepared = new Map<string, StatementSync>();

  function read(
    { text, values = [] }: { text: string; values?: SQLInputValue[] },
    asLists: boolean,
  ): unknown[] {
    const statement = prepared.get(text) ?? connection.prepare(text);
    prepared.delete(text);
    prepared.set(text, statement);
    if (prepared.size > STATEMENTS_KEPT) prepared.delete(prepared.keys().next().value!);
    statement.setReturnArrays(asLists);
    return statement.all(...values);
  }

  return {
    query: <Row>(query: Query) => read(query, false) as Row[],
    lists: <Row extends readonly unknown[]>(query: Query) => read(query, true) as Row[],
    grouped(groups, work) {
      groupOf = groups;
      try {
        return work();
      } finally {
        groupOf = [];
      }
    },
    atOnce(work) {
      connection.exec("BEGIN");
      try {
        return work();
      } finally {
        connection.exec("COMMIT");
      }
    },
  };
}
