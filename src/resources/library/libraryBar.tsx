/*
 * Draws the parts of the bar above a library: the path to the open folder, the filter by kind, the
 * tools, and the actions that replace the tools while somebody chooses. Almost nothing is kept
 * here. Values come in as props and changes go back through callbacks; only the view mode is read
 * from and written to a shared store. The row is a named container, `bar`, by whose width the
 * labels of the filter and of the batch buttons shrink to icons.
 */
import { ChevronRight, FolderInput, LayoutGrid, List, ListChecks, Search, Trash2, X } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { ResourceCollection, ResourceType } from "#protocol/api/resource.ts";
import { Button, type ButtonProps, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Input } from "#src/ui/input.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { useCollectionDropTargets } from "./dragEntries.ts";
import { openableKinds } from "../kinds.ts";
import { type FolderTarget, targetOf } from "../place.ts";
import { useViewModeStore } from "./viewMode.ts";

/** The one line above every library: where one is on the left, what one can do on the right. */
export const ResourceToolbarRow = ({ children }: { children: ReactNode }) => (
  <div className="@container/bar flex h-10 shrink-0 items-center gap-1 overflow-x-auto px-2 select-none [scrollbar-width:none]">
    {children}
  </div>
);

/**
 * What the path needs. `onOpen` gets a folder's id, or null for the top of the library.
 */
export interface CrumbsProps {
  top: FolderTarget;
  rootLabel: string;
  /**
   * From the outermost folder to the open one, which comes last. With three folders those at index
   * 0 and 1 can be opened, and the one at index 2 gets no `onOpen`.
   */
  path: readonly Pick<ResourceCollection, "id" | "name" | "space_id">[];
  onOpen: (folderId: string | null) => void;
}

/** The way to the folder that is open. Things can be dropped on each part of it. */
export function ResourceBreadcrumb({ top, rootLabel, path, onOpen }: CrumbsProps) {
  const { t } = useTranslation("context");
  // At the top of a library there is no path, and the crumb of the root isn't drawn either.
  if (path.length === 0) return null;
  return (
    <nav
      aria-label={t("library.path", "文件夹路径")}
      className="mr-2 flex min-w-24 shrink items-center gap-0.5 border-r border-line pr-2 last:border-0"
    >
      <Crumb target={top} name={rootLabel} onOpen={() => onOpen(null)} />
      {path.map((folder, index) => (
        <span key={folder.id} className="flex min-w-0 items-center gap-0.5">
          <ChevronRight size={14} aria-hidden className="shrink-0 text-faint" />
          <Crumb
            target={targetOf(top, folder)}
            name={folder.name}
            onOpen={index < path.length - 1 ? () => onOpen(folder.id) : undefined}
          />
        </span>
      ))}
    </nav>
  );
}

interface CrumbProps {
  target: FolderTarget;
  name: string;
  /** Opens the folder; nothing for the one that is open. */
  onOpen: (() => void) | undefined;
}

function Crumb({ target, name, onOpen }: CrumbProps) {
  // Stands before the early return because hooks have to run in the same order at each drawing.
  // The open folder's crumb makes no use of the result; in `LibraryContents` the box around the
  // bar takes drops for that folder.
  const { isOver, dropProps } = useCollectionDropTargets(target);
  if (!onOpen)
    return (
      <span aria-current="page" title={name} className="truncate px-1 font-semibold">
        {name}
      </span>
    );
  return (
    <button
      type="button"
      title={name}
      onClick={onOpen}
      {...dropProps}
      className={cx("h-6 truncate rounded-control px-1 text-muted hover:bg-hover", isOver && "bg-selected")}
    >
      {name}
    </button>
  );
}

/**
 * The chosen kind; null lets all kinds through.
 */
interface KindFilterProps {
  value: ResourceType | null;
  onChange: (type: ResourceType | null) => void;
}

/**
 * Chooses which kind of resource the list shows. The control below works with strings, so null
 * becomes `ALL` on the way in and turns back into null on the way out.
 */
export function KindFilter({ value, onChange }: KindFilterProps) {
  const { t, i18n } = useTranslation("context");
  const kinds = openableKinds();
  // With one kind or none, a filter would have nothing to tell apart.
  if (kinds.length < 2) return null;
  return (
    <SegmentedControl
      look="flat"
      aria-label={t("library.kinds", "类型")}
      value={value ?? ALL}
      onValueChange={(next) => onChange(next === ALL ? null : next)}
      options={[
        { value: ALL, label: t("home.assetBrowser.typeFilterAll", "全部") },
        ...kinds.map(({ type, label, Icon }) => ({
          value: type,
          label: i18n.t(label),
          icon: <Icon size={14} aria-hidden />,
        })),
      ]}
      labelClassName="@max-3xl/bar:sr-only"
    />
  );
}

/**
 * Stands for null inside the control, so it must never be the name of a resource kind. It can be
 * declared after `KindFilter` because it is read only when that is drawn.
 */
const ALL = "all";

interface LibraryToolsProps {
  /**
   * The text as it stands in the field, before any trimming or waiting. While it isn't empty the
   * field keeps a greater least width, so that what was typed stays readable.
   */
  words: string;
  onWordsChange: (words: string) => void;
  /**
   * False turns the button off but leaves it in its place; the trash button, in contrast,
   * disappears without its callback.
   */
  canChoose: boolean;
  onChoose: () => void;
  /** Opens the trash; left out where the person can bring nothing back. */
  onOpenTrash: (() => void) | undefined;
  /** What makes something new, at the end. */
  children: ReactNode;
}

/**
 * The right side of the bar: search field, choosing, trash, view mode and what the caller adds.
 * Escape in the search field empties it through the same callback as typing.
 */
export function LibraryTools(props: LibraryToolsProps) {
  const { t } = useTranslation("context");
  const { words, onWordsChange, canChoose, onChoose, onOpenTrash, children } = props;
  // The view mode comes from a store and not from the props, so a change here reaches everything
  // that reads it, such as the list below the bar.
  const { mode, choose } = useViewModeStore();
  return (
    <>
      <Input
        size="small"
        type="search"
        icon={<Search />}
        value={words}
        placeholder={t("library.search", "在这里查找")}
        aria-label={t("library.search", "在这里查找")}
        onChange={({ currentTarget }) => onWordsChange(currentTarget.value)}
        onEscape={() => onWordsChange("")}
        // gives way alone: a hundredth of a pixel less, and the names before it lose their last letters
        className="text-ellipsis"
        // in a narrow window its sign is enough until somebody writes there
        boxClassName={cx("w-48! shrink-10000 focus-within:min-w-20", words ? "min-w-20" : "min-w-8")}
      />
      <IconButton
        label={t("home.assetBrowser.batchAction", "批量操作")}
        disabled={!canChoose}
        onClick={onChoose}
      >
        <ListChecks size={16} />
      </IconButton>
      {onOpenTrash && (
        <IconButton label={t("home.assetBrowser.trash", "回收站")} onClick={onOpenTrash}>
          <Trash2 size={16} />
        </IconButton>
      )}
      <SegmentedControl
        aria-label={t("library.viewMode", "显示方式")}
        value={mode}
        onValueChange={choose}
        options={[
          {
            value: "list",
            label: t("library.rows", "列表"),
            icon: <List size={14} aria-hidden />,
            isIconOnly: true,
          },
          {
            value: "grid",
            label: t("library.tiles", "网格"),
            icon: <LayoutGrid size={14} aria-hidden />,
            isIconOnly: true,
          },
        ]}
        className="mx-1"
      />
      {children}
    </>
  );
}

/**
 * What the bar needs to know of the choice. It gets only a number and two answers, never the
 * entries themselves.
 */
interface BatchActionsProps {
  count: number;
  /**
   * Both answers hold for the whole choice, and the caller gives false while nothing is chosen.
   * The buttons are then disabled, not hidden, so the bar keeps its shape.
   */
  canMove: boolean;
  canTrash: boolean;
  /**
   * Gets the event because the caller opens the folder menu beneath the button that was pressed
   * and measures it for that.
   */
  onMove: (event: React.MouseEvent) => void;
  onTrash: () => void;
  /**
   * Leaves choosing altogether, which brings the tools back.
   */
  onCancel: () => void;
}

/** The bar in the place of the tools while somebody chooses. */
export function HomeBatchActionBar({
  count,
  canMove,
  canTrash,
  onMove,
  onTrash,
  onCancel,
}: BatchActionsProps) {
  const { t } = useTranslation("context");
  /** A button. Where there is little room, its sign says what it does. */
  const button = (label: string, icon: ReactNode, props: ButtonProps) => (
    <Button size="small" icon={icon} title={label} {...props}>
      <span className="@max-2xl/bar:sr-only">{label}</span>
    </Button>
  );
  // The count is a live region, so screen readers hear how it changes. Digits of equal width keep
  // the buttons still when 3 becomes 4.
  return (
    <div className="flex shrink-0 items-center gap-2">
      <span aria-live="polite" className="tabular-nums">
        {t("home.assetBrowser.batchSelectedCount", "已选 {{count}} 项", { count })}
      </span>
      {button(t("sidebar.moveToCollectionTitle", "移动到..."), <FolderInput size={14} />, {
        disabled: !canMove,
        onClick: onMove,
      })}
      {button(t("library.toTrash", "移到回收站"), <Trash2 size={14} />, {
        variant: "danger",
        disabled: !canTrash,
        onClick: onTrash,
      })}
      {button(t("home.assetBrowser.batchCancel", "取消"), <X size={14} />, { onClick: onCancel })}
    </div>
  );
}
