import { detectSingleMove } from "#protocol/slides/diff.ts";
import { fieldsLeftBy } from "#protocol/slides/madeOf.ts";
import type { SlidePage, SlideTableCell } from "#protocol/slides/model.ts";
import { withPageLinks } from "#protocol/slides/pageLinks.ts";
import { isSame } from "#protocol/slides/same.ts";
import { isRecord } from "#protocol/values.ts";
import { mergeCellWords, mergeHtml, mergePlain } from "../text/mergeWords.ts";

interface Merged {
  pages: SlidePage[];
  /** Own pages of which something had to give way. */
  left: SlidePage[];
}

/**
 * Puts together what two people have made of the same deck since `common`: what one of them has changed is as they want it,
 * texts have the words of both, and all else that both have changed is as in `theirs`. Without `common` nobody knows who did.
 */
export function mergePages(
  theirs: readonly SlidePage[],
  own: readonly SlidePage[],
  common: readonly SlidePage[] | null,
): Merged {
  if (common && isSame(theirs, common)) return { pages: [...own], left: [] };
  const all = [common ?? [], theirs, own];
  // where pages have come, gone or moved, texts name them by other numbers, which nobody has written
  const hasMoved = all.some((pages) => !isSame(idsOf(pages), idsOf(theirs)));
  const order = [...mapOf(all.flat()).values()];
  const [before, other, mine] = hasMoved ? all.map((pages) => withPageLinks(pages, pages, order)) : all;
  const lost = new Set<string>();
  const merged = mergeParts(before!, other!, mine!, {
    merge(old, page, changed) {
      if (!old) lost.add(page.id);
      return old ? mergeFields(old, page, changed, () => lost.add(page.id)) : page;
    },
    lose: ({ id }) => lost.add(id),
  });
  const pages = hasMoved ? withPageLinks(order, merged) : merged;
  return { pages, left: own.filter(({ id }) => lost.has(id)) };
}

// ---- Lists of things with ids: pages, elements, animations, rows

interface Part {
  readonly id: string;
}

interface Merging<Of extends Part> {
  /** Called for what both have, each in another way; `before` is missing where both are new. */
  merge(before: Of | undefined, theirs: Of, own: Of): Of;
  /** Called for what one has changed, and the other deleted. */
  lose(own: Of): void;
}

function mergeParts<Of extends Part>(
  common: readonly Of[],
  theirs: readonly Of[],
  own: readonly Of[],
  { merge, lose }: Merging<Of>,
): Of[] {
  const [before, mine, merged] = [mapOf(common), mapOf(own), mapOf(theirs)];
  for (const [id, part] of merged) {
    const [old, changed] = [before.get(id), mine.get(id)];
    if (!changed && old && isSame(old, part)) merged.delete(id);
    if (!changed || isSame(changed, old) || isSame(changed, part)) continue;
    merged.set(id, isSame(part, old) ? changed : merge(old, part, changed));
  }
  for (const [id, part] of mine) {
    const old = before.get(id);
    if (!old && !merged.has(id)) merged.set(id, part);
    else if (!merged.has(id) && !isSame(old, part)) lose(part);
  }
  const order = mergeOrders(idsOf(common), idsOf(theirs), idsOf(own));
  return order.flatMap((id) => merged.get(id) ?? []);
}

const mapOf = <Of extends Part>(parts: readonly Of[]) => new Map(parts.map((part) => [part.id, part]));
const idsOf = (parts: readonly Part[]) => parts.map(({ id }) => id);

/** All ids of both. What one of them has moved is where they want it. */
function mergeOrders(common: readonly string[], theirs: readonly string[], own: readonly string[]): string[] {
  const [inTheirs, inOwn] = [new Set(theirs), new Set(own)];
  const stayed = new Set(common.filter((id) => inTheirs.has(id) && inOwn.has(id)));
  const [before, now, mine] = [common, theirs, own].map((ids) => ids.filter((id) => stayed.has(id)));
  const [theirMove, ownMove] = [now!, mine!].map((ids) => detectSingleMove(before!, ids));
  const order = isSame(now, before) ? [...own] : [...theirs];
  if (theirMove && ownMove && theirMove.itemId !== ownMove.itemId) {
    order.splice(order.indexOf(ownMove.itemId), 1);
    order.splice(order.indexOf(ownMove.beforeId ?? "") + 1, 0, ownMove.itemId);
  }
  // what this order lacks stands behind what it followed
  for (const ids of [theirs, own])
    for (const [at, id] of ids.entries())
      if (!order.includes(id)) order.splice(order.indexOf(ids[at - 1] ?? "") + 1, 0, id);
  return order;
}

// ---- What is in them

type Fields = Readonly<Record<string, unknown>>;

function mergeFields<Of extends object>(common: Of, theirs: Of, own: Of, lose: () => void): Of {
  const [before, other, mine] = [common, theirs, own] as [Fields, Fields, Fields];
  const names = [...new Set([before, other, mine].flatMap((fields) => Object.keys(fields)))];
  const theirChanges = names.filter((name) => !isSame(other[name], before[name]));
  // what was made of a field that they have changed goes with that
  const bound = fieldsLeftBy(Object.fromEntries(theirChanges.map((name) => [name, other[name]])), mine);
  const merged = names.map((name) => [
    name,
    bound.includes(name) ? other[name] : mergeValues(name, before[name], other[name], mine[name], lose),
  ]);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as Of;
}

function mergeValues(
  name: string,
  before: unknown,
  other: unknown,
  mine: unknown,
  lose: () => void,
): unknown {
  if (isSame(mine, before) || isSame(mine, other)) return other;
  if (isSame(other, before)) return mine;
  if (typeof other === "string" && typeof mine === "string" && WORDS[name])
    return WORDS[name](typeof before === "string" ? before : "", other, mine);
  if (isRecord(other) && isRecord(mine))
    return mergeFields(isRecord(before) ? before : {}, other, mine, lose);
  const merge = (old: Part | undefined, each: Part, changed: Part) =>
    mergeFields(old ?? each, each, changed, lose);
  if (isParts(before) && isParts(other) && isParts(mine))
    return mergeParts(before, other, mine, { merge, lose });
  const rows = isRows(before) && isRows(other) && isRows(mine) && mergeRows(before, other, mine, lose);
  if (rows) return rows;
  lose();
  return other;
}

const WORDS: Partial<Record<string, typeof mergeHtml>> = { content: mergeHtml, remark: mergePlain };

const isParts = (value: unknown): value is readonly Part[] =>
  Array.isArray(value) && value.every((part) => isRecord(part) && typeof part["id"] === "string");

type Row = readonly SlideTableCell[];

const isRows = (value: unknown): value is readonly Row[] =>
  Array.isArray(value) && value.length > 0 && value.every((row) => isParts(row) && row.length > 0);

/** A table's cells; nothing where one has changed its rows, the other its columns, and no table comes of both. */
function mergeRows(
  common: readonly Row[],
  theirs: readonly Row[],
  own: readonly Row[],
  lose: () => void,
): Row[] | undefined {
  // a row is the one with which it shares a cell
  const rowOf = new Map(common.flatMap((row) => row.map(({ id }) => [id, row[0]!.id])));
  const named = (rows: readonly Row[]) =>
    rows.map((cells) => ({ id: cells.map(({ id }) => rowOf.get(id)).find(Boolean) ?? cells[0]!.id, cells }));
  const merged = mergeParts(named(common), named(theirs), named(own), {
    merge: (old, { id, cells }, changed) => ({
      id,
      cells: mergeParts(old?.cells ?? cells, cells, changed.cells, {
        merge: (before, other, mine) => mergeCells(before ?? other, other, mine, lose),
        lose,
      }),
    }),
    lose,
  }).map(({ cells }) => cells);
  return merged.every((row) => row.length === merged[0]!.length) ? merged : undefined;
}

function mergeCells(common: SlideTableCell, theirs: SlideTableCell, own: SlideTableCell, lose: () => void) {
  const [before, other, mine] = [common, theirs, own].map(
    ({ text: _text, richText: _html, ...rest }) => rest,
  );
  return { ...mergeFields(before!, other!, mine!, lose), ...mergeCellWords(common, theirs, own) };
}
