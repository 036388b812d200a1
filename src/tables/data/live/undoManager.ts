import { type Doc, isDeleted, Map as SharedMap, type Transaction, type YEvent } from "yjs";
import { isSameCell } from "#protocol/tables/cells.ts";
import { LIVE_RECORDS } from "#protocol/tables/liveTable.ts";
import { COLLAB, createUndoMarkerStack, type UndoMarkerStack } from "./undoMarkers.ts";

/** By this the document knows what the person does in this window, and alone can take back. */
export const LOCAL = "local";
/** Steps that go back, or come again. */
const STEP = "step";

interface Shared {
  markers: UndoMarkerStack;
  /** Before each change: it belongs to the last one where both have the same `step` or were done by the same `gesture`. */
  begin(step: string, gesture?: string): void;
  /** The last step alone. False when nothing of it is left to go back or come again, since others have written over it. */
  go(direction: "undo" | "redo"): boolean;
  end(): void;
  leases: number;
}

/** What a record holds, by the keys of the document. */
type Content = Readonly<Record<string, unknown>>;

/** By record: what it held before and after, or only those keys that have changed; null where there was none. */
type Step = ReadonlyMap<string, { before: Content | null; after: Content | null }>;

const managers = new Map<Doc, Shared>();

/** Edits of one cell within half a second are one step, too. */
const ONE_STEP_MS = 500;

/** One for all who show the document in this window. */
export function acquireTableUndoManager(
  document: Doc,
): Pick<Shared, "markers" | "begin" | "go"> & { release(): void } {
  const shared = managers.get(document) ?? manage(document);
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
function manage(document: Doc): Shared {
  const records = document.getMap<SharedMap<unknown>>(LIVE_RECORDS);
  const markers = createUndoMarkerStack();
  const steps: Record<"undo" | "redo", Step[]> = { undo: [], redo: [] };
  let last = { step: "", gesture: "", at: 0 };
  let taken: Step | undefined;

  const note = (events: readonly YEvent<SharedMap<unknown>>[], transaction: Transaction) => {
    if (transaction.origin === STEP) taken = stepIn(records, events, transaction);
    if (transaction.origin !== LOCAL) return;
    const step = stepIn(records, events, transaction);
    const isNew = Date.now() - last.at >= ONE_STEP_MS || steps.undo.length === 0;
    steps.undo.push(isNew ? step : joined(steps.undo.pop()!, step));
    steps.redo = [];
    last.at = Date.now();
    if (isNew) markers.push(COLLAB);
  };
  records.observeDeep(note as never);

  const shared: Shared = {
    markers,
    begin(step, gesture = step) {
      const belongs = step === last.step || gesture === last.gesture;
      last = { step, gesture, at: belongs ? last.at : 0 };
    },
    go(direction) {
      const step = steps[direction].pop();
      taken = undefined;
      last.at = 0;
      if (step) document.transact(() => takeBack(records, step), STEP);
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

/** By itself a deleted map says that it is empty. */
const deletedContent = (map: SharedMap<unknown>, { deleteSet }: Transaction): Content =>
  Object.fromEntries(
    [...map._map].flatMap(([key, item]) =>
      isDeleted(deleteSet, item.id) ? [[key, item.content.getContent().at(-1) as unknown]] : [],
    ),
  );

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
function takeBack(records: SharedMap<SharedMap<unknown>>, step: Step): void {
  for (const [id, { before, after }] of step) {
    const record = records.get(id);
    if (!before) {
      if (record && after) records.delete(id);
    } else if (!after) {
      const cells = Object.entries(before).filter(([, value]) => value !== undefined);
      if (!record) records.set(id, new SharedMap(cells));
    } else if (record instanceof SharedMap)
      for (const key of Object.keys({ ...before, ...after })) {
        if (!isSame(record.get(key), after[key]) || isSame(before[key], after[key])) continue;
        if (before[key] === undefined) record.delete(key);
        else record.set(key, before[key]);
      }
  }
}

/** For cells of every type: of links and files only which ones they are, since their titles and addresses change. */
const isSame = (one: unknown, other: unknown) => isSameCell("link", one, other);
