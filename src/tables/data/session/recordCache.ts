import type { Cells, TableRecord } from "#protocol/tables/model.ts";
import type { RecordCache } from "../types.ts";

/** Records as the server has them, and over these what was changed here. */
export interface Records extends RecordCache {
  /** A record as the server has it. */
  stored(id: string): TableRecord | undefined;
  /** Keeps those that somebody shows, unless they are older than the held ones. Answers what has changed. */
  take(records: readonly TableRecord[]): RecordChanges;
  remove(ids: readonly string[]): void;
  /** Forgets versions, so that whatever comes next counts as newer. */
  forgetVersions(): void;
  /** Tells that these records look different, as something was changed here. */
  touch(ids: Iterable<string>): void;
  /** Keeps records for whoever shows them. */
  hold(): RecordHold;
  clear(): void;
}

/**
 * The fields whose cells differ now, by record id; null for a record that wasn't here, whose cells nobody can compare.
 */
export type RecordChanges = ReadonlyMap<string, ReadonlySet<string> | null>;

export interface RecordHold {
  add(ids: Iterable<string>): void;
  drop(ids: Iterable<string>): void;
  end(): void;
}

export function createRecords(
  overlay: (id: string, stored?: TableRecord) => TableRecord | undefined,
): Records {
  const stored = new Map<string, TableRecord>();
  /** The records with the changes on top, made at the first reading. */
  const shown = new Map<string, TableRecord | undefined>();
  const holds = new Map<string, number>();
  const listeners = new Set<(ids: ReadonlySet<string>) => void>();

  function tell(ids: ReadonlySet<string>): void {
    if (ids.size === 0) return;
    for (const id of ids) shown.delete(id);
    for (const listener of listeners) listener(ids);
  }

  function release(id: string): void {
    const left = (holds.get(id) ?? 1) - 1;
    if (left > 0) {
      holds.set(id, left);
      return;
    }
    holds.delete(id);
    stored.delete(id);
    shown.delete(id);
  }

  return {
    get(id) {
      if (!shown.has(id)) {
        const record = overlay(id, stored.get(id));
        if (!record) return undefined;
        shown.set(id, record);
      }
      return shown.get(id);
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    stored: (id) => stored.get(id),
    take(records) {
      const changes = new Map<string, ReadonlySet<string> | null>();
      const told = new Set<string>();
      for (const record of records) {
        if (!holds.has(record.id)) {
          changes.set(record.id, null);
          continue;
        }
        const held = stored.get(record.id);
        if (held && held.version > record.version) continue;
        stored.set(record.id, record);
        const changed = held ? changedFields(held.fields, record.fields) : null;
        if (changed?.size === 0 && held!.version === record.version) continue;
        changes.set(record.id, changed);
        told.add(record.id);
      }
      tell(told);
      return changes;
    },
    remove(ids) {
      const gone = ids.filter((id) => stored.delete(id));
      tell(new Set(gone));
    },
    forgetVersions() {
      for (const [id, record] of stored) stored.set(id, { ...record, version: 0 });
    },
    touch: (ids) => tell(new Set(ids)),
    hold() {
      const own = new Map<string, number>();
      return {
        add(ids) {
          for (const id of ids) {
            own.set(id, (own.get(id) ?? 0) + 1);
            holds.set(id, (holds.get(id) ?? 0) + 1);
          }
        },
        drop(ids) {
          for (const id of ids) {
            const count = own.get(id);
            if (!count) continue;
            if (count > 1) own.set(id, count - 1);
            else own.delete(id);
            release(id);
          }
        },
        end() {
          for (const [id, count] of own) for (let left = count; left > 0; left--) release(id);
          own.clear();
        },
      };
    },
    clear() {
      const ids = new Set(stored.keys());
      stored.clear();
      tell(ids);
    },
  };
}

/** Cells come anew with each answer: equal ones are told by their content. */
function changedFields(before: Cells, after: Cells): ReadonlySet<string> {
  const changed = new Set<string>();
  for (const fieldId of new Set([...Object.keys(before), ...Object.keys(after)]))
    if (!isSameValue(before[fieldId], after[fieldId])) changed.add(fieldId);
  return changed;
}

function isSameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one ?? null, other ?? null)) return true;
  return (
    typeof one === "object" && typeof other === "object" && JSON.stringify(one) === JSON.stringify(other)
  );
}
