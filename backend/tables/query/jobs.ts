// Runs in the thread "tables", beside the main one.
import { sortKey } from "#protocol/tables/sortKey.ts";
import type { ReaderJobs } from "../../core/reader.ts";
import { findLinkable, type LinkableQuestion } from "../catalog/linkable.ts";
import { type HistoryQuestion, historyPage } from "../history/entries.ts";
import { type ChangedQuestion, changedRecords } from "../history/past.ts";
import { type LinksQuestion, pastLinks } from "../history/pastLinks.ts";
import {
  recordSnapshot,
  type RecordSnapshotQuestion,
  type SnapshotQuestion,
  tableSnapshot,
} from "../history/snapshots.ts";
import { findCells, type SearchQuestion } from "./findCells.ts";
import { type ListedQuestion, listRecords } from "./listed.ts";
import { createLists } from "./lists.ts";
import { findMatching, type MatchingQuestion } from "./matching.ts";
import { type ListQuestion, recordList } from "./recordList.ts";
import { openSource } from "./source.ts";
import { createStatistics, type StatisticsQuestion } from "./statistics.ts";
import { type ViewRecordsQuestion, viewRecords } from "./viewRecords.ts";

/** Answers are whole envelopes, which the routes pass on as they are. */
const jobs: ReaderJobs = ({ database }) => {
  // One source and one set of lists serve all jobs here, so that a list sorted for one question
  // can be used again for the next, as long as the table's version is the same.
  const source = openSource(database);
  const lists = createLists(source);
  const statistics = createStatistics(source, lists);
  // the first Chinese text takes long: better before somebody waits for it
  setImmediate(() => sortKey("中"));

  const answering =
    <Question>(work: (question: Question) => unknown) =>
    (question: Question): Uint8Array => {
      // The work has to return its result directly: a promise would be written into the JSON as an
      // empty object.
      const data = source.atOnce(() => work(question));
      // The bytes go out as they are, so the envelope has to be complete here.
      return new TextEncoder().encode(JSON.stringify({ success: true, data }));
    };

  // The keys are the names by which jobs are asked for, as `listedNumbers` asks for "listed":
  // renaming one breaks whoever asks.
  return {
    changedRecords: answering((question: ChangedQuestion) => changedRecords(source, question)),
    history: answering((question: HistoryQuestion) => historyPage(source, question)),
    pastLinks: answering((question: LinksQuestion) => pastLinks(source, question)),
    recordSnapshot: answering((question: RecordSnapshotQuestion) => recordSnapshot(source, question)),
    tableSnapshot: answering((question: SnapshotQuestion) => tableSnapshot(source, question)),
    linkable: answering((question: LinkableQuestion) => findLinkable(source, question)),
    findCells: answering((question: SearchQuestion) => findCells(source, lists, question)),
    // Goes without the envelope, because `listRecords` already gives bytes: four for each record
    // number, so 12 for three records. `listedNumbers` lays an `Int32Array` over them again, which
    // JSON around them would break.
    listed: (question: ListedQuestion) => source.atOnce(() => listRecords(source, lists, question)),
    matching: answering((question: MatchingQuestion) => findMatching(source, lists, question)),
    recordList: answering((question: ListQuestion) => recordList(source, lists, question)),
    viewRecords: answering((question: ViewRecordsQuestion) => viewRecords(source, lists, question)),
    viewStatistics: answering((question: StatisticsQuestion) => statistics(question)),
  };
};
export default jobs;
