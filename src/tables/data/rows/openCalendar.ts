/*
 * Serves the records of the days in sight, read page by page as one content, with local creations
 * and removals laid over them. `see` sets the range, which becomes part of the question's key, so
 * that another range leads to another reading. What is placed is kept until the contents tell of a
 * change, then worked out again on demand.
 */
import type {
  CalendarOccurrence,
  ViewRecordsMetadata,
  ViewRecordsQuery,
  ViewRecordsResponse,
} from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableRecord } from "#protocol/tables/model.ts";
import type { CalendarContent, ViewCalendar } from "../types.ts";
import { type Contents, type ContentSource, createContents, type ReadContent } from "./contents.ts";

type OpenCalendar = ViewCalendar & Omit<Contents<CalendarContent>, "content">;

export function openCalendar({ page, placements, query, ...source }: ContentSource): OpenCalendar {
  /** The days in sight; empty while nobody looks. */
  let range = "";
  let content: CalendarContent | undefined;
  const contents = createContents<CalendarContent>({
    ...source,
    query() {
      // Without a range there is no question, and the contents drop what they have.
      const asked = range ? query() : null;
      return asked && { ...asked, key: `${range} ${asked.key}` };
    },
    read: (asked, soFar) =>
      readCalendar((part) => page(asked.viewId, { ...asked.query, ...part }), range, soFar),
  });
  contents.subscribe(() => (content = undefined));

  /** The calendar's records, with what was made and removed here since they were read. */
  function place(): CalendarContent | undefined {
    const read = contents.content;
    if (!read) return undefined;
    const ids = new Set(read.ids);
    for (const { kind, ids: changed, version } of placements())
      if (version !== null && version <= contents.version) continue;
      else if (kind === "create") changed.forEach((id) => ids.add(id));
      else if (kind === "remove") changed.forEach((id) => ids.delete(id));
    return { ...read, ids: [...ids] };
  }

  return {
    ...contents,
    get version() {
      return contents.version;
    },
    get content() {
      return (content ??= place());
    },
    see(next) {
      if (next === range) return;
      range = next;
      contents.refresh();
    },
  };
}

/**
 * Most records that are read for a calendar: nobody reads more in a month, and the person is told how many there are.
 */
const MOST_RECORDS = 5_000;

/** All records with days in the range. */
async function readCalendar(
  ask: (query: ViewRecordsQuery) => Promise<ViewRecordsResponse>,
  range: string,
  soFar: (part: ReadContent<CalendarContent>) => void,
): Promise<ReadContent<CalendarContent>> {
  // Occurrences that share a record's id leave one entry, so there may be fewer ids than
  // occurrences.
  const records = new Map<string, TableRecord>();
  let metadata: ViewRecordsMetadata = {};
  // Lets the first page be asked for before any total is known.
  let total = Infinity;
  let latest_version = 0;
  const read = (): ReadContent<CalendarContent> => ({
    content: { ids: [...records.keys()], range, total, metadata },
    records: [...records.values()],
    latest_version,
  });
  // With pages of 500 and a total of 1,200, page 3 is read as 1,000 is below the total, and page 4
  // is not as 1,500 isn't.
  for (let page = 1; (page - 1) * TABLE_LIMITS.page < Math.min(total, MOST_RECORDS); page++) {
    // Only a reading that needs a second page shows a part first.
    if (page === 2) soFar(read());
    const answer = await ask({ date_range: range, page, page_size: TABLE_LIMITS.page });
    for (const { record } of answer.records as readonly CalendarOccurrence[]) records.set(record.id, record);
    // The first page's version is kept: changes made while later pages come still count as newer
    // and stay laid over the content.
    if (page === 1) ({ metadata = {}, latest_version } = answer);
    total = answer.matched_total ?? answer.total;
  }
  return read();
}
