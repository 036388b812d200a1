import { linksOne } from "#protocol/tables/fieldTypes.ts";
import type { StoredField } from "../fields.ts";
import { type DeletedRecord, type HistoryRow, linkedIds, RECORD, type RecordHistory } from "./history.ts";

/** What happened to one record, in its order. */
export type Steps = readonly { action: HistoryRow["action"]; changes: RecordHistory; no: number }[];

/** Whether two records were linked before the first of some steps, and after the last. */
interface LinkSteps {
  before: boolean;
  after: boolean;
}

interface LinksBack {
  ids: string[];
  /** Whether somebody else has changed one of the links since: it stays as it is. */
  hasOthers: boolean;
}

/**
 * How links go back, with what else happened to these records of a table. Each has two ends, and stands in the history of
 * whichever record somebody wrote into: taken back cell by cell, one end would undo the other.
 */
export function planLinksBack(fields: readonly StoredField[], byRecord: ReadonlyMap<string, Steps>) {
  const links = fields.filter(({ link }) => link !== null);
  const ends = new Map<string, Map<string, LinkSteps>>();
  const steps = [...byRecord].flatMap(([id, own]) => own.map((step) => ({ ...step, id })));
  for (const { id, changes } of steps.sort((one, other) => one.no - other.no)) {
    for (const field of links) {
      const change = changes[field.id];
      if (!change) continue;
      const [before, after] = change.map(linkedIds) as [string[], string[]];
      for (const other of before) if (!after.includes(other)) note(field, id, other, false);
      for (const other of after) if (!before.includes(other)) note(field, id, other, true);
    }
    const { links: into = {} } = (changes[RECORD]?.[0] ?? {}) as Partial<DeletedRecord>;
    for (const field of links) for (const other of into[field.id] ?? []) note(field, other, id, false);
  }

  return {
    /** Whether a link was added by these steps. */
    wasAdded: (field: StoredField, recordId: string, other: string) =>
      ends.get(keyOf(field.id, recordId))?.get(other)?.before === false,

    /** The links to take back for a record that is there, with these links now. */
    standing(field: StoredField, recordId: string, now: unknown): LinksBack {
      const ids = new Set(linkedIds(now));
      let hasOthers = false;
      for (const [other, { before, after }] of ends.get(keyOf(field.id, recordId)) ?? []) {
        if (ids.has(other) !== after) hasOthers ||= before !== ids.has(other);
        else if (before) ids.add(other);
        else ids.delete(other);
      }
      return linksOne(field.options) && ids.size > 1
        ? { ids: linkedIds(now), hasOthers: true }
        : { ids: [...ids], hasOthers };
    },

    /** The links of a record that comes back, and had these before its own first step. */
    returning(field: StoredField, recordId: string, own: unknown): string[] {
      const ids = new Set(linkedIds(own));
      for (const [other, { before }] of ends.get(keyOf(field.id, recordId)) ?? [])
        if (before) ids.add(other);
        else ids.delete(other);
      return [...ids];
    },
  };

  function note(field: StoredField, id: string, other: string, isLinked: boolean) {
    noteEnd(field.id, id, other, isLinked);
    const counterpart = links.find((one) => one.id === field.options.symmetricFieldId);
    if (counterpart) noteEnd(counterpart.id, other, id, isLinked);
  }

  function noteEnd(fieldId: string, id: string, other: string, isLinked: boolean) {
    const key = keyOf(fieldId, id);
    const others = ends.get(key) ?? new Map<string, LinkSteps>();
    ends.set(key, others);
    // the links with which a record is made stand nowhere
    const before = !isLinked && !wasMade(id) && !wasMade(other);
    others.set(other, { before: others.get(other)?.before ?? before, after: isLinked });
  }

  function wasMade(id: string): boolean {
    return byRecord.get(id)?.[0]?.action === "create";
  }
}

const keyOf = (fieldId: string, recordId: string) => `${fieldId} ${recordId}`;
