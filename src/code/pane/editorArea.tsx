/*
 * Draws the session's layout as groups placed side by side and turns what people do with tabs into
 * changes of that session. `layOutPanes` makes panes out of the layout; the key of each is the id
 * of its group. Every change goes to `onChange` as a function of the current session, so changes
 * that follow each other quickly build on one another. The dragged tab is held in `EditorArea`,
 * above the groups, since a tab from one group may land in another. Dropped on a strip it is put
 * among the tabs, dropped on a file it joins the group or divides it.
 */
import { type DragEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { mayCloseFile } from "#src/files/closing.ts";
import { FileHeaderPlace } from "#src/files/fileHeaderPlace.ts";
import type { TextRequest } from "#src/files/textEditor.ts";
import { openOutside } from "#src/opening/openOutside.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { type MovedSizes, SplitDividers } from "#src/shell/splitDividers.tsx";
import { type Box, halfOf, layOutPanes, nearestSide, type Pane, placeOf } from "#src/shell/splitLayout.ts";
import { resize, type SplitSide } from "#src/shell/splits.ts";
import { cx } from "#src/ui/className.ts";
import { copyText } from "#src/ui/copy.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { injectContextIntoChat } from "#src/opening/injectContext.ts";
import { localFileTab } from "#src/opening/localFiles.ts";
import { ShownFile } from "../folder/shownFile.tsx";
import { EDITOR_TAB_TYPE, type EditorTabDrag, parseEditorTab } from "./editorDrag.ts";
import { EditorEmptyState } from "./editorEmptyState.tsx";
import { EditorTabStrip } from "./editorTabStrip.tsx";
import {
  closeFile,
  closePreview,
  type CodeWorkspaceSession,
  lookAtFile,
  moveFileToGroup,
  openFile,
  shownFile,
  splitFileToNewGroup,
} from "./session.ts";

/**
 * The path goes with the request, so that a group can see whether it is meant for the file it
 * shows.
 */
export interface FileRequest {
  path: string;
  request: TextRequest;
}

export interface EditorAreaProps {
  rootPath: string;
  spaceId: string | null;
  tabScopeKey: string;
  isPaneActive: boolean;
  session: CodeWorkspaceSession;
  /**
   * Takes a function instead of a finished session: closing waits for an answer, and the session
   * may have changed by then.
   */
  onChange: (change: (session: CodeWorkspaceSession) => CodeWorkspaceSession) => void;
  /** How somebody wants to see the file that was opened last. */
  latest: FileRequest | null;
  /**
   * Missing where files and editors both have room; then no button leads back.
   */
  onShowFiles: (() => void) | undefined;
}

/** The open files of a folder, in groups beside each other. */
export function EditorArea(props: EditorAreaProps) {
  const { rootPath, session, onChange, isPaneActive } = props;
  // Sizes while a divider is moved. They change only what is drawn here; the session gets them
  // when the move is committed.
  const [moved, setMoved] = useState<MovedSizes | null>(null);
  const [drag, setDrag] = useState<EditorTabDrag | null>(null);
  const { layout, activeGroupId } = session;
  const active = activeGroupId && shownFile(session, activeGroupId);
  const close = (groupId: string, paths: readonly string[]) => closeFiles(session, onChange, groupId, paths);
  useShortcut({
    id: "code.closeFile",
    keys: "Mod+W",
    // Both assertions rest on `isEnabled`: `active` is truthy only if there is an active group
    // that shows a file.
    run: () => void close(activeGroupId!, [active!]),
    isEnabled: () => isPaneActive && Boolean(active),
  });
  // Stands below the hooks, which React needs in the same order in each render, with a layout or
  // without.
  if (!layout)
    return (
      <EditorEmptyState
        rootPath={rootPath}
        recentlyClosedFiles={session.recentlyClosedFiles}
        onReopen={(path) => onChange((now) => openFile(now, path))}
      />
    );
  // The moved sizes are laid over the session's layout before the panes are worked out, so groups
  // and dividers move together.
  const { panes, dividers } = layOutPanes(moved ? resize(layout, moved.path, moved.sizes) : layout);
  return (
    <div className="relative min-h-0 flex-1 overflow-hidden">
      {panes.map((pane) => (
        <Group
          key={pane.key}
          {...props}
          pane={pane}
          isFirst={pane.left === 0 && pane.top === 0}
          drag={drag}
          onDrag={setDrag}
          onClose={(paths) => void close(pane.key, paths)}
        />
      ))}
      <SplitDividers
        dividers={dividers}
        onMove={setMoved}
        onCommit={({ path, sizes }) =>
          onChange((now) => ({ ...now, layout: now.layout && resize(now.layout, path, sizes) }))
        }
      />
    </div>
  );
}

/** Closes files. Somebody with unsaved words in one of them may decide to keep it. */
async function closeFiles(
  session: CodeWorkspaceSession,
  onChange: EditorAreaProps["onChange"],
  groupId: string,
  paths: readonly string[],
): Promise<void> {
  // One after another, as each file may need an answer. A refusal ends the whole run: of three
  // files with a no at the second, the first is closed and the third stays open without being
  // asked about.
  for (const path of paths) {
    if (!(await mayCloseFile(path))) return;
    // A preview is kept apart from the group's open files, so it has its own way of closing.
    const isPreview = session.previewFilesByGroup[groupId] === path;
    onChange((now) => (isPreview ? closePreview(now, groupId) : closeFile(now, groupId, path)));
  }
}

interface GroupProps extends EditorAreaProps {
  /**
   * Its key is the id of the group, its numbers say where the group stands.
   */
  pane: Pane;
  /** Whether the group stands next to the files. */
  isFirst: boolean;
  /**
   * The same value for all groups, so that each can offer itself as a place to drop, not only the
   * one the tab comes from.
   */
  drag: EditorTabDrag | null;
  onDrag: (drag: EditorTabDrag | null) => void;
  onClose: (paths: readonly string[]) => void;
}

/**
 * One group: its strip of tabs above, the file that shows below, and over that a drop zone while a
 * tab is dragged. It holds no files of its own; all it shows comes from the session under the key
 * of its pane.
 */
function Group({
  rootPath,
  spaceId,
  tabScopeKey,
  isPaneActive,
  session,
  onChange,
  latest,
  onShowFiles,
  pane,
  isFirst,
  drag,
  onDrag,
  onClose,
}: GroupProps) {
  const { t } = useTranslation(["context", "kivcode"]);
  // State and not a ref: the strip hands over its end element only once it is mounted, and the
  // render this causes lets the file's header find its place there.
  const [headerPlace, setHeaderPlace] = useState<HTMLElement | null>(null);
  const id = pane.key;
  const group = session.groupsById[id]!;
  const shown = shownFile(session, id);
  const preview = session.previewFilesByGroup[id];
  const isActive = session.activeGroupId === id;
  // Called for each press and each focus within the group, hence the check first: an active group
  // causes no change of the session.
  const become = () => isActive || onChange((now) => ({ ...now, activeGroupId: id }));
  // Opens the file before it is split off, because a preview is not among the open files yet. The
  // id goes in twice: this group is where the file comes from and also the one that is divided.
  const split = (path: string, side: SplitSide) =>
    onChange((now) => splitFileToNewGroup(openFile(now, path, id), id, id, path, side));

  // The preview stands last, as in the strip.
  const files = preview ? [...group.openFiles, preview] : group.openFiles;
  // What needs a second file is left out where there is only one: nothing else could be closed,
  // and splitting off the only file would leave nothing behind.
  const menuOf = (path: string): MenuEntry[] => [
    { label: t("tab.menu.close", "关闭标签"), shortcut: "Mod+W", onSelect: () => onClose([path]) },
    files.length > 1 && {
      label: t("tab.menu.closeOthers", "关闭其他标签"),
      // All the others go in one call, so a single refusal keeps the remaining ones open, too.
      onSelect: () => onClose(files.filter((other) => other !== path)),
    },
    "separator",
    files.length > 1 && {
      label: t("tab.menu.showRight", "在右侧并排显示"),
      onSelect: () => split(path, "right"),
    },
    files.length > 1 && {
      label: t("tab.menu.showBelow", "在下方并排显示"),
      onSelect: () => split(path, "bottom"),
    },
    "separator",
    {
      label: t("tab.menu.addToChat", "添加到对话"),
      onSelect() {
        const label = fileNameOf(path);
        // The id has the same form as the one a dragged tab writes, so both ways name the file
        // alike.
        const ref = { id: `code_file:${path}`, type: "code_file", resourceId: path, label };
        injectContextIntoChat(ref, { tab: localFileTab(path), tabScopeKey });
      },
    },
    { label: t("folder.labels.copyPath", "复制路径"), onSelect: () => void copyText(path) },
    {
      label: t("folder.labels.revealInFinder", "在文件管理器中显示"),
      onSelect: () => void openOutside("showItemInFolder", path),
    },
    {
      label: t("folder.labels.openWithDefault", "用默认应用打开"),
      onSelect: () => void openOutside("openPath", path),
    },
  ];

  // Both kinds of drop pass through here; `put` decides whether the file joins this group, at
  // which place, or divides it. The preview is looked up in the group the tab comes from, which
  // needn't be this one.
  const take = ({ filePath, sourceGroupId }: EditorTabDrag, put: typeof moveHere) =>
    onChange((now) => {
      // what was only looked at has no place yet from which it could move
      const isPreview = now.previewFilesByGroup[sourceGroupId] === filePath;
      // Opening and moving happen in one change, so the session is never seen with only half of it
      // done.
      return put(isPreview ? openFile(now, filePath, sourceGroupId) : now, filePath, sourceGroupId);
    });
  // Without a target tab; a drop on the strip names one and the side of it.
  const moveHere = (now: CodeWorkspaceSession, path: string, source: string) =>
    moveFileToGroup(now, source, id, path);
  // The capture handlers make the group active before anything inside it reacts to the press or
  // focus. Only the active group gets the latest request, so the same file in another group isn't
  // moved as well. `key` mounts the view anew for another path, and `place` tells apart two groups
  // that show the same file.
  return (
    <section
      aria-label={shown ? fileNameOf(shown) : t("canvas.paneTitle", "分屏")}
      onPointerDownCapture={become}
      onFocusCapture={become}
      style={placeOf(pane)}
      className={cx(
        "absolute flex flex-col border-line",
        pane.left > 0 && "border-l",
        pane.top > 0 && "border-t",
      )}
    >
      <EditorTabStrip
        group={group}
        preview={preview}
        shown={shown}
        drag={drag}
        onDrag={onDrag}
        onDrop={(dropped, target) =>
          take(dropped, (now, path, source) =>
            moveFileToGroup(now, source, id, path, target?.targetFilePath, target?.position),
          )
        }
        onActivate={(path) => onChange((now) => lookAtFile(now, path, id))}
        onKeep={(path) => onChange((now) => openFile(now, path, id))}
        onClose={(path) => onClose([path])}
        menuOf={menuOf}
        onShowFiles={isFirst ? onShowFiles : undefined}
        endRef={setHeaderPlace}
      />
      <div className="relative flex min-h-0 flex-1 flex-col">
        {shown ? (
          <FileHeaderPlace value={headerPlace}>
            <ShownFile
              key={shown}
              path={shown}
              rootPath={rootPath}
              request={isActive && latest?.path === shown ? latest.request : undefined}
              place={`@${id}`}
              context={{ spaceId, tabScopeKey }}
              isPaneActive={isPaneActive && isActive}
            />
          </FileHeaderPlace>
        ) : (
          <EditorEmptyState
            rootPath={rootPath}
            recentlyClosedFiles={session.recentlyClosedFiles}
            onReopen={(path) => onChange((now) => openFile(now, path, id))}
          />
        )}
        {drag && (
          <DropZone
            canSplit={drag.sourceGroupId !== id || files.length > 1}
            onDrop={(dropped, side) => {
              // Ends the drag here as well: the move may take the tab out of its strip, and an
              // element that is gone may not report the end of its drag.
              onDrag(null);
              if (side)
                take(dropped, (now, path, source) => splitFileToNewGroup(now, source, id, path, side));
              else take(dropped, moveHere);
            }}
          />
        )}
      </div>
    </section>
  );
}

/**
 * The zone measured in shares of itself, so the edges are found alike for groups of any size.
 */
const WHOLE: Box = { left: 0, top: 0, width: 1, height: 1 };
/** How far from its edge a group is still divided, as a share of its width or height. */
const EDGE = 1 / 3;

interface DropZoneProps {
  /**
   * False where the tab is the only one of this very group; then the whole group takes the drop,
   * at the edges too.
   */
  canSplit: boolean;
  /** Called when a tab is dropped. Without a side it joins the group. */
  onDrop: (drag: EditorTabDrag, side: SplitSide | undefined) => void;
}

/** Lies over a file while a tab is dragged: at an edge the tab gets a group of its own. */
function DropZone({ canSplit, onDrop }: DropZoneProps) {
  // Where the tab would land, as shares of the zone; `undefined` while nothing is over it.
  const [box, setBox] = useState<Box>();
  // In a zone 600 wide and 400 high, a pointer 150 from the left and 200 from the top is at 0.25
  // and 0.5. The left edge is nearest, at 0.25, which is within a third, so the tab would split
  // off there. In the very middle the distance is 0.5 and there is no side.
  const sideAt = ({ currentTarget, clientX, clientY }: DragEvent) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const { side, distance } = nearestSide(WHOLE, (clientX - left) / width, (clientY - top) / height);
    return canSplit && distance <= EDGE ? side : undefined;
  };
  // The highlight takes no pointer events. Otherwise it would come under the pointer and set off
  // `dragleave`, which removes it again, and it would flicker.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard the tab's menu does the same
    <div
      onDragOver={(event) => {
        // During a drag the browser shows only the types, not the data, so the type has to tell
        // that it is a tab. Other things are left alone and can't be dropped here.
        if (!event.dataTransfer.types.includes(EDITOR_TAB_TYPE)) return;
        // Without this the browser allows no drop.
        event.preventDefault();
        event.dataTransfer.dropEffect = "move";
        const side = sideAt(event);
        // Shows the outcome beforehand: half of the group for a split, all of it for joining.
        setBox(side ? halfOf(WHOLE, side) : WHOLE);
      }}
      onDragLeave={() => setBox(undefined)}
      onDrop={(event) => {
        event.preventDefault();
        const dropped = parseEditorTab(event.dataTransfer);
        // The side is worked out again from the drop itself, not taken from the box. Data that
        // can't be read as a tab changes nothing.
        if (dropped) onDrop(dropped, sideAt(event));
      }}
      className="absolute inset-0 z-(--layer-panel)"
    >
      {box && (
        <div
          style={placeOf(box)}
          className="pointer-events-none absolute p-1 transition-[left,top,width,height] duration-(--motion-fast) motion-reduce:transition-none"
        >
          <div className="size-full rounded-card border-2 border-line-strong bg-selected opacity-60" />
        </div>
      )}
    </div>
  );
}
