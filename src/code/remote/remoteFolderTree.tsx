/*
 * Shows a remote folder as a virtual tree in which the set of open folders decides everything
 * else. Each path in it, and the root, has its own listing query; the answers and the set are
 * flattened into rows of entries and notes, and keys and presses work on those rows. The open
 * folders are remembered under the place, so a tree mounted again starts with them. Nothing is
 * listed before its folder is opened.
 */
import { useQueries } from "@tanstack/react-query";
import { type DragEvent, type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { RemoteEntry } from "#protocol/api/folderQuery.ts";
import { writeContextDragData } from "#src/chat/runtime/dragData.ts";
import { typedKey } from "#src/ui/ime.ts";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { FolderTreeRow, indentOf } from "../tree/treeRow.tsx";
import { inWindow } from "../tree/useFolderTree.ts";
import { remoteDirQuery } from "./queries.ts";
import { type RemoteEntryRow, type RemoteRow, remoteRows } from "./remoteRows.ts";
import { useRemoteFolderErrorText } from "./useRemoteFolderErrorText.ts";

export interface RemoteFolderTreeProps {
  spaceId: string;
  rootPath: string;
  /** Under which the window remembers which folders are open, and where the tree was scrolled to. */
  place: string;
  "aria-label": string;
  selectedPath: string | undefined;
  /** A press on a file, or Enter. */
  onSelect: (entry: RemoteEntry) => void;
}

const ROW_PX = 24;

/** The files of a folder on another device, to look at. */
export function RemoteFolderTree({
  spaceId,
  rootPath,
  place,
  selectedPath,
  onSelect,
  ...rest
}: RemoteFolderTreeProps) {
  const { t } = useTranslation("space");
  const errorText = useRemoteFolderErrorText();
  // Made once per mount, so that the effect that saves depends on changes of the set and doesn't
  // run on each render.
  const [memory] = useState(() => inWindow(`${place}/open`));
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(memory.read()));
  // The row that the keys act on, and the one drawn as selected. Arrow keys move it without
  // opening a file; that waits for a press, Enter or the space bar.
  const [current, setCurrent] = useState(selectedPath);
  const list = useRef<VirtualListHandle>(null);
  const scroller = useKeptScroll(`${place}/tree`);
  const id = useId();
  useEffect(() => memory.keep([...expanded]), [memory, expanded]);

  // The answers come back in this order, which is why the index of a directory here also finds its
  // answer below.
  const directories = [rootPath, ...expanded];
  const answers = useQueries({ queries: directories.map((path) => remoteDirQuery(spaceId, path)) });
  const rows = remoteRows(rootPath, expanded, (directory) => {
    const answer = answers[directories.indexOf(directory)];
    return answer && { entries: answer.data?.entries, error: answer.error };
  });
  const currentAt = rows.findIndex((row) => row.kind === "entry" && row.entry.path === current);

  // Takes out only the folder itself. Open folders within it stay in the set, so they are still
  // queried and are remembered as open.
  const setOpen = ({ path }: RemoteEntry, isOpen: boolean) =>
    setExpanded(
      (before) => new Set([...[...before].filter((other) => other !== path), ...(isOpen ? [path] : [])]),
    );
  const press = ({ entry, isExpanded }: RemoteEntryRow) => {
    setCurrent(entry.path);
    if (entry.isDirectory) setOpen(entry, !isExpanded);
    else onSelect(entry);
  };
  // Looks at entries only, so notes such as the one for an empty folder are stepped over. Where
  // nothing fits, as with the down arrow on the last entry, the current row stays.
  const goTo = (isWanted: (row: RemoteEntryRow, at: number) => boolean, fromEnd = false) => {
    const find = (row: RemoteRow, at: number) => row.kind === "entry" && isWanted(row, at);
    const at = fromEnd ? rows.findLastIndex(find) : rows.findIndex(find);
    if (at < 0) return;
    setCurrent((rows[at] as RemoteEntryRow).entry.path);
    list.current?.scrollTo(at);
  };
  const handleKey = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    // Undefined while nothing is current, as the index is -1 then. The down arrow goes to the
    // first entry in that case, and the up arrow finds none.
    const row = rows[currentAt] as RemoteEntryRow | undefined;
    const actions: Partial<Record<string, () => void>> = {
      ArrowDown: () => goTo((_row, at) => at > currentAt),
      ArrowUp: () => goTo((_row, at) => at < currentAt, true),
      Home: () => goTo(() => true),
      End: () => goTo(() => true, true),
      ArrowRight: () => {
        if (!row?.entry.isDirectory) return;
        if (row.isExpanded) goTo(({ depth }, at) => at > currentAt && depth > row.depth);
        else setOpen(row.entry, true);
      },
      // An open folder closes first. From anything else it goes to the nearest row above with a
      // smaller depth, which is the parent: from depth 2 to the last row before it of depth 1.
      ArrowLeft: () => {
        if (row?.isExpanded) setOpen(row.entry, false);
        else if (row) goTo(({ depth }, at) => at < currentAt && depth < row.depth, true);
      },
      Enter: () => row && press(row),
      " ": () => row && press(row),
    };
    // Keys without an action are left alone and go on to whoever else listens; only handled ones
    // are stopped, which also keeps the arrows and the space bar from scrolling the list.
    const act = actions[typedKey(event) ?? ""];
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };

  const drag = (event: DragEvent, { name, path, isDirectory }: RemoteEntry) => {
    const type = isDirectory ? "folder" : "code_file";
    event.dataTransfer.effectAllowed = "copy";
    // Plain text for targets that know nothing of the context data written next.
    event.dataTransfer.setData("text/plain", path);
    writeContextDragData(event.dataTransfer, {
      id: `${type}:${path}`,
      type,
      resourceId: path,
      label: name,
      spaceId,
      tabType: "remote_workspace_file",
      meta: { rootPath },
    });
  };
  const draw = (row: RemoteRow, at: number) => {
    if (row.kind === "note")
      return (
        <p
          style={{ paddingLeft: indentOf(row.depth) + 20 }}
          className="flex min-h-6 items-center pr-2 text-sm text-muted"
        >
          {row.note === "empty"
            ? t("remoteFolder.emptyDir", "（空目录）")
            : row.note === "loading"
              ? t("remoteFolder.loading", "加载中…")
              : errorText(row.note.error)}
        </p>
      );
    const { kind: _, ...state } = row;
    return (
      <FolderTreeRow
        {...state}
        id={`${id}-${at}`}
        isSelected={row.entry.path === current}
        isDropTarget={false}
        isMoving={false}
        draggable
        onDragStart={(event) => drag(event, row.entry)}
        onClick={() => press(row)}
      />
    );
  };
  // Focus stays on the list, and aria-activedescendant names the current row, so its id must be
  // built just as in draw, from the row's index. The \0 before a note's directory keeps its key
  // apart from the entry of that same folder, since no path contains that character.
  return (
    <VirtualList
      {...rest}
      role="tree"
      tabIndex={0}
      aria-activedescendant={currentAt < 0 ? undefined : `${id}-${currentAt}`}
      onKeyDown={handleKey}
      items={rows}
      keyOf={(row) => (row.kind === "entry" ? row.entry.path : `\0${row.directory}`)}
      rowHeight={ROW_PX}
      listRef={list}
      scrollerRef={scroller}
      className="min-h-0 flex-1"
      listClassName="group/tree p-1 outline-none"
    >
      {draw}
    </VirtualList>
  );
}
