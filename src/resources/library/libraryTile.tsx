/*
 * Draws one library entry as a tile, from the same props as a row. `LibraryTile` picks a flat
 * folder tile or a card with a cover. Both get their id, drag, press and menu wiring from
 * `useTile` and their border and outline from `marksOf`; the folder tile also accepts drops.
 */
import { memo, useState } from "react";
import type { ResourceCollection, ContextItem } from "#protocol/api/resource.ts";
import { cx } from "#src/ui/className.ts";
import { targetOf } from "../place.ts";
import { Cover } from "./covers.tsx";
import { formatRelativeTime } from "./details.ts";
import { endEntryDrag, useCollectionDropTargets } from "./dragEntries.ts";
import { EntryBox, EntryIcon, EntryMenuButton, EntryName, PinMark } from "./entryParts.tsx";
import type { LibraryRowProps } from "./libraryRow.tsx";

/** The height of a tile, with the space to the next line. */
export const TILE_HEIGHT = 208;
/**
 * Includes the space to the next line as well: the tile itself is `h-10`, 40 pixels at Tailwind's
 * default scale, which leaves 16.
 */
export const FOLDER_TILE_HEIGHT = 56;
export const LEAST_TILE_WIDTH = 232;

export const LibraryTile = memo(function LibraryTile(props: LibraryRowProps) {
  const { entry } = props;
  return entry.kind === "folder" ? (
    <FolderTile {...props} folder={entry.folder} />
  ) : (
    <ResourceGridCard {...props} item={entry.item} />
  );
});

/**
 * `folder` is taken out of the props, yet `props.entry` still carries it for the shared parts. The
 * drop props are spread after the tile props, so they win if both name the same handler. On hover
 * the menu button takes the place of the count.
 */
function FolderTile({ folder, ...props }: LibraryRowProps & { folder: ResourceCollection }) {
  const { isOver, dropProps } = useCollectionDropTargets(targetOf(props.top, folder));
  const { isHovered, tileProps } = useTile(props);
  return (
    <div
      {...tileProps}
      {...dropProps}
      data-drop-over={isOver || undefined}
      className={cx(
        "flex h-10 min-w-0 items-center gap-2 rounded-card border pr-2 pl-3 select-none hover:bg-hover",
        marksOf(props),
        isOver && "bg-selected",
      )}
    >
      <EntryIcon entry={props.entry} />
      <EntryName {...props} />
      <PinMark entry={props.entry} />
      <span className="flex-1" />
      {isHovered ? (
        <EntryMenuButton {...props} />
      ) : (
        <span className="pr-1 text-muted tabular-nums">{folder.item_count + folder.children.length}</span>
      )}
      {(isHovered || props.isChoosing) && <EntryBox {...props} />}
    </div>
  );
}

/**
 * The marks go on the cover's frame, while the wiring sits on the outer element, so the name and
 * the text below react as well. Empty parts of the last line are filtered out, so a missing place
 * label leaves no dangling dot.
 */
function ResourceGridCard({ item, ...props }: LibraryRowProps & { item: ContextItem }) {
  const { entry, placeLabel } = props;
  const { isHovered, tileProps } = useTile(props);
  return (
    <div {...tileProps} className="min-w-0 select-none">
      <div className={cx("relative h-36 overflow-hidden rounded-card border bg-sunken", marksOf(props))}>
        <Cover item={item} />
        <span className="absolute top-2 left-2 flex">
          {(isHovered || props.isChoosing) && <EntryBox {...props} />}
        </span>
      </div>
      <div className="mt-1 flex h-6 items-center gap-2 px-1">
        <EntryIcon entry={entry} />
        <EntryName {...props} isCovered />
        <span className="flex-1" />
        <PinMark entry={entry} />
        {isHovered && <EntryMenuButton {...props} />}
      </div>
      <p className="truncate px-1 pl-7 text-xs text-faint">
        {[formatRelativeTime(item.updated_at), placeLabel].filter(Boolean).join(" · ")}
      </p>
    </div>
  );
}

/** What both kinds of tiles do. */
function useTile({ entry, at, elementId, isChosen, edit, handlers }: LibraryRowProps) {
  // Each tile has its own hover state, so moving the pointer renders just the tiles it enters or
  // leaves.
  const [isHovered, setHovered] = useState(false);
  const tileProps = {
    id: elementId,
    role: "gridcell",
    "aria-selected": isChosen,
    draggable: !edit,
    // The data transfer is handed on within the event because browsers let data be written to it
    // only during `dragstart`.
    onDragStart: (event: React.DragEvent) => handlers.startDrag(event.dataTransfer, entry),
    onDragEnd: endEntryDrag,
    onPointerEnter: () => setHovered(true),
    onPointerLeave: () => setHovered(false),
    onClick: (event: React.MouseEvent) => handlers.press(event, entry, at),
    onContextMenu: (event: React.MouseEvent) => handlers.openMenu(event, entry, at),
  };
  return { isHovered, tileProps };
}

/**
 * The outline depends on the focus of the surrounding `list` group, not of the tile, so the
 * current tile shows it only while that group has visible focus. Current and chosen are
 * independent and may both apply.
 */
const marksOf = ({ isCurrent, isChosen }: LibraryRowProps) =>
  cx(
    isCurrent && "group-focus-visible/list:outline-2 group-focus-visible/list:outline-ring",
    isChosen ? "border-foreground" : "border-line",
  );

/**
 * As high as a card's cover, without the lines of text below it.
 */
export const WaitingTile = () => <div aria-hidden className="h-36 min-w-0 rounded-card bg-hover" />;
