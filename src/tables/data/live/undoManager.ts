import { type Doc, isDeleted, Map as SharedMap, type Transaction, type YEvent } from "yjs";
import { isSameCell } from "#protocol/tables/cells.ts";
import { linksOne } from "#protocol/tables/fieldTypes.ts";
import { LIVE_RECORDS, liveKey } from "#protocol/tables/liveTable.ts";
import type { LinkedRecord, TableField } from "#protocol/tables/model.ts";
import { COLLAB, createUndoMarkerStack, type UndoMarkerStack } from "./undoMarkers.ts";

/** Marks what the person does in this window, and alone can take back. */
export const LOCAL = "local";
/** What marks a change of the document as a step that goes back, or comes again. */
const STEP = "step";

interface Shared {
  markers: UndoMarkerStack;
  /** Begins a change: it belongs to the last one where both have the same `step` or were done by the same `gesture`. */
  begin(step: string, gesture?: string): void;
  /** The last step alone. False when nothing of it is left to go back or come again, since others have written over it. */
  go(direction: "undo" | "redo"): boolean;
  end(): void;
  leases: number;
}

/** What a record holds, by the keys of the document. */
type Content = Readonly<Record<string, unknown>>;

/** What each record held before and after, or only those keys that have changed; null where there was none. */
type Step = ReadonlyMap<string, { before: Content | null; after: Content | null }>;

const managers = new Map<Doc, Shared>();

/** How soon after each other edits of one cell are one step, too. */
const ONE_STEP_MS = 500;

/** The history of a shared table for undoing: one for all who show the document in this window. */
export function acquireTableUndoManager(
  document: Doc,
  fields: () => readonly TableField[],
): Pick<Shared, "markers" | "begin" | "go"> & { release(): void } {
  const shared = managers.get(document) ?? manage(document, fields);
  shared.leases++;
  let isReleased = false;
  return {
    markers: shared.markers,
    begin: shared.begin,
    go: shared.go,
    release() {
      if (isReleased) return;
      isReleased = true;
      shared.leases--;
      if (shared.leases > 0 || managers.get(document) !== shared) return;
      managers.delete(document);
      shared.end();
    },
  };
}

/**
 * Steps are known by what stood in the cells, like those that the server takes back: so they can still go back after the
 * server has written the same words anew, as when a restored version is taken back.
 */
function manage(document: Doc, fields: () => readonly TableField[]): Shared {
  const records = document.getMap<SharedMap<unknown>>(LIVE_RECORDS);
  const markers = createUndoMarkerStack();
  const steps: Record<"undo" | "redo", Step[]> = { undo: [], redo: [] };
  let last: { step: string; gesture: string | undefined; until: number } = {
    step: "",
    gesture: undefined,
    until: 0,
  };
  let taken: Step | undefined;

  const note = (events: readonly YEvent<SharedMap<unknown>>[], transaction: Transaction) => {
    if (transaction.origin === STEP) taken = joined(taken ?? new Map(), stepIn(records, events, transaction));
    if (transaction.origin !== LOCAL) return;
    const step = withLostLinks(records, stepIn(records, events, transaction), fields());
    const isNew = Date.now() >= last.until || steps.undo.length === 0;
    steps.undo.push(isNew ? step : joined(steps.undo.pop()!, step));
    steps.redo = [];
    last.until = Date.now() + ONE_STEP_MS;
    if (isNew) markers.push(COLLAB);
  };
  records.observeDeep(note as never);

  const shared: Shared = {
    markers,
    begin(step, gesture) {
      const isOneGesture = gesture !== undefined && gesture === last.gesture && last.until > 0;
      // its parts may follow each other slowly
      const until = isOneGesture ? Infinity : step === last.step ? last.until : 0;
      last = { step, gesture, until };
    },
    go(direction) {
      const step = steps[direction].pop();
      taken = undefined;
      last.until = 0;
      const [changed, others] = partition(step ?? new Map());
      // records that come bring links, which changes of the other ends would take away again
      for (const part of [changed, others])
        if (part.size > 0) document.transact(() => takeBack(records, part, fields()), STEP);
      if (taken) steps[direction === "undo" ? "redo" : "undo"].push(taken);
      return taken !== undefined;
    },
    end: () => records.unobserveDeep(note as never),
    leases: 0,
  };
  managers.set(document, shared);
  return shared;
}

function stepIn(
  records: SharedMap<SharedMap<unknown>>,
  events: readonly YEvent<SharedMap<unknown>>[],
  transaction: Transaction,
): Step {
  const step = new Map<string, { before: Content | null; after: Content | null }>();
  for (const { target, path, keys } of events)
    if (target === (records as SharedMap<unknown>))
      for (const [id, { oldValue }] of keys)
        step.set(id, {
          before: oldValue instanceof SharedMap ? deletedContent(oldValue, transaction) : null,
          after: records.get(id)?.toJSON() ?? null,
        });
    else
      step.set(String(path[0]), {
        before: Object.fromEntries([...keys].map(([key, { oldValue }]) => [key, oldValue as unknown])),
        after: Object.fromEntries([...keys.keys()].map((key) => [key, target.get(key)])),
      });
  return step;
}

/** What a deleted map held, which by itself says that it is empty. */
const deletedContent = (map: SharedMap<unknown>, { deleteSet }: Transaction): Content =>
  Object.fromEntries(
    [...map._map].flatMap(([key, item]) =>
      isDeleted(deleteSet, item.id) ? [[key, item.content.getContent().at(-1) as unknown]] : [],
    ),
  );

/**
 * Adds lost links to a step. Where a record can be linked by one other alone, whoever had it until now loses it: the
 * server takes it away there, which belongs to this step, too.
 */
function withLostLinks(
  records: SharedMap<SharedMap<unknown>>,
  step: Step,
  fields: readonly TableField[],
): Step {
  let all = step;
  for (const { id: fieldId, field_type, options } of fields) {
    if (field_type !== "link" || !(options.relationship === "OneMany" || options.relationship === "OneOne"))
      continue;
    const key = liveKey(fieldId);
    const taken = [...step].flatMap(([id, { before, after }]) => {
      const had = new Set(linksIn(before?.[key]).map((link) => link.id));
      return linksIn(after?.[key]).flatMap((link) => (had.has(link.id) ? [] : [{ by: id, id: link.id }]));
    });
    if (taken.length === 0) continue;
    // several at once may want the same one: which of them has got it, the server says
    const takers = Map.groupBy(taken, (link) => link.id);
    for (const [holder, record] of records) {
      const links = linksIn(record.get(key));
      const left = links.filter((link) => takers.get(link.id)?.some(({ by }) => by === holder) ?? true);
      if (left.length === links.length) continue;
      const lost = { before: { [key]: links }, after: { [key]: left.length > 0 ? left : undefined } };
      all = joined(all, new Map([[holder, lost]]));
    }
  }
  return all;
}

const linksIn = (value: unknown) => (Array.isArray(value) ? (value as readonly LinkedRecord[]) : []);

/** What changes in records that stay, and those that come or go. */
function partition(step: Step): [Step, Step] {
  const stays = Map.groupBy(step, ([, { before, after }]) => before !== null && after !== null);
  return [new Map(stays.get(true)), new Map(stays.get(false))];
}

/** Two steps as one. */
function joined(first: Step, next: Step): Step {
  const all = new Map(first);
  for (const [id, { before, after }] of next) {
    const earlier = first.get(id);
    all.set(id, {
      before: earlier ? earlier.before && { ...before, ...earlier.before } : before,
      after: after && { ...earlier?.after, ...after },
    });
  }
  return all;
}

/** What others have written since stays. */
function takeBack(records: SharedMap<SharedMap<unknown>>, step: Step, fields: readonly TableField[]): void {
  const linking = new Map(
    fields.flatMap((field) => (field.field_type === "link" ? [[liveKey(field.id), field] as const] : [])),
  );
  for (const [id, { before, after }] of step) {
    const record = records.get(id);
    if (!before) {
      if (record && after) records.delete(id);
    } else if (!after) {
      const cells = Object.entries(before).filter(([, value]) => value !== undefined);
      if (!record) records.set(id, new SharedMap(cells));
    } else if (record instanceof SharedMap)
      for (const key of Object.keys({ ...before, ...after })) {
        const now = record.get(key);
        const field = linking.get(key);
        const isUntouched = isSame(now, after[key]);
        if (isSame(before[key], after[key]) || !(isUntouched || field)) continue;
        const value = isUntouched ? before[key] : linksBefore(field!, now, before[key], after[key]);
        if (isSame(now, value)) continue;
        if (value === undefined) record.delete(key);
        else record.set(key, value);
      }
  }
}

/** The links before a step. Of those that others have changed, too, only those of the step. */
function linksBefore({ options }: TableField, now: unknown, before: unknown, after: unknown): unknown {
  const [present, old, made] = [linksIn(now), linksIn(before), linksIn(after)];
  const isIn = (links: readonly LinkedRecord[]) => (link: LinkedRecord) =>
    links.some(({ id }) => id === link.id);
  const left = [
    ...present.filter((link) => !isIn(made)(link) || isIn(old)(link)),
    ...old.filter((link) => !isIn(made)(link) && !isIn(present)(link)),
  ];
  if (linksOne(options) && left.length > 1) return now;
  return left.length > 0 ? left : undefined;
}

/**
 * Whether two cells hold the same. Of links and files it counts only which ones they are, since their titles and
 * addresses change.
 */
const isSame = (one: unknown, other: unknown) => isSameCell("link", one, other);
