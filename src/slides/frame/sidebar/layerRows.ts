import type { SlideElement } from "#protocol/slides/model.ts";

/** A line of the list of layers. `start` and `end` are places among the page's elements, of which the first lies lowest. */
export type LayerRow = ElementRow | GroupRow;

interface RowPlace {
  key: string;
  start: number;
  end: number;
  ids: string[];
}
interface ElementRow extends RowPlace {
  kind: "element";
  element: SlideElement;
}
interface GroupRow extends RowPlace {
  kind: "group";
  groupId: string;
  members: SlideElement[];
  memberIndices: number[];
}

/** The rows of layers from the lowest to the highest. A group stands where its lowest member does. */
export function buildLayerRows(elements: readonly SlideElement[]): LayerRow[] {
  const groups = Map.groupBy(
    elements.map((element, at) => ({ element, at })),
    ({ element }) => element.groupId,
  );
  return elements.flatMap((element, at): LayerRow[] => {
    const group = element.groupId ? groups.get(element.groupId)! : [];
    if (group.length < 2)
      return [{ kind: "element", key: `el:${element.id}`, element, start: at, end: at, ids: [element.id] }];
    if (group[0]!.at !== at) return [];
    const groupId = element.groupId!;
    const end = group.at(-1)!.at;
    const members = group.map((member) => member.element);
    return [
      {
        kind: "group",
        key: `group:${groupId}:${at}:${end}`,
        groupId,
        members,
        start: at,
        end,
        ids: members.map(({ id }) => id),
        memberIndices: group.map((member) => member.at),
      },
    ];
  });
}

/**
 * Where the line is drawn that shows where a dragged row gets in, counted from the top of the list. `insertionIndex` is its
 * new place among the other rows, from the lowest.
 */
export function layerDropIndicator(
  rows: readonly LayerRow[],
  draggedKey: string,
  insertionIndex: number,
): { targetVisualIndex: number; insertionVisualIndex: number } | undefined {
  const from = rows.findIndex(({ key }) => key === draggedKey);
  if (from < 0) return undefined;
  const moved = rows.toSpliced(from, 1).toSpliced(insertionIndex, 0, rows[from]!).toReversed();
  const target = moved.indexOf(rows[from]!);
  const before = rows.length - 1 - from;
  if (target === before) return undefined;
  return { targetVisualIndex: target, insertionVisualIndex: before < target ? target + 1 : target };
}

interface Range {
  start: number;
  end: number;
}
export interface LayerMove {
  drag: Range;
  target: Range;
  /** "before" is above the target in the list, and so nearer to whoever looks at the page. */
  placement: "before" | "after";
  totalCount: number;
  /** The places of a dragged group's members. */
  dragMemberIndices?: readonly number[] | undefined;
  dragMemberCount?: number;
}

/** The place at which the dragged elements begin after the move; nothing when they would stay where they are. */
export function layerMoveTarget({
  placement,
  totalCount,
  dragMemberIndices: members,
  ...move
}: LayerMove): number | undefined {
  const [drag, target] = [inOrder(move.drag), inOrder(move.target)];
  if ([drag, target].some(({ start, end }) => start < 0 || end >= totalCount)) return undefined;
  const overlaps = members
    ? members.some((at) => at >= target.start && at <= target.end)
    : drag.start <= target.end && target.start <= drag.end;
  if (overlaps) return undefined;

  const size = move.dragMemberCount ?? members?.length ?? drag.end - drag.start + 1;
  const beneath = members
    ? members.filter((at) => at < target.start).length
    : drag.end < target.start
      ? size
      : 0;
  const place = placement === "before" ? target.end - beneath + 1 : target.start - beneath;
  const start = Math.min(totalCount - size, Math.max(0, place));
  const isScattered = members?.some((at, index) => index > 0 && at !== members[index - 1]! + 1);
  return start === drag.start && !isScattered ? undefined : start;
}

const inOrder = ({ start, end }: Range): Range => ({
  start: Math.min(start, end),
  end: Math.max(start, end),
});
