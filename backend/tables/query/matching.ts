/*
 * Finds the records that pass a set of rules and answers with the ids of all of them, but the
 * cells of only the first few. The rules are read as a view's query is, with cells keyed by field
 * name.
 */
import type { ResourceRole } from "#protocol/api/resource.ts";
import type { FilterLogic, FilterRule, TableRecord } from "#protocol/tables/model.ts";
import { readQuestion } from "./asked.ts";
import type { Lists } from "./lists.ts";
import { idsOf, pageRecords } from "./pageRecords.ts";
import { WHOLE } from "./recordList.ts";
import type { ReadingSource } from "./source.ts";

export interface MatchingQuestion {
  tableId: string;
  role: ResourceRole;
  filters: FilterRule[];
  filter_logic: FilterLogic;
}

export interface Matching {
  ids: string[];
  /** The first few, by the names of their fields. */
  samples: TableRecord[];
}

const SAMPLES = 5;

/** All records of a table that match. */
export function findMatching(
  source: ReadingSource,
  lists: Lists,
  { tableId, role, ...rules }: MatchingQuestion,
): Matching {
  const query = { ...rules, field_key_type: "name" as const };
  const asked = readQuestion(source, lists, { tableId, role, view: WHOLE, query });
  // Without sorts, the samples come in the order that people have given the records.
  const ns = lists.of(asked.table, [], asked.where);
  // The ids come as the database returns them, not necessarily in the order of `ns`.
  return {
    ids: [...idsOf(source, asked.table, ns).values()],
    samples: pageRecords(asked, ns.slice(0, SAMPLES), 0),
  };
}
