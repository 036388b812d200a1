import { cx } from "#src/ui/className.ts";
import { Cover } from "./covers.tsx";
import { endEntryDrag, useFolderDrop } from "./dragEntries.ts";
import { EntryBox, EntryIcon, EntryMenuButton, EntryName, PinMark } from "./entryParts.tsx";
import type { LibraryRowProps } from "./libraryRow.tsx";
import { targetOf } from "../place.ts";
import { formatRelativeTime } from "./times.ts";

/** With the space to the next line. */
export const TILE_HEIGHT = 208;
export const FOLDER_TILE_HEIGHT = 52;
export const LEAST_TILE_WIDTH = 232;

export function LibraryTile(props: LibraryRowProps) {
  const { entry, at, elementId, isCurrent, isChosen, handlers, top, placeLabel, time } = props;
  const folder = entry.kind === "folder" ? entry.folder : undefined;
  const drop = useFolderDrop(targetOf(top, folder));
  const marks = cx(
    isCurrent && "group-focus-visible/list:outline-2 group-focus-visible/list:outline-ring",
    isChosen ? "border-foreground" : "border-line",
  );
  const common = {
    id: elementId,
    role: "gridcell",
    "aria-selected": isChosen,
    draggable: true,
    onDragStart: (event: React.DragEvent) => handlers.startDrag(event.dataTransfer, entry),
    onDragEnd: endEntryDrag,
    onClick: (event: React.MouseEvent) => handlers.press(event, entry, at),
    onContextMenu: (event: React.MouseEvent) => handlers.openMenu(event, entry, at),
  };
  if (folder)
    return (
      <div
        {...common}
        {...drop.dropProps}
        data-drop-over={drop.isOver || undefined}
        className={cx(
          "group/entry flex h-10 min-w-0 items-center gap-2 rounded-card border pr-2 pl-3 select-none hover:bg-hover",
          marks,
          drop.isOver && "bg-selected",
        )}
      >
        <EntryIcon entry={entry} />
        <EntryName {...props} />
        <PinMark entry={entry} />
        <span className="flex-1" />
        <span className="text-muted tabular-nums group-hover/entry:hidden">
          {folder.item_count + folder.children.length}
        </span>
        <span className="hidden items-center gap-1 group-hover/entry:flex">
          <EntryMenuButton {...props} />
          <EntryBox {...props} />
        </span>
      </div>
    );
  return (
    <div {...common} className="group/entry min-w-0 select-none">
      <div className={cx("relative h-36 overflow-hidden rounded-card border bg-sunken", marks)}>
        {entry.kind === "item" && <Cover item={entry.item} />}
        <span className="absolute top-2 left-2 flex">
          <EntryBox {...props} />
        </span>
      </div>
      <div className="mt-1 flex h-6 items-center gap-2 px-1">
        <EntryIcon entry={entry} />
        <EntryName {...props} />
        <span className="flex-1" />
        <PinMark entry={entry} />
        <EntryMenuButton {...props} />
      </div>
      <p className="truncate px-1 pl-7 text-xs text-faint">
        {[formatRelativeTime(time), placeLabel].filter(Boolean).join(" · ")}
      </p>
    </div>
  );
}

export const WaitingTile = () => <div aria-hidden className="h-36 min-w-0 rounded-card bg-hover" />;
