/*
 * Draws the page's elements as a list with the front one on top, and turns clicks, keys, menu
 * entries and drags into calls of the handlers it is given. Elements become rows, and rows become
 * lines, with the members of open groups put in below their group. The list itself keeps just
 * passing state: which groups are open, which line is being renamed, where the menu stands and
 * what is dragged. The order changes when the owner passes new elements, not during a drag.
 */
import { ArrowDown, ArrowDownToLine, ArrowUp, ArrowUpToLine, Group, Pencil } from "lucide-react";
import { type DragEvent, type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SlideElement } from "#protocol/slides/model.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { LayerLine } from "./layerLine.tsx";
import { buildLayerRows, layerDropIndicator, layerMoveTarget, type LayerRow } from "./layerRows.ts";
import { useLayerLook } from "./useLayerLook.tsx";

export interface LayersListProps {
  elements: readonly SlideElement[];
  selectedIds: readonly string[];
  /** Selects an element with all of its group. */
  onSelect: (id: string, additive: boolean) => void;
  /**
   * Takes ids as they are. The list calls it with the one id of a member's line, so that a member
   * can be chosen apart from its group.
   */
  onSelectDirect: (ids: readonly string[]) => void;
  onToggleVisibility: (id: string) => void;
  /**
   * Used for groups in place of the toggle: members may differ, and toggling each would merely
   * swap which of them are hidden.
   */
  onSetVisibility: (ids: readonly string[], visible: boolean) => void;
  onToggleLock: (id: string) => void;
  onSetLock: (ids: readonly string[], locked: boolean) => void;
  onSetName: (id: string, name: string) => void;
  onSetGroupName: (ids: readonly string[], name: string) => void;
  onBringForward: (ids: readonly string[]) => void;
  onSendBackward: (ids: readonly string[]) => void;
  onBringToFront: (ids: readonly string[]) => void;
  onSendToBack: (ids: readonly string[]) => void;
  /**
   * Both are places among the page's elements from the lowest, not places in the list: where the
   * dragged row starts, and where it is to start after the move.
   */
  onReorder: (fromIndex: number, toIndex: number) => void;
}

/** What is drawn: a row, or a member of an open group. */
interface Line {
  /**
   * The row's key, or the bare id of a member. A group's key holds its start and end, so it
   * changes when the group moves.
   */
  key: string;
  row: LayerRow;
  /** The row's place from the top of the list. */
  place: number;
  /**
   * Missing on the row's own line. Where it is set, selecting and renaming concern this element
   * alone, and the line takes no part in dragging.
   */
  member?: SlideElement;
}

const LINE_HEIGHT = 28;

/** All that lies on the page, what is in front first. */
export function LayersList({ elements, selectedIds, onReorder, ...list }: LayersListProps) {
  const { t } = useTranslation("kivslide");
  const lookOf = useLayerLook();
  // Holds group ids and not line keys, so a group stays open when a move changes its key.
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set());
  const [named, setNamed] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ line: Line; x: number; y: number } | null>(null);

  const toggle = (groupId: string) => {
    const next = new Set(open);
    // `delete` tells whether the id was there; if it was not, the group was closed and is now
    // opened. The copy is needed because React skips an update to the same object.
    if (!next.delete(groupId)) next.add(groupId);
    setOpen(next);
  };
  const rows = buildLayerRows(elements);
  const { drop, ...dragging } = useLayerDrag(rows, elements.length, onReorder);
  // Reversed first, so that `place` counts from the top. With A, a group of B and D, and C from
  // the lowest, the open group gives C at 0, the group at 1, D and B also at 1, and A at 2.
  const lines = rows
    .toReversed()
    .flatMap((row, place): Line[] => [
      { key: row.key, row, place },
      ...(row.kind === "group" && open.has(row.groupId)
        ? row.members.toReversed().map((member) => ({ key: member.id, row, place, member }))
        : []),
    ]);

  // Never empty, which the `every` checks below rely on. A group's members come from the lowest
  // up, so the first one is the lowest.
  const elementsOf = ({ row, member }: Line) =>
    member ? [member] : row.kind === "group" ? row.members : [row.element];
  const select = (line: Line, { shiftKey, ctrlKey, metaKey }: MouseEvent) => {
    const additive = shiftKey || ctrlKey || metaKey;
    // Modifier keys have no effect on a member: it replaces the selection request with its own id
    // alone.
    if (line.member) list.onSelectDirect([line.member.id]);
    else list.onSelect(line.row.ids[0]!, additive);
  };
  const rename = (line: Line, name: string) => {
    setNamed(null);
    // A group's name is passed on as typed, without the trimming and comparing that an element's
    // name gets below.
    if (line.row.kind === "group" && !line.member) return list.onSetGroupName(line.row.ids, name);
    const [element] = elementsOf(line);
    // A missing name counts as empty, so leaving the field blank on an unnamed element reports no
    // change, while clearing an existing name reports "".
    if (name.trim() !== (element!.name ?? "")) list.onSetName(element!.id, name.trim());
    return undefined;
  };
  const readKey = (event: KeyboardEvent<HTMLElement>) => {
    // A key pressed on something without a matching `data-layer` finds no line and is left alone.
    const line = lines.find(({ key }) => key === (event.target as HTMLElement).dataset["layer"]);
    if (!line) return;
    if (event.key === "F2") setNamed(line.key);
    else moveFocusByArrows(event, "[data-layer]");
  };

  const entriesFor = (line: Line): MenuEntry[] => {
    // The ids of the whole row, even when the menu was opened on a member: the four moves then
    // take the group along, while renaming concerns the member's line.
    const { ids } = line.row;
    const move = (
      label: string,
      icon: React.ReactNode,
      act: (ids: readonly string[]) => void,
    ): MenuEntry => ({
      label,
      icon,
      onSelect: () => act(ids),
    });
    return [
      move(t("contextMenu.bringToFront", "置顶"), <ArrowUpToLine size={16} />, list.onBringToFront),
      move(t("contextMenu.bringForward", "上移一层"), <ArrowUp size={16} />, list.onBringForward),
      move(t("contextMenu.sendBackward", "下移一层"), <ArrowDown size={16} />, list.onSendBackward),
      move(t("contextMenu.sendToBack", "置底"), <ArrowDownToLine size={16} />, list.onSendToBack),
      "separator",
      {
        label: t("context:editorActions.rename", "重命名"),
        icon: <Pencil size={16} />,
        shortcut: "F2",
        onSelect: () => setNamed(line.key),
      },
    ];
  };

  const chosen = new Set(selectedIds);
  // A place among the lines, unlike `Line.place`. A fully chosen group is found before its
  // members, as its line comes first; a single member chosen inside a closed group gives -1.
  const chosenPlace = lines.findIndex((line) => elementsOf(line).every(({ id }) => chosen.has(id)));
  // With nothing found, the first line can be reached by Tab; an empty list has no stop.
  const stop = lines[Math.max(0, chosenPlace)];
  const shownList = useRef<VirtualListHandle>(null);
  // Depends on the place alone, so that other renders don't pull back a list that was scrolled by
  // hand.
  useEffect(() => {
    // what is chosen on the page is found here
    if (chosenPlace >= 0) shownList.current?.scrollTo(chosenPlace);
  }, [chosenPlace]);
  return (
    <>
      <VirtualList
        listRef={shownList}
        items={lines}
        keyOf={({ key }) => key}
        rowHeight={LINE_HEIGHT}
        className="h-full px-1.5 pb-1.5"
        onKeyDown={readKey}
      >
        {(line) => {
          const [shown] = elementsOf(line);
          const isGroup = line.row.kind === "group" && !line.member;
          const look = lookOf(shown!);
          // A group counts as hidden when all its members are, but as locked when one is. With one
          // of two members hidden, the first click hides both and the next shows both; with one of
          // two locked, the first click unlocks both.
          const isHidden = elementsOf(line).every(({ visible }) => visible === false);
          const isLocked = elementsOf(line).some(({ locked }) => locked);
          return (
            <LayerLine
              id={line.key}
              label={isGroup ? shown!.groupName || t("contextMenu.group", "组合") : look.label}
              icon={isGroup ? <Group size={14} /> : look.icon}
              isMember={line.member !== undefined}
              isSelected={elementsOf(line).every(({ id }) => chosen.has(id))}
              isTabStop={line === stop}
              isHidden={isHidden}
              isLocked={isLocked}
              isNamed={named === line.key}
              isOpen={line.row.kind === "group" && !line.member ? open.has(line.row.groupId) : undefined}
              dropSide={line.member ? undefined : drop?.(line.place)}
              drag={line.member ? undefined : dragging.of(line.row)}
              onToggleOpen={() => line.row.kind === "group" && toggle(line.row.groupId)}
              onSelect={(event) => select(line, event)}
              onRename={(name) => rename(line, name)}
              onStartRename={() => setNamed(line.key)}
              onEndRename={() => setNamed(null)}
              onToggleVisibility={() =>
                isGroup ? list.onSetVisibility(line.row.ids, isHidden) : list.onToggleVisibility(shown!.id)
              }
              onToggleLock={() =>
                isGroup ? list.onSetLock(line.row.ids, !isLocked) : list.onToggleLock(shown!.id)
              }
              onContextMenu={(event) => {
                event.preventDefault();
                setMenu({ line, x: event.clientX, y: event.clientY });
              }}
            />
          );
        }}
      </VirtualList>
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={entriesFor(menu.line)} />}
      </ContextMenu>
    </>
  );
}

/** Rows are dragged above and below each other; a locked one stays where it is. */
function useLayerDrag(
  rows: readonly LayerRow[],
  totalCount: number,
  onReorder: (from: number, to: number) => void,
) {
  const [dragged, setDragged] = useState<LayerRow | null>(null);
  const [over, setOver] = useState<{ row: LayerRow; placement: "before" | "after" } | null>(null);
  const end = () => {
    setDragged(null);
    setOver(null);
  };
  // Worked out anew in each render from the dragged row and the one beneath the pointer. Undefined
  // means that nothing would move: no line is shown, and a drop changes nothing.
  const start =
    dragged && over
      ? layerMoveTarget({
          drag: dragged,
          target: over.row,
          placement: over.placement,
          totalCount,
          dragMemberIndices: dragged.kind === "group" ? dragged.memberIndices : undefined,
        })
      : undefined;
  const others = rows.filter((row) => row !== dragged);
  const indicator =
    start !== undefined &&
    layerDropIndicator(rows, dragged!.key, others.indexOf(over!.row) + Number(over!.placement === "before"));
  return {
    /** On which side of the row at this place the dragged one would get in. */
    drop: indicator
      ? (place: number): "above" | "below" | undefined =>
          indicator.insertionVisualIndex === place
            ? "above"
            : indicator.insertionVisualIndex === rows.length && place === rows.length - 1
              ? "below"
              : undefined
      : undefined,
    of: (row: LayerRow) => ({
      draggable: true,
      onDragStart: (event: DragEvent) => {
        event.dataTransfer.effectAllowed = "move";
        // Some browsers begin a drag only once data has been set. The dragged row itself is kept
        // in state and not read back from here.
        event.dataTransfer.setData("text/plain", "");
        setDragged(row);
      },
      onDragOver: (event: DragEvent) => {
        if (!dragged) return;
        // Allows the drop, which browsers refuse by default. Drags that didn't begin in this list
        // have returned above and stay refused.
        event.preventDefault();
        const { top, height } = event.currentTarget.getBoundingClientRect();
        // The upper half means above in the list. For a line of height 28 at top 100, 113 gives
        // "before" and 114 gives "after".
        const placement = event.clientY < top + height / 2 ? "before" : "after";
        if (over?.row !== row || over.placement !== placement) setOver({ row, placement });
      },
      onDrop: (event: DragEvent) => {
        event.preventDefault();
        if (dragged && start !== undefined) onReorder(dragged.start, start);
        end();
      },
      onDragEnd: end,
    }),
  };
}
