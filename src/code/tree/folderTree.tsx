/*
 * Draws a folder as a flat list of rows and lets people work on it by mouse and keys. Listings and
 * open folders come from the tree model, the selection and a creation under way from the owner;
 * renaming, cutting, deleting and the open menu are state of the component. Selection, row ids and
 * scrolling count by index in the same rows array. Creating and moving wait for the entry action
 * first, and only when it succeeds do listings and selection follow.
 */
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import type { DirectoryEntry } from "#protocol/host/files.ts";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { matchesKeys } from "#src/ui/keys.tsx";
import { isFocusLost } from "#src/ui/focus.ts";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { fileNameOf } from "#src/services/paths.ts";
import { DeleteEntryConfirmDialog } from "./deleteEntryConfirmDialog.tsx";
import { createEntry, moveEntry } from "./entryActions.ts";
import { useEntryMenu } from "./entryMenu.tsx";
import { InlineNameInput } from "./nameInput.tsx";
import { useFolderTreeDragDrop } from "./treeDrag.ts";
import { EntryIcon, FolderTreeRow, indentOf } from "./treeRow.tsx";
import {
  canMoveInto,
  childOf,
  type Creation,
  type EntryRow,
  findByLetters,
  isBelow,
  keyOfRow,
  movedPath,
  neighbourOf,
  parentOf,
  type TreeRow as Row,
  visibleRows,
} from "./treeRows.ts";
import type { FolderTreeModel } from "./useFolderTree.ts";

export interface FolderTreeProps {
  tree: FolderTreeModel;
  /** Under which the window remembers where the tree was scrolled to. */
  place: string;
  "aria-label": string;
  /**
   * May name a path that has no row now, for example one inside a closed folder; the keys then act
   * as if nothing was chosen.
   */
  selectedPath: string | null;
  onSelect: (path: string | null) => void;
  /** A press on a file, or Enter. */
  onOpen: (entry: DirectoryEntry) => void;
  /** A double press, or the menu: to stay. */
  onPreview?: ((entry: DirectoryEntry) => void) | undefined;
  /** Something new that waits for its name; buttons outside of the tree begin it, too. */
  creation: Creation | null;
  onCreationChange: (creation: Creation | null) => void;
  /** A new file, to be written in. */
  onCreated: (path: string) => void;
  /** A file or folder has another place or name now. */
  onMoved?: (from: string, to: string) => Promise<void>;
  onDeleted?: (path: string) => void;
  /** What stands at the end of a row: a letter, a dot. */
  renderTrailing?: (entry: DirectoryEntry) => ReactNode;
  /** The colour of a name, as a class. */
  toneOf?: (entry: DirectoryEntry) => string | undefined;
  className?: string;
}

/** Stands in place of a tree that nobody has read yet: whoever works by keyboard waits here for its files. */
export const TreeOnItsWay = (props: { "aria-label": string }) => (
  <div {...props} role="tree" aria-busy tabIndex={0} className="flex flex-1 outline-none">
    <Spinner late size={16} className="m-auto text-muted" />
  </div>
);

/** How soon after each other typed letters belong to one name. */
const TYPING_MS = 800;

/** The files of a folder: people open, make, rename, move and delete them here, by mouse and by keyboard. */
export function FolderTree({
  tree,
  place,
  selectedPath,
  onSelect,
  onOpen,
  onPreview,
  creation,
  onCreationChange,
  onCreated,
  onMoved,
  onDeleted,
  renderTrailing,
  toneOf,
  className,
  ...rest
}: FolderTreeProps) {
  const { t } = useTranslation("context");
  const { rootPath, listings, expanded } = tree;
  // The memo compares by identity, so a change must arrive as a new listings map or a new expanded
  // set; one altered in place would not show.
  const rows = useMemo(
    () => visibleRows({ rootPath, listings, expanded }, creation ?? undefined),
    [rootPath, listings, expanded, creation],
  );
  const [renaming, setRenaming] = useState<string | null>(null);
  // Only a mark that draws the row pale: nothing moves until it is pasted, and Escape takes it
  // back.
  const [cutPath, setCutPath] = useState<string | null>(null);
  const [deleting, setDeleting] = useState<DirectoryEntry | null>(null);
  const [menu, setMenu] = useState<{ entry: DirectoryEntry; x: number; y: number } | null>(null);
  const list = useRef<VirtualListHandle>(null);
  const scroller = useKeptScroll(place);
  // A ref, as the letters typed so far change nothing that is drawn.
  const typed = useRef({ letters: "", at: 0 });
  const id = useId();

  // This is -1 without a selection or while its row is hidden; rows[-1] is then undefined, which
  // the cast below allows for.
  const selectedAt = rows.findIndex((row) => row.type === "entry" && row.entry.path === selectedPath);
  const selected = rows[selectedAt] as EntryRow | undefined;
  // The root has no row of its own, so its entry is made here for the menu.
  const root: DirectoryEntry = { path: rootPath, name: fileNameOf(rootPath), isDirectory: true };
  const isRoot = (entry: DirectoryEntry) => entry.path === rootPath;
  // whoever scrolls away stays there when rows come and go
  const showRow = useEffectEvent((isWanted: (row: Row) => boolean) => {
    const at = rows.findIndex(isWanted);
    if (at >= 0) list.current?.scrollTo(at);
  });
  const isListed = selected !== undefined;
  // A path can be chosen before its folder has been read. isListed is a dependency so that the
  // effect runs again once the row exists.
  useEffect(() => {
    if (isListed) showRow((row) => row.type === "entry" && row.entry.path === selectedPath);
  }, [selectedPath, isListed]);
  useEffect(() => {
    if (creation) showRow(({ type }) => type === "new-input");
  }, [creation]);

  const focusTree = () =>
    scroller.current?.querySelector<HTMLElement>("[role=tree]")?.focus({ preventScroll: true });
  const hasRows = rows.length > 0;
  const goOnByKeys = useEffectEvent(focusTree);
  useEffect(() => {
    // the button that opened the folder has gone, or what stood here until now
    if (hasRows && isFocusLost()) goOnByKeys();
  }, [hasRows]);
  const toggle = ({ path }: DirectoryEntry) => tree.setExpanded(path, !expanded.has(path));
  // Nothing is touched when moveEntry reports failure. Otherwise the model follows first, the
  // owner hears of it, the folders are read again, and last the selection moves along: with /r/a
  // moved to /r/z, a chosen /r/a/1 becomes /r/z/1.
  const moveTo = async (from: string, to: string) => {
    if (!(await moveEntry(from, to))) return false;
    tree.follow(from, to);
    await onMoved?.(from, to);
    // Within one folder both parents are equal, and the Set leaves a single refresh.
    await Promise.all([...new Set([parentOf(from), parentOf(to)])].map((folder) => tree.refresh(folder)));
    if (selectedPath) onSelect(movedPath(selectedPath, from, to));
    return true;
  };
  const moveInto = (path: string, directory: string) =>
    void moveTo(path, childOf(directory, fileNameOf(path)));
  const drag = useFolderTreeDragDrop(rootPath, moveInto);

  const startCreation = (mode: Creation["mode"], directory: string) => {
    // The field for the name stands among the folder's children, so a closed folder has to open
    // first; the root's children show anyway.
    if (directory !== rootPath) tree.setExpanded(directory, true);
    onCreationChange({ mode, directory });
  };
  const create = async (name: string) => {
    // creation is set here, since only the field for a new name calls this, and that row exists
    // only through creation.
    const { mode, directory } = creation!;
    onCreationChange(null);
    // Takes the focus while the field may still be there; its blur can then call onCancel, which
    // only sets the same null again.
    focusTree();
    if (!(await createEntry(directory, name, mode))) return;
    // Awaited before the selection is set, so that the new path can have a row to scroll to.
    await tree.refresh(directory);
    const path = childOf(directory, name);
    onSelect(path);
    if (mode === "file") onCreated(path);
  };
  // A rename is a move within the same parent, so the model and the selection follow as they do
  // for any move.
  const rename = async ({ path }: DirectoryEntry, name: string) => {
    setRenaming(null);
    focusTree();
    await moveTo(path, childOf(parentOf(path), name));
  };
  const paste = (directory: string) => {
    if (cutPath) moveInto(cutPath, directory);
    // A cut serves for one paste: the mark goes at once, without waiting for the move.
    setCutPath(null);
  };
  const canPasteInto = (directory: string) => cutPath !== null && canMoveInto(cutPath, directory);

  const entriesOf = useEntryMenu({
    onPreview,
    onCreate: startCreation,
    onRename: (entry) => setRenaming(entry.path),
    onDelete: setDeleting,
    onCut: (entry) => setCutPath(entry.path),
    onPaste: paste,
    canPasteInto,
    isRoot,
  });
  const openMenu = (event: MouseEvent, entry: DirectoryEntry) => {
    event.preventDefault();
    // Without this the wrapper's own handler would run next and replace the row's menu with the
    // root's.
    event.stopPropagation();
    if (!isRoot(entry)) onSelect(entry.path);
    setMenu({ entry, x: event.clientX, y: event.clientY });
  };
  // No selection, or a chosen row that isn't in the document, gives no rectangle; the menu then
  // opens at the top of the scroller.
  const openMenuByKey = () => {
    const row = document.getElementById(`${id}-${selectedAt}`)?.getBoundingClientRect();
    const box = row ?? scroller.current!.getBoundingClientRect();
    setMenu({ entry: selected?.entry ?? root, x: box.left + 24, y: row ? box.bottom : box.top });
  };

  // Walks over notes and name fields to the next entry; past either end the selection stays. With
  // rows a, b, a note, old, a step down from b starts at index 2, skips the note and chooses old
  // at 3.
  const step = (to: number, by: 1 | -1) => {
    for (let at = to; rows[at]; at += by) {
      const row = rows[at]!;
      if (row.type === "entry") return onSelect(row.entry.path);
    }
  };
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // Keys pressed in something inside the tree, such as a name field, are not the tree's.
    if (event.target !== event.currentTarget) return;
    // The action is looked up before it runs, so a key without one keeps its default and travels
    // on.
    const act = keyAction(event);
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  const keyAction = (event: KeyboardEvent<HTMLElement>): (() => void) | undefined => {
    const entry = selected?.entry;
    if (matchesKeys(event.nativeEvent, "Mod+X")) return entry && (() => setCutPath(entry.path));
    if (matchesKeys(event.nativeEvent, "Mod+V")) {
      // Pasting on a file means the folder it lies in; without a selection it means the root.
      const directory = !entry ? rootPath : entry.isDirectory ? entry.path : parentOf(entry.path);
      return canPasteInto(directory) ? () => paste(directory) : undefined;
    }
    // Other combinations are left to whoever else listens. Shift isn't asked about, so capitals
    // still count as typed letters.
    if (event.ctrlKey || event.metaKey || event.altKey) return undefined;
    const key = typedKey(event);
    switch (key) {
      case "ArrowDown":
        return () => step(selectedAt + 1, 1);
      case "ArrowUp":
        // Without a selection, up begins at the last row, as down begins at the first because -1 +
        // 1 is 0.
        return () => step(selectedAt < 0 ? rows.length - 1 : selectedAt - 1, -1);
      case "Home":
        return () => step(0, 1);
      case "End":
        return () => step(rows.length - 1, -1);
      case "ArrowRight":
        // An empty action still swallows the key, which could otherwise scroll the list sideways.
        if (!entry?.isDirectory) return () => undefined;
        return () =>
          expanded.has(entry.path) ? step(selectedAt + 1, 1) : tree.setExpanded(entry.path, true);
      case "ArrowLeft":
        // The first press closes an open folder, the next goes to its parent. From /r/a/1.ts it
        // goes to /r/a; /r/c.md stays, because the root has no row to choose.
        return () => {
          if (entry?.isDirectory && expanded.has(entry.path)) tree.setExpanded(entry.path, false);
          else if (entry && parentOf(entry.path) !== rootPath) onSelect(parentOf(entry.path));
        };
      case "Enter":
      case " ":
        return entry && (() => (entry.isDirectory ? toggle(entry) : onOpen(entry)));
      case "F2":
        return entry && (() => setRenaming(entry.path));
      case "Delete":
        return entry && (() => setDeleting(entry));
      case "Escape":
        // Taken only while something is cut, so that Escape otherwise reaches whatever stands
        // around the tree.
        return cutPath === null ? undefined : () => setCutPath(null);
      default:
        return key?.length === 1 ? () => selectStartingWith(key) : undefined;
    }
  };
  const selectStartingWith = (letter: string) => {
    const now = Date.now();
    // The pause is counted from the last letter, not the first: p at 0 ms and r at 500 give "pr",
    // but an i at 1300 begins anew, as 800 is not below the limit.
    const before = now - typed.current.at < TYPING_MS ? typed.current.letters : "";
    typed.current = { letters: before + letter, at: now };
    const found = findByLetters(rows, selectedAt, typed.current.letters);
    if (found) onSelect(found.entry.path);
  };

  // A folder that hasn't been read has no known names, so none counts as taken.
  const namesIn = (directory: string) => listings.get(directory)?.entries.map(({ name }) => name) ?? [];
  const draw = (row: Row, at: number) => {
    if (row.type === "note")
      return (
        <p
          style={{ paddingLeft: indentOf(row.depth) + 20 }}
          className="flex h-6 items-center text-sm text-muted"
        >
          {row.note === "cut"
            ? t("folder.status.cut", "其余内容未显示")
            : t("folder.status.unreadable", "无法读取此文件夹")}
        </p>
      );
    if (row.type === "new-input")
      return (
        <InlineNameInput
          icon={<EntryIcon name="" isDirectory={row.mode === "folder"} />}
          isDirectory={row.mode === "folder"}
          directory={row.directory}
          taken={namesIn(row.directory)}
          depth={row.depth}
          onSubmit={(name) => void create(name)}
          onCancel={() => onCreationChange(null)}
        />
      );
    // The type is parted off so that it doesn't end up as an attribute of the row's div; depth and
    // the open and loading states go on.
    const { entry, type: _, ...state } = row;
    const { path, name, isDirectory } = entry;
    // The field takes the row's place. The names passed as taken include the entry's own, which
    // the field treats as no change before it checks them.
    if (path === renaming)
      return (
        <InlineNameInput
          icon={<EntryIcon name={name} isDirectory={isDirectory} />}
          name={name}
          isDirectory={isDirectory}
          directory={parentOf(path)}
          taken={namesIn(parentOf(path))}
          depth={row.depth}
          onSubmit={(next) => void rename(entry, next)}
          onCancel={() => setRenaming(null)}
        />
      );
    return (
      <FolderTreeRow
        {...state}
        {...drag.of(entry)}
        id={`${id}-${at}`}
        entry={entry}
        isSelected={path === selectedPath}
        isDropTarget={drag.target === path}
        isMoving={[drag.dragged, cutPath].some(
          (moving) => moving === path || (moving && isBelow(moving, path)),
        )}
        trailing={renderTrailing?.(entry)}
        tone={toneOf?.(entry)}
        onClick={() => {
          // A double press sends two clicks before its own event, so for a file onOpen runs twice
          // before onPreview.
          onSelect(path);
          if (isDirectory) toggle(entry);
          else onOpen(entry);
        }}
        onDoubleClick={() => (isDirectory ? toggle(entry) : onPreview?.(entry))}
        onContextMenu={(event) => openMenu(event, entry)}
      />
    );
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the empty room below the rows stands for the folder itself
    <div
      {...drag.ofRoot}
      onContextMenu={(event) => {
        // by its key, it opens for what has the focus
        const isByKey = (event.target as HTMLElement).role === "tree";
        // Rows have stopped their own event by now, so what still comes from elsewhere gets the
        // root's menu.
        if (!isByKey) return openMenu(event, root);
        event.preventDefault();
        openMenuByKey();
      }}
      className={cx(
        "flex min-h-0 flex-col",
        drag.target === rootPath && "ring-2 ring-line-strong ring-inset",
        className,
      )}
    >
      <VirtualList
        {...rest}
        role="tree"
        tabIndex={0}
        aria-activedescendant={selectedAt < 0 ? undefined : `${id}-${selectedAt}`}
        onKeyDown={handleKey}
        items={rows}
        keyOf={keyOfRow}
        rowHeight={24}
        listRef={list}
        scrollerRef={scroller}
        className="flex-1 overflow-x-auto px-2 pt-1 pb-6"
        listClassName="group/tree min-w-min outline-none"
      >
        {draw}
      </VirtualList>
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={entriesOf(menu.entry)} />}
      </ContextMenu>
      {deleting && (
        <DeleteEntryConfirmDialog
          entry={deleting}
          onClose={() => {
            setDeleting(null);
            focusTree();
          }}
          onDeleted={() => {
            // The neighbour has to be looked up while rows still hold the deleted entry, so this
            // comes before the refresh.
            onSelect(neighbourOf(rows, deleting.path));
            onDeleted?.(deleting.path);
            void tree.refresh(parentOf(deleting.path));
          }}
        />
      )}
    </div>
  );
}
