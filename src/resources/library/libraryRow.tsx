/*
 * Draws one library entry as a grid row. `LibraryRow` splits by kind: a folder passes through
 * `FolderRow`, which adds drop handling and a count, while an item goes straight to `Row` with its
 * update time and preview text. `Row` lays out both kinds and keeps just the hover state itself;
 * presses, menus and the start of a drag go to the `handlers` from the props. `WaitingRow` shares
 * the columns and the height, so a loaded row can take its place without a shift.
 */
import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ResourceCollection } from "#protocol/api/resource.ts";
import { Age } from "#src/ui/age.tsx";
import { cx } from "#src/ui/className.ts";
import { type FolderTarget, targetOf } from "../place.ts";
import { describeResourcePreview, formatRelativeTime } from "./details.ts";
import { endEntryDrag, useCollectionDropTargets } from "./dragEntries.ts";
import { EntryBox, EntryIcon, EntryMenuButton, EntryName, type EntryProps, PinMark } from "./entryParts.tsx";

/** The widths of the columns: box, sign, name, place, time. The head has the same ones. */
export const COLUMNS =
  "grid grid-cols-[16px_16px_minmax(0,1fr)_112px] items-center gap-x-2 px-2 @2xl/library:grid-cols-[16px_16px_minmax(0,1fr)_144px_112px]";

export const ROW_HEIGHT = 36;

export interface LibraryRowProps extends EntryProps {
  /** The library's top. */
  top: FolderTarget;
  /** The name of the folder in which the thing lies, or of who shared it. */
  placeLabel: string;
  /** Whether the row above is chosen, too: chosen rows that touch look like one piece. */
  isChosenAbove: boolean;
  isChosenBelow: boolean;
}

/**
 * `memo` compares the props shallowly, so a row skips rendering only while `entry`, `handlers` and
 * the other props keep their identity. A caller that builds new handlers on each render loses this
 * for all rows.
 */
export const LibraryRow = memo(function LibraryRow(props: LibraryRowProps) {
  const { entry, top } = props;
  return entry.kind === "folder" ? (
    <FolderRow {...props} target={targetOf(top, entry.folder)} folder={entry.folder} />
  ) : (
    <Row {...props} time={entry.item.updated_at} detail={describeResourcePreview(entry.item)} />
  );
});

/**
 * A component of its own because hooks may not be called conditionally: the drop hook runs for
 * folders and never for items.
 */
function FolderRow(props: LibraryRowProps & { target: FolderTarget; folder: ResourceCollection }) {
  const { t } = useTranslation("context");
  const { target, folder } = props;
  const { isOver, dropProps } = useCollectionDropTargets(target);
  // Subfolders count as things, too: 3 items and 2 direct subfolders show as 5.
  const count = folder.item_count + folder.children.length;
  return (
    <Row
      {...props}
      dropProps={dropProps}
      isDropTarget={isOver}
      time={null}
      detail={t("library.things", "{{count}} 项", { count })}
    />
  );
}

interface RowProps extends LibraryRowProps {
  /**
   * Null for folders. It can also be empty, as for a search hit without a creation time, so `Row`
   * tests for truthiness before it renders `Age`.
   */
  time: string | null;
  detail: string;
  dropProps?: ReturnType<typeof useCollectionDropTargets>["dropProps"];
  isDropTarget?: boolean;
}

/**
 * `at` counts from 0 but `aria-rowindex` from 1, so the entry at 0 is row 1. In a narrow container
 * the place cell is not displayed and takes no track, which lets the time fall into the fourth
 * column; both must switch at the same container width.
 */
function Row(props: RowProps) {
  const { entry, at, elementId, isCurrent, isChosen, isChoosing, handlers, placeLabel, time, detail } = props;
  const { dropProps, isDropTarget = false } = props;
  // Kept as state, not as a CSS hover, because the box and the menu button are mounted only when
  // needed. Their cells stay, so the columns don't move.
  const [isHovered, setHovered] = useState(false);
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the list has the keys
    <div
      {...dropProps}
      data-drop-over={isDropTarget || undefined}
      id={elementId}
      role="row"
      aria-rowindex={at + 1}
      aria-selected={isChosen}
      draggable={!props.edit}
      onDragStart={(event) => handlers.startDrag(event.dataTransfer, entry)}
      onDragEnd={endEntryDrag}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onClick={(event) => handlers.press(event, entry, at)}
      onContextMenu={(event) => handlers.openMenu(event, entry, at)}
      style={{ height: ROW_HEIGHT }}
      className={cx(
        COLUMNS,
        "rounded-control select-none",
        isChosen ? "bg-selected" : "hover:bg-hover",
        isChosen && props.isChosenAbove && "rounded-t-none",
        isChosen && props.isChosenBelow && "rounded-b-none",
        isCurrent &&
          "group-focus-visible/list:outline-2 group-focus-visible/list:-outline-offset-2 group-focus-visible/list:outline-ring",
        isDropTarget && "outline-2 -outline-offset-2 outline-line-strong",
      )}
    >
      <span role="gridcell" className="flex">
        {(isHovered || isChoosing) && <EntryBox {...props} />}
      </span>
      <EntryIcon entry={entry} />
      <span role="gridcell" className="flex min-w-0 items-center gap-2">
        <EntryName {...props} />
        <PinMark entry={entry} />
        <span className="min-w-0 flex-1 truncate text-sm text-muted">{detail}</span>
      </span>
      <span
        role="gridcell"
        title={placeLabel}
        className="hidden truncate text-sm text-muted @2xl/library:block"
      >
        {placeLabel}
      </span>
      <span role="gridcell" className="flex items-center">
        {time && <Age time={time} words={formatRelativeTime} />}
        <span className="flex-1" />
        {isHovered && <EntryMenuButton {...props} />}
      </span>
    </div>
  );
}

/** Stands in the place of a row that is on its way. */
export function WaitingRow() {
  return (
    <div aria-hidden style={{ height: ROW_HEIGHT }} className={COLUMNS}>
      <span />
      <span className="size-4 rounded bg-hover" />
      <span className="h-3 w-2/5 rounded bg-hover" />
    </div>
  );
}
