/*
 * Shows sections of changed files as one flat, virtualized list of rows that behaves like a tree.
 * Sections and the set of collapsed keys give the rows; mouse and keyboard then lead to the same
 * functions for pressing, folding and opening the menu. Folding and the current row are kept here,
 * while the selection belongs to the caller, who learns of each press on a file or folder along
 * with its mode. The focus stays on the list itself, which names the current row by its id.
 */
import { ChevronDown, ChevronRight, Folder, FolderOpen } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, type ReactNode, useId, useMemo, useRef, useState } from "react";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { listed } from "#src/services/phrases.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { indentOf } from "../tree/treeRow.tsx";
import { type ChangesNode, type ChangesRow, filesBelow, flattenChangesTree } from "./changesTree.ts";
import { ChangedDot, GitLetter, statusColor, statusLabel } from "./marks.tsx";

/** What can be done with a changed file, a folder or a whole section. */
export interface ChangeAction {
  label: string;
  icon: ReactNode;
  onAction: () => void;
  disabled?: boolean;
  /** Whether the action takes something away. */
  danger?: boolean;
}

interface ChangeSign {
  label: string;
  icon: ReactNode;
}

export interface ChangesTreeSection<Id extends string = string> {
  id: Id;
  /** The section's heading; without one its files stand alone. */
  label?: string;
  count?: number;
  nodes: readonly ChangesNode[];
  actions?: readonly ChangeAction[];
}

/**
 * A plain press replaces, Ctrl or Meta toggles, and Shift takes a range; with both held, Shift
 * wins.
 */
export type PressMode = "replace" | "toggle" | "range";

export interface ChangesFileTreeProps<Id extends string> {
  "aria-label": string;
  sections: readonly ChangesTreeSection<Id>[];
  isSelected: (node: ChangesNode, section: Id) => boolean;
  /** `ids`: all that the section shows, from top to bottom. */
  onPress: (node: ChangesNode, section: Id, mode: PressMode, ids: readonly string[]) => void;
  actionsOf?: (node: ChangesNode, section: Id) => readonly ChangeAction[];
  /** What stands before the letter, such as counts. */
  renderTrailing?: (node: ChangesNode) => ReactNode;
  /** The sign in the column for signs, which files leave empty. */
  signOf?: (node: ChangesNode) => ChangeSign | undefined;
  className?: string;
}

/**
 * `isExpanded` is also true for files, where it has no meaning; check for a section or directory
 * before using it.
 */
type Row<Id> =
  | { type: "section"; section: ChangesTreeSection<string> & { id: Id }; isExpanded: boolean }
  | { type: "node"; section: Id; node: ChangesRow; isExpanded: boolean };

/**
 * Identifies a row in the list, in the collapsed set and as the current one. The section's id is
 * part of it, so the same path in two sections gives two keys, such as `a:file:x.ts` and
 * `b:file:x.ts`.
 */
const keyOfRow = (row: Row<string>) =>
  row.type === "section" ? `section:${row.section.id}` : `${row.section}:${row.node.type}:${row.node.id}`;

/** Changed files in their folders, by mouse and by keyboard. */
export function ChangesFileTree<Id extends string>({
  sections,
  isSelected,
  onPress,
  actionsOf = () => [],
  renderTrailing,
  signOf,
  className,
  ...rest
}: ChangesFileTreeProps<Id>) {
  // Only folded rows are recorded, so everything starts open, including folders that turn up
  // later.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  // A key and not an index, so the current row stays the same one when rows appear or vanish above
  // it.
  const [currentKey, setCurrentKey] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ actions: readonly ChangeAction[]; x: number; y: number } | null>(null);
  const list = useRef<VirtualListHandle>(null);
  const id = useId();
  const rows = useMemo(
    () => sections.flatMap((section) => rowsOf(section, collapsed)),
    [sections, collapsed],
  );
  // -1 when nothing is current yet, or when the current row has been folded away or removed.
  const at = rows.findIndex((row) => keyOfRow(row) === currentKey);

  const fold = (row: Row<Id>, isExpanded = !row.isExpanded) => {
    // A copy, because React ignores a state update that passes the same set.
    const next = new Set(collapsed);
    if (isExpanded) next.delete(keyOfRow(row));
    else next.add(keyOfRow(row));
    setCollapsed(next);
  };
  const press = (row: Row<Id>, mode: PressMode = "replace") => {
    setCurrentKey(keyOfRow(row));
    // A heading only folds; the caller's `onPress` hears of files and folders alone.
    if (row.type === "section") return fold(row);
    // Taken from the visible rows, so a range never reaches into another section or into a folded
    // folder.
    const ids = rows.flatMap((other) =>
      other.type === "node" && other.section === row.section ? other.node.id : [],
    );
    onPress(row.node, row.section, mode, ids);
    // With a modifier a folder is just selected. Folding it then would change the rows in the
    // middle of a multiple selection.
    if (row.node.type === "directory" && mode === "replace") fold(row);
  };
  const actionsOfRow = (row: Row<Id>) =>
    row.type === "section" ? (row.section.actions ?? []) : actionsOf(row.node, row.section);
  const go = (place: number) => {
    // Clamps the place, so going past either end stays on the last or first row. In an empty list
    // it looks at index 0, finds nothing and returns.
    const row = rows[Math.max(0, Math.min(place, rows.length - 1))];
    if (!row) return;
    setCurrentKey(keyOfRow(row));
    list.current?.scrollTo(rows.indexOf(row));
  };
  const openMenu = (row: Row<Id>, x: number, y: number) => {
    setCurrentKey(keyOfRow(row));
    const actions = actionsOfRow(row);
    // The row becomes current even if it has no actions and no menu opens.
    if (actions.length > 0) setMenu({ actions, x, y });
  };

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // Keys pressed on something inside the list, such as a button, are left to that element.
    const act = event.target === event.currentTarget && keyAction(event);
    // A key without an action keeps its usual effect; only handled ones are stopped below.
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  // Returns what the key would do instead of doing it, so the caller can first decide whether to
  // swallow the event.
  const keyAction = (event: KeyboardEvent<HTMLElement>): (() => void) | undefined => {
    const row = rows[at];
    const key = typedKey(event);
    const canFold = row && (row.type === "section" || row.node.type === "directory");
    if (key === "ContextMenu" || (key === "F10" && event.shiftKey))
      return row && (() => openMenu(row, ...placeOf(document.getElementById(`${id}-${at}`)!)));
    const mode = event.shiftKey ? "range" : event.ctrlKey || event.metaKey ? "toggle" : "replace";
    switch (key) {
      // Without a current row `at` is -1, so this goes to row 0.
      case "ArrowDown":
        return () => go(at + 1);
      case "ArrowUp":
        // Without a current row it begins at the bottom.
        return () => go(at < 0 ? rows.length - 1 : at - 1);
      case "Home":
        return () => go(0);
      case "End":
        return () => go(rows.length - 1);
      case "ArrowRight":
        // Opens a folded row first; pressed again, or on a file, it moves one row down.
        return () => (canFold && !row.isExpanded ? fold(row, true) : go(at + 1));
      case "ArrowLeft":
        // Folds an open row first; otherwise it moves to the row's parent.
        return () => (canFold && row.isExpanded ? fold(row, false) : go(parentAt(rows, at)));
      case "Enter":
      case " ":
        // Without a current row there is no action, and Enter or Space isn't swallowed.
        return row && (() => press(row, mode));
      default:
        return undefined;
    }
  };

  // The fixed row height of 24 has to agree with the height class in `TreeRow`. A row's DOM id is
  // made of its index, and `aria-activedescendant` relies on the same form.
  return (
    <>
      <VirtualList
        {...rest}
        role="tree"
        aria-multiselectable
        tabIndex={0}
        aria-activedescendant={at < 0 ? undefined : `${id}-${at}`}
        onKeyDown={handleKey}
        items={rows}
        keyOf={keyOfRow}
        rowHeight={24}
        listRef={list}
        className={cx("min-h-0 px-2 pt-1 pb-4", className)}
        listClassName="group/tree outline-none"
      >
        {(row, index) => (
          <TreeRow
            id={`${id}-${index}`}
            row={row}
            isCurrent={index === at}
            isSelected={row.type === "node" && isSelected(row.node, row.section)}
            actions={actionsOfRow(row)}
            trailing={row.type === "node" && renderTrailing?.(row.node)}
            sign={row.type === "node" ? signOf?.(row.node) : undefined}
            onClick={(event) =>
              press(row, event.shiftKey ? "range" : event.ctrlKey || event.metaKey ? "toggle" : "replace")
            }
            onContextMenu={(event) => {
              // Keeps the browser's own menu from opening as well.
              event.preventDefault();
              openMenu(row, event.clientX, event.clientY);
            }}
          />
        )}
      </VirtualList>
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        <ContextMenuEntries
          entries={(menu?.actions ?? []).map(({ label, icon, onAction, disabled, danger }) => ({
            label,
            icon,
            disabled: disabled ?? false,
            danger: danger ?? false,
            onSelect: onAction,
          }))}
        />
      </ContextMenu>
    </>
  );
}

/**
 * Turns one section into its visible rows: the heading, if it has a label, and the nodes that no
 * folded folder hides.
 */
function rowsOf<Id extends string>(
  section: ChangesTreeSection<Id>,
  collapsed: ReadonlySet<string>,
): Row<Id>[] {
  // The key needs only the section, type and id; depth and `isExpanded` are there just to complete
  // the row.
  const isFolded = (node: ChangesNode) =>
    collapsed.has(
      keyOfRow({ type: "node", section: section.id, node: { ...node, depth: 0 }, isExpanded: true }),
    );
  // Translates collapsed keys, which contain the section, into the bare node ids used for
  // flattening. Folders inside folded ones are included too, so they are still folded when the
  // outer one opens.
  const folded = new Set(
    section.nodes
      .flatMap(directoriesBelow)
      .filter(isFolded)
      .map(({ id }) => id),
  );
  const nodes = flattenChangesTree(section.nodes, folded).map((node): Row<Id> => ({
    type: "node",
    section: section.id,
    node,
    isExpanded: !folded.has(node.id),
  }));
  // Without a label there is no heading, and so nothing by which the whole section could be
  // folded.
  if (section.label === undefined) return nodes;
  // Must be spelled as `keyOfRow` does for a heading, since that is what folding puts into the
  // set.
  const isExpanded = !collapsed.has(`section:${section.id}`);
  return [{ type: "section", section, isExpanded }, ...(isExpanded ? nodes : [])];
}

/**
 * The folder itself and all folders below it, at any depth; a file gives none.
 */
const directoriesBelow = (node: ChangesNode): ChangesNode[] =>
  node.type === "file" ? [] : [node, ...node.children.flatMap(directoriesBelow)];

/**
 * The keyboard has no pointer position, so the menu opens at the row's lower edge, 24 px in from
 * its left.
 */
const placeOf = (row: HTMLElement): [x: number, y: number] => {
  const { left, bottom } = row.getBoundingClientRect();
  return [left + 24, bottom];
};

/** The nearest row above that holds this one. */
function parentAt(rows: readonly Row<string>[], at: number): number {
  // A heading counts as -1, which makes it the parent of the nodes at depth 0.
  const depthOf = (row: Row<string> | undefined) => (row?.type === "node" ? row.node.depth : -1);
  const depth = depthOf(rows[at]);
  // With depths -1, 0, 1, 1 and `at` 3, the last earlier row with a depth below 1 is at index 1,
  // the folder. Siblings in between have the same depth and are passed over.
  const parent = rows.slice(0, Math.max(0, at)).findLastIndex((row) => depthOf(row) < depth);
  // A row without a parent stays where it is.
  return parent < 0 ? at : parent;
}

interface TreeRowProps {
  id: string;
  row: Row<string>;
  isCurrent: boolean;
  isSelected: boolean;
  actions: readonly ChangeAction[];
  trailing: ReactNode;
  sign: ChangeSign | undefined;
  onClick: (event: MouseEvent) => void;
  onContextMenu: (event: MouseEvent) => void;
}

/**
 * Draws a heading, folder or file. A heading's actions are always visible; those of other rows
 * appear under the pointer, or on the current row while the tree has visible keyboard focus. Under
 * the pointer they take the place of the trailing content. A folder without trailing content gets
 * a dot that sums up the states of all files below it.
 */
function TreeRow({
  id,
  row,
  isCurrent,
  isSelected,
  actions,
  trailing,
  sign,
  onClick,
  onContextMenu,
}: TreeRowProps) {
  const isSection = row.type === "section";
  const isFile = !isSection && row.node.type === "file";
  const { isExpanded } = row;
  const Chevron = isExpanded ? ChevronDown : ChevronRight;
  const FolderIcon = isExpanded ? FolderOpen : Folder;
  // A heading row is made only for sections with a label, so the assertion holds.
  const name = isSection ? row.section.label! : row.node.name;
  // Only files have a status; headings and folders get neither its colour nor its description.
  const status = row.type === "node" && row.node.type === "file" ? row.node.status : undefined;
  return (
    // oxlint-disable-next-line jsx-a11y/interactive-supports-focus, jsx-a11y/click-events-have-key-events -- the tree has the focus and the keys, and names this row as its place
    <div
      id={id}
      role="treeitem"
      aria-level={isSection ? 1 : row.node.depth + 1}
      aria-expanded={isFile ? undefined : isExpanded}
      aria-selected={isSelected}
      aria-label={name}
      {...{ "aria-description": status && listed([statusLabel(status), ...(sign ? [sign.label] : [])]) }}
      title={isSection ? undefined : row.node.id}
      onClick={onClick}
      onContextMenu={onContextMenu}
      style={{ paddingLeft: isSection ? 4 : indentOf(row.node.depth) }}
      className={cx(
        "group/row flex h-6 items-center gap-1 rounded-control pr-2 select-none",
        isSection && "text-xs font-semibold text-muted",
        isSelected ? "bg-selected" : "hover:bg-hover",
        isCurrent && "outline-2 -outline-offset-2 outline-transparent group-focus-visible/tree:outline-ring",
      )}
    >
      <span className="flex size-4 shrink-0 items-center justify-center text-muted">
        {isFile ? sign?.icon : <Chevron size={14} aria-hidden />}
      </span>
      {!isSection && (
        <span className="mr-0.5 flex shrink-0 text-muted">
          {isFile ? <FileIcon name={name} /> : <FolderIcon size={16} aria-hidden />}
        </span>
      )}
      <span className={cx("w-0 min-w-12 flex-1 truncate", status && statusColor(status))}>{name}</span>
      {actions.length > 0 && (
        <span
          className={cx(
            "shrink-0",
            isSection ? "flex" : "hidden group-hover/row:flex",
            isCurrent && "group-focus-visible/tree:flex",
          )}
        >
          {actions.map((action) => (
            <ChangeActionButton key={action.label} {...action} />
          ))}
        </span>
      )}
      {trailing && (
        // it gives way to what can be done
        <span className={cx(actions.length > 0 && "group-hover/row:hidden")}>{trailing}</span>
      )}
      {isSection && <span className="w-3 text-center font-normal tabular-nums">{row.section.count}</span>}
      {row.type === "node" &&
        (row.node.type === "file" ? (
          <GitLetter letter={row.node.status} />
        ) : (
          !trailing && <ChangedDot letters={filesBelow(row.node).map(({ status }) => status)} />
        ))}
    </div>
  );
}

/** A button in a row, which itself hears nothing of the press. */
export function ChangeActionButton({ label, icon, disabled, onAction }: ChangeAction) {
  return (
    <IconButton
      size="small"
      label={label}
      disabled={disabled}
      // the menu of the row does the same by the keyboard
      tabIndex={-1}
      onClick={(event) => {
        // Otherwise the click would go on to the row and select or fold it too.
        event.stopPropagation();
        onAction();
      }}
    >
      {icon}
    </IconButton>
  );
}
