/**
 * The server counts the rows of a view in places. What shows differs from that: groups are folded, rows were made or
 * removed here, others hang below open ones. This says which row shows what.
 */
export interface RowLayout {
  readonly count: number;
  /** What stands in this row; nothing beyond the last one. */
  at(row: number): { place: number } | { id: string } | undefined;
  /** The row of a place; nothing for one that doesn't show. */
  rowOf(place: number): number | undefined;
  /** How many rows show before a place; those that end what lies before it belong to that. */
  rowsBefore(place: number): number;
  /** Rows that stand in no place. */
  readonly extra: ReadonlyMap<string, number>;
  /** Places between two rows, both included, as stretches, and what stands between them. */
  between(from: number, to: number): ({ from: number; to: number } | { ids: readonly string[] })[];
}

export interface LayoutRules {
  places: number;
  /** Hidden rows, from one place up to another, which still shows. In any order; they may overlap. */
  hidden: readonly (readonly [from: number, to: number])[];
  inserted: readonly InsertedRows[];
}

export interface InsertedRows {
  /** The place before which the rows stand. */
  place: number;
  /** Whether the rows belong to what lies before, such as the group that ends there. */
  isEnd: boolean;
  ids: readonly string[];
}

interface Stretch {
  /** The first one. */
  row: number;
  length: number;
  place: number;
  order: Order;
  ids: readonly string[] | null;
}

/** What stands at the same place: the end of what was before, then what comes before it, then the place itself. */
type Order = 0 | 1 | 2;

export function layRows({ places, hidden, inserted }: LayoutRules): RowLayout {
  const stretches: Stretch[] = [];
  let row = 0;
  const add = (place: number, order: Order, length: number, ids: readonly string[] | null) => {
    if (length <= 0) return;
    stretches.push({ row, length, place, order, ids });
    row += length;
  };

  const gaps = hidden.filter(([from, to]) => to > from).sort(([one], [other]) => one - other);
  let gap = 0;
  let next = 0;
  /** Adds rows up to a place, which doesn't come along. */
  const addPlaces = (until: number) => {
    while (next < until) {
      const [from, to] = gaps[gap] ?? [places, places];
      if (to <= next && gap < gaps.length) gap++;
      else if (from <= next && gap < gaps.length) {
        if (to > until) {
          next = until;
          return;
        }
        next = to;
        gap++;
      } else {
        const end = Math.min(until, from);
        add(next, 2, end - next, null);
        next = end;
      }
    }
  };

  const extra = new Map<string, number>();
  const insertions = inserted.toSorted(
    (one, other) => one.place - other.place || Number(other.isEnd) - Number(one.isEnd),
  );
  for (const { place, isEnd, ids } of insertions) {
    addPlaces(Math.min(place, places));
    for (const [index, id] of ids.entries()) extra.set(id, row + index);
    add(place, isEnd ? 0 : 1, ids.length, ids);
  }
  addPlaces(places);

  /** The last stretch that begins before this point. */
  function before(place: number, order: Order): Stretch | undefined {
    let low = 0;
    let high = stretches.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      const stretch = stretches[middle]!;
      if (stretch.place < place || (stretch.place === place && stretch.order < order)) low = middle + 1;
      else high = middle;
    }
    return stretches[low - 1];
  }

  function indexOf(searched: number): number {
    let low = 0;
    let high = stretches.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (stretches[middle]!.row <= searched) low = middle + 1;
      else high = middle;
    }
    return low - 1;
  }

  return {
    count: row,
    extra,
    at(searched) {
      const stretch = stretches[indexOf(searched)];
      const index = searched - (stretch?.row ?? 0);
      if (!stretch || index < 0 || index >= stretch.length) return undefined;
      return stretch.ids ? { id: stretch.ids[index]! } : { place: stretch.place + index };
    },
    rowOf(place) {
      const stretch = before(place + 1, 0);
      if (!stretch || stretch.ids || place < stretch.place || place >= stretch.place + stretch.length)
        return undefined;
      return stretch.row + place - stretch.place;
    },
    rowsBefore(place) {
      const stretch = before(place, 1);
      if (!stretch) return 0;
      return stretch.row + (stretch.ids ? stretch.length : Math.min(stretch.length, place - stretch.place));
    },
    between(from, to) {
      const parts = [];
      for (let index = Math.max(0, indexOf(from)); index < stretches.length; index++) {
        const stretch = stretches[index]!;
        if (stretch.row > to) break;
        const first = Math.max(0, from - stretch.row);
        const end = Math.min(stretch.length, to + 1 - stretch.row);
        if (first >= end) continue;
        parts.push(
          stretch.ids
            ? { ids: stretch.ids.slice(first, end) }
            : { from: stretch.place + first, to: stretch.place + end },
        );
      }
      return parts;
    },
  };
}
