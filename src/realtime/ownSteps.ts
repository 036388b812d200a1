import {
  AbstractType,
  ContentType,
  getItem,
  isDeleted,
  Item,
  iterateDeletedStructs,
  Map as SharedMap,
  type Transaction,
  type UndoManager,
} from "yjs";

type Step = NonNullable<ReturnType<UndoManager["undo"]>>;

/**
 * Takes back the last step of this person, or does it again; null when there is none. What others have done since stays.
 * By itself the manager would leave nothing at all in a field that somebody else changed at the same moment, also in one of
 * something that was deleted and comes back.
 */
export function takeStep(manager: UndoManager, way: "undo" | "redo"): Step | null {
  let step: Step | null = null;
  manager.doc.transact((transaction) => {
    step = besideOthers(() => manager[way]());
    if (step) refill(transaction, step);
    // what was refilled belongs to the same step on the way back
    manager[way === "undo" ? "undoing" : "redoing"] = true;
  }, manager);
  manager.undoing = manager.redoing = false;
  return step;
}

/**
 * What the manager brings back into a list that has itself come back may get the same neighbour on both sides, and each
 * window then puts it elsewhere. So it goes right behind the one on its left.
 */
function besideOthers<Result>(bringBack: () => Result): Result {
  const { prototype } = Item;
  const { integrate } = prototype;
  prototype.integrate = function (this: Item, transaction, offset) {
    if (this.parentSub === null) {
      this.right = this.left ? this.left.right : (this.parent as AbstractType<unknown>)._start;
      this.rightOrigin = this.right && this.right.id;
    }
    Reflect.apply(integrate, this, [transaction, offset]);
  };
  try {
    return bringBack();
  } finally {
    prototype.integrate = integrate;
  }
}

/** Gives fields that are gone now the value that they had before the step. */
function refill(transaction: Transaction, { deletions, insertions }: Step): void {
  const lost = new Array<() => void>();
  const changed: ReadonlyMap<unknown, ReadonlySet<string | null>> = transaction.changed;
  iterateDeletedStructs(transaction, deletions, (item) => {
    if (!(item instanceof Item) || item.parentSub === null || isDeleted(insertions, item.id)) return;
    const key = item.parentSub;
    const map = mapNow(transaction, item.parent);
    if (!map || map.has(key) || !(isNew(transaction, map) || changed.get(map)?.has(key))) return;
    const value: unknown = item.content.getContent().at(-1);
    if (value !== undefined && !(value instanceof AbstractType)) lost.push(() => map.set(key, value));
  });
  for (const set of lost) set();
}

/** The map as it stands in the document now. What was deleted and came back is another one since. */
function mapNow({ doc }: Transaction, parent: Item["parent"]): SharedMap<unknown> | undefined {
  if (!(parent instanceof SharedMap)) return undefined;
  let place = parent._item;
  while (place?.redone) place = getItem(doc.store, place.redone) as Item;
  if (!place) return parent;
  const now = !place.deleted && place.content instanceof ContentType && place.content.type;
  return now instanceof SharedMap ? now : undefined;
}

function isNew({ beforeState }: Transaction, { _item: item }: SharedMap<unknown>): boolean {
  return item !== null && item.id.clock >= (beforeState.get(item.id.client) ?? 0);
}
