import { Ellipsis, Folder, FolderCode, Pin } from "lucide-react";
import { type ComponentProps, type MouseEvent, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { hasPreview, ResourceHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { cx } from "#src/ui/className.ts";
import type { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { isWorkspaceFolder } from "../place.ts";
import { canBeRenamed, type Entry, nameOf } from "./entries.ts";
import { isPinned, renameResource } from "./entryActions.ts";
import { iconOfItem } from "../kinds.ts";

/**
 * What rows and tiles have in common. Whoever scrolls fast has dozens of them drawn in each frame: what shows only under
 * the pointer is drawn there alone.
 */
export interface EntryProps {
  /** The id by which the list names the entry that has the keyboard. */
  elementId: string;
  at: number;
  entry: Entry;
  isCurrent: boolean;
  isChosen: boolean;
  isChoosing: boolean;
  /** How the name is edited; only for the entry whose name is being written. */
  edit: NameEdit | undefined;
  handlers: EntryHandlers;
}

export interface EntryHandlers {
  press: (event: MouseEvent, entry: Entry, at: number) => void;
  open: (entry: Entry) => void;
  toggle: (entry: Entry, at: number) => void;
  rename: (entry: Entry) => void;
  openMenu: (event: MouseEvent, entry: Entry, at: number) => void;
  startDrag: (transfer: DataTransfer, entry: Entry) => void;
}

type NameEdit = ReturnType<typeof useInlineEdit<Entry>>;

export function EntryIcon({ entry }: { entry: Entry }) {
  const icon =
    entry.kind === "item" ? (
      iconOfItem(entry.item)
    ) : isWorkspaceFolder(entry.folder) ? (
      <FolderCode />
    ) : (
      <Folder />
    );
  return (
    <span aria-hidden className="flex size-4 shrink-0 items-center justify-center text-muted [&_svg]:size-4">
      {icon}
    </span>
  );
}

/** How long a press waits for a second one, which renames. */
const DOUBLE_PRESS_MS = 220;

interface EntryNameProps extends EntryProps {
  /** Whether how the text begins stands above its name already. */
  isCovered?: boolean;
}

/** An entry's name. Pressed once it opens, pressed twice it can be written. */
export function EntryName({ entry, isChoosing, edit, handlers, isCovered = false }: EntryNameProps) {
  const opening = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(opening.current), []);
  const name = nameOf(entry);
  const hasCard = entry.kind === "item" && hasPreview(entry.item.item_type) && !isCovered;
  if (edit) return <NameField {...edit.getInputProps((next) => renameResource(entry, next))} />;
  const canRename = canBeRenamed(entry) && !isChoosing;
  const shown = (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- the list has the keys: Enter and F2
    <span
      title={hasCard ? undefined : name}
      onClick={(event) => {
        if (!canRename || event.shiftKey || event.ctrlKey || event.metaKey) return;
        event.stopPropagation();
        clearTimeout(opening.current);
        if (event.detail < 2) opening.current = setTimeout(() => handlers.open(entry), DOUBLE_PRESS_MS);
      }}
      onDoubleClick={() => {
        clearTimeout(opening.current);
        if (canRename) handlers.rename(entry);
      }}
      className={cx("truncate", entry.kind === "folder" && "font-semibold")}
    >
      {name}
    </span>
  );
  if (!hasCard) return shown;
  return (
    <ResourceHoverCard type={entry.item.item_type} id={entry.item.resource_id}>
      {shown}
    </ResourceHoverCard>
  );
}

/** The field in the place of a name, with what `useInlineEdit` gives it. */
export function NameField(props: ComponentProps<"input">) {
  const { t } = useTranslation("context");
  return (
    <input
      {...props}
      aria-label={t("home.rename", "重命名")}
      onKeyDown={(event) => {
        // the list around it has keys of its own
        event.stopPropagation();
        props.onKeyDown?.(event);
      }}
      onDoubleClick={(event) => event.stopPropagation()}
      className="-ml-1 h-6 min-w-0 flex-1 rounded-[4px] bg-control px-1 font-normal outline-2 -outline-offset-1 outline-ring"
    />
  );
}

export const PinMark = ({ entry }: { entry: Entry }) => (isPinned(entry) ? <Pinned /> : null);

function Pinned() {
  const { t } = useTranslation("context");
  return <Pin size={14} aria-label={t("library.pinned", "已置顶")} className="shrink-0 text-muted" />;
}

export function EntryBox({ entry, at, isChosen, handlers }: EntryProps) {
  const { t } = useTranslation("context");
  return (
    <Checkbox
      checked={isChosen}
      // the list has the keyboard, where the space bar does the same
      tabIndex={-1}
      aria-label={t("home.assetBrowser.selectResource", "选择 {{title}}", { title: nameOf(entry) })}
      onClick={(event) => event.stopPropagation()}
      onCheckedChange={() => handlers.toggle(entry, at)}
    />
  );
}

/** A button for what the right one of the mouse opens, for whoever looks for a sign of it. */
export function EntryMenuButton({ entry, at, handlers }: EntryProps) {
  const { t } = useTranslation("context");
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-hidden
      title={t("sidebar.moreActions", "更多操作")}
      onClick={(event) => handlers.openMenu(event, entry, at)}
      className="flex size-6 shrink-0 items-center justify-center rounded-control text-muted hover:bg-hover hover:text-foreground"
    >
      <Ellipsis size={16} aria-hidden />
    </button>
  );
}
