// Runs in the thread "tables", beside the main one.
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import type { ReaderJobs } from "../../core/reader.ts";
import { findLinkable, type LinkableQuestion } from "../catalog/linkable.ts";
import type { Source } from "../schema.ts";
import { findCells, type SearchQuestion } from "./findCells.ts";
import { createLists } from "./lists.ts";
import { type ListQuestion, recordList } from "./recordList.ts";
import { type StatisticsQuestion, viewStatistics } from "./statistics.ts";
import { type ViewRecordsQuestion, viewRecords } from "./viewRecords.ts";

/** Answers are whole envelopes, which the routes pass on as they are. */
const jobs: ReaderJobs = ({ database }) => {
  const connection = new DatabaseSync(database, { readOnly: true, timeout: 5000 });
  connection.function("folded", { deterministic: true }, (text) =>
    text === null ? null : String(text as string).toLowerCase(),
  );
  const source = createSource(connection);
  const lists = createLists(source);

  const answering =
    <Question>(work: (question: Question) => unknown) =>
    (question: Question): Uint8Array => {
      // all that one question reads is of one moment
      connection.exec("BEGIN");
      try {
        return new TextEncoder().encode(JSON.stringify({ success: true, data: work(question) }));
      } finally {
        connection.exec("COMMIT");
      }
    };

  return {
    linkable: answering((question: LinkableQuestion) => findLinkable(source, question)),
    findCells: answering((question: SearchQuestion) => findCells(source, lists, question)),
    recordList: answering((question: ListQuestion) => recordList(source, lists, question)),
    viewRecords: answering((question: ViewRecordsQuestion) => viewRecords(source, lists, question)),
    viewStatistics: answering((question: StatisticsQuestion) => viewStatistics(source, lists, question)),
  };
};
export default jobs;

const STATEMENTS_KEPT = 300;

function createSource(connection: DatabaseSync): Source {
  const prepared = new Map<string, StatementSync>();
  return {
    query<Row>({ text, values = [] }: { text: string; values?: SQLInputValue[] }) {
      const statement = prepared.get(text) ?? connection.prepare(text);
      prepared.delete(text);
      prepared.set(text, statement);
      if (prepared.size > STATEMENTS_KEPT) prepared.delete(prepared.keys().next().value!);
      return statement.all(...values) as Row[];
    },
  };
}
