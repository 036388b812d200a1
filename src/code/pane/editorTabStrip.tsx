/*
 * Draws the tabs of one group and lets them be dragged, within the strip and to other groups. A
 * drag begins in `FileTab`, which writes the file and its group into the browser's data and
 * reports it upwards a moment later. The strip under the pointer then works out from the places of
 * its tabs where the dragged one would land, and marks that side. A drop reads the data back and
 * hands it on with a freshly measured target; the strip itself moves nothing. The parent owns the
 * files and the drag, while the mark and the open menu are kept here.
 */
import { PanelLeft, X } from "lucide-react";
import { type DragEvent, type MouseEvent, type Ref, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { writeContextDragData } from "#src/chat/runtime/dragData.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { useSaveStatus } from "#src/shell/unsavedResources.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { onMiddleClick } from "#src/ui/middleClick.ts";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { scrollByWheel } from "#src/ui/wheel.ts";
import { fileTabKey, UnsavedDot } from "../tree/unsavedDot.tsx";
import {
  EDITOR_TAB_TYPE,
  type EditorTabDrag,
  type InsertionTarget,
  insertionTarget,
  parseEditorTab,
  setTabDragImage,
} from "./editorDrag.ts";
import type { EditorGroup } from "./session.ts";

export interface EditorTabStripProps {
  group: EditorGroup;
  /**
   * Not contained in the open files of the group; the strip adds it as the last tab.
   */
  preview: string | undefined;
  /** The file that shows. */
  shown: string | null;
  /** The tab that is dragged, from any group. */
  drag: EditorTabDrag | null;
  /**
   * Called with `null` when the drag is over, by a drop or without one.
   */
  onDrag: (drag: EditorTabDrag | null) => void;
  /**
   * Without a target when the strip has no tabs beside which the file could stand.
   */
  onDrop: (drag: EditorTabDrag, target: InsertionTarget | undefined) => void;
  onActivate: (path: string) => void;
  /** A file that was only looked at stays. */
  onKeep: (path: string) => void;
  onClose: (path: string) => void;
  menuOf: (path: string) => MenuEntry[];
  /** Leads back to the files, where there is no room for both. */
  onShowFiles: (() => void) | undefined;
  /** The element in which it stands what the file that shows can be asked for. */
  endRef: Ref<HTMLSpanElement>;
}

/** The open files of a group. */
export function EditorTabStrip(props: EditorTabStripProps) {
  const { group, preview, shown, drag, onDrag, onDrop, menuOf, onShowFiles, endRef } = props;
  const { t } = useTranslation(["context", "kivcode"]);
  const strip = useRef<HTMLDivElement>(null);
  const [target, setTarget] = useState<InsertionTarget>();
  // One menu serves all tabs, so it remembers whose it is along with where it opens.
  const [menu, setMenu] = useState<{ path: string; x: number; y: number } | null>(null);
  const files = preview ? [...group.openFiles, preview] : group.openFiles;
  // The selected element is the button in the tab; its parent is the whole tab, with the close
  // button, and that is brought into sight. This runs after the render, when the newly shown tab
  // is already marked as selected.
  useEffect(() => {
    strip.current
      ?.querySelector("[aria-selected=true]")
      ?.parentElement?.scrollIntoView({ inline: "nearest" });
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- it decides which tab that is
  }, [shown]);

  // Measured at each call, since the strip may have scrolled. Both the tabs' left edges and
  // `clientX` count from the window. With two tabs 100 wide that begin at 0 and 100, a pointer at
  // 40 lands before the first, at 120 before the second and at 160 after it.
  const targetAt = ({ clientX }: DragEvent) =>
    insertionTarget(
      [...(strip.current?.querySelectorAll<HTMLElement>("[data-editor-tab]") ?? [])].map((tab) => ({
        path: tab.dataset["editorTab"]!,
        left: tab.getBoundingClientRect().left,
        width: tab.offsetWidth,
      })),
      clientX,
    );
  const isOurs = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(EDITOR_TAB_TYPE);
  const allow = (event: DragEvent) => {
    // Anything that isn't an editor tab passes through untouched, for elements further out to deal
    // with.
    if (!isOurs(event)) return;
    // The browser allows a drop only where this event is prevented.
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = "move";
    // `drag` is set a moment after the drag has begun; until then there is no mark.
    if (drag) setTarget(targetAt(event));
  };
  // Takes the data from the event, as this strip may belong to another group than the tab. Mark
  // and drag are cleared in any case, even if the data can't be read and nothing moves.
  const put = (event: DragEvent) => {
    if (!isOurs(event)) return;
    event.preventDefault();
    event.stopPropagation();
    const dropped = parseEditorTab(event.dataTransfer);
    if (dropped) onDrop(dropped, targetAt(event));
    setTarget(undefined);
    onDrag(null);
  };
  // The area that takes a drop is wider than the tab list: the free room behind the last tab
  // belongs to it, and a tab let go there comes to stand after the last one. Just one tab is a
  // stop for the tab key, the one that shows or else the first; from there the arrow keys lead on.
  return (
    <header className="flex h-9 shrink-0 items-center gap-0.5 px-2 select-none">
      {onShowFiles && (
        <IconButton size="small" label={t("kivcode:sidebar.filesSection", "目录")} onClick={onShowFiles}>
          <PanelLeft size={16} />
        </IconButton>
      )}
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- takes tabs; at the keyboard their menu does the same */}
      <div
        onDragOver={allow}
        onDragLeave={() => setTarget(undefined)}
        onDrop={put}
        className="flex h-full min-w-0 flex-1 items-center"
      >
        <div
          ref={strip}
          role="tablist"
          tabIndex={-1}
          aria-label={t("kivcode:editor.openFiles", "打开的文件")}
          onKeyDown={(event) => moveFocusByArrows(event, "[role=tab]")}
          onWheel={scrollByWheel}
          className="-mx-1 flex min-w-0 items-center gap-0.5 overflow-x-auto p-1 outline-none [scrollbar-width:none]"
        >
          {files.map((path, index) => (
            <FileTab
              key={path}
              {...props}
              path={path}
              name={shortestName(path, files)}
              isPreview={path === preview}
              isStop={path === (shown ?? files[0])}
              landing={drag && target?.targetFilePath === path ? target.position : undefined}
              isLast={index === files.length - 1}
              onMenu={(event) => {
                // Keeps the browser's own menu away.
                event.preventDefault();
                const { left, bottom } = event.currentTarget.getBoundingClientRect();
                // A menu opened at the keyboard may come without a pointer position, as 0 and 0.
                // Then it opens at the lower left corner of the tab instead of the corner of the
                // window.
                const isAtPointer = event.clientX > 0 || event.clientY > 0;
                setMenu({
                  path,
                  x: isAtPointer ? event.clientX : left,
                  y: isAtPointer ? event.clientY : bottom,
                });
              }}
            />
          ))}
        </div>
      </div>
      <span ref={endRef} className="flex shrink-0 items-center gap-1 text-sm" />
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={menuOf(menu.path)} />}
      </ContextMenu>
    </header>
  );
}

/** A file's name, with its folder where another open file has the same one. */
function shortestName(path: string, files: readonly string[]): string {
  // With "/p/a/index.ts" and "/p/b/index.ts" open, the tabs read "a/index.ts" and "b/index.ts",
  // while "/p/main.ts" beside them stays "main.ts". Only the files of this group are compared.
  const name = fileNameOf(path);
  const isAlone = !files.some((other) => other !== path && fileNameOf(other) === name);
  return isAlone ? name : path.split("/").slice(-2).join("/");
}

/**
 * Gets all that the strip gets, and besides it what holds for this one tab.
 */
interface FileTabProps extends EditorTabStripProps {
  path: string;
  /**
   * Already made longer where another tab has the same name; the whole path is in the tooltip.
   */
  name: string;
  isPreview: boolean;
  /** Whether the tab key enters the strip here. */
  isStop: boolean;
  isLast: boolean;
  /** The side of the tab on which the dragged one would come to stand. */
  landing: InsertionTarget["position"] | undefined;
  onMenu: (event: MouseEvent<HTMLElement>) => void;
}

function FileTab({
  group,
  path,
  name,
  shown,
  isPreview,
  isStop,
  landing,
  onDrag,
  onActivate,
  onKeep,
  onClose,
  onMenu,
}: FileTabProps) {
  const { t } = useTranslation("context");
  const isShown = path === shown;
  // Whatever the status is, having one counts as unsaved; only `undefined` means that nothing is
  // waiting.
  const isUnsaved = useSaveStatus(fileTabKey(path)) !== undefined;
  // A double click first counts as clicks, so the file is shown and then kept. While the pointer
  // is over the tab, the unsaved dot gives way to the close button, which takes the same corner.
  // An unsaved tab that shows hides that button until then.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the menu and the middle button of the whole tab
    <div
      role="presentation"
      draggable
      data-editor-tab={path}
      onDragStart={(event) => {
        // The group goes along because the same file may be open in several, and the drop has to
        // know which one gives it away.
        const drag: EditorTabDrag = { filePath: path, sourceGroupId: group.id };
        // The type of its own is what strips and drop zones recognize while the data can't be read
        // yet.
        event.dataTransfer.setData(EDITOR_TAB_TYPE, JSON.stringify(drag));
        // For places that take only text: they get the path.
        event.dataTransfer.setData("text/plain", path);
        const ref = { id: `code_file:${path}`, type: "code_file", resourceId: path, label: name };
        // The same drag can also end as a context reference; `name` is the label, with the folder
        // if the tab shows it.
        writeContextDragData(event.dataTransfer, ref);
        // Strips and drop zones ask for "move", which has to be among the effects allowed here, or
        // the browser would refuse the drop.
        event.dataTransfer.effectAllowed = "copyMove";
        setTabDragImage(event, event.currentTarget);
        // a page that changes while the drag begins makes the browser give it up
        setTimeout(() => onDrag(drag));
      }}
      onDragEnd={() => setTimeout(() => onDrag(null))}
      onContextMenu={onMenu}
      {...onMiddleClick(() => onClose(path))}
      onDoubleClick={() => onKeep(path)}
      className={cx(
        "group/tab relative flex h-6 max-w-50 min-w-12 shrink-0 items-center rounded-control text-sm",
        isShown ? "bg-selected text-foreground" : "text-muted hover:bg-hover",
        landing && "after:absolute after:inset-y-0 after:w-0.5 after:bg-mark",
        landing === "before" && "after:-left-px",
        landing === "after" && "after:-right-px",
      )}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isShown}
        tabIndex={isStop ? 0 : -1}
        title={path}
        onClick={() => onActivate(path)}
        onKeyDown={({ key }) => key === "Delete" && onClose(path)}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-control px-2 focus-visible:-outline-offset-2"
      >
        <span className={cx("truncate", isPreview && "text-muted", isShown && !isUnsaved && "mr-4")}>
          {name}
        </span>
        <span
          className={cx(
            "flex empty:hidden",
            isShown ? "group-hover/tab:invisible" : "group-hover/tab:opacity-0",
          )}
        >
          <UnsavedDot path={path} />
        </span>
      </button>
      <button
        type="button"
        // at the keyboard and for screen readers there are Delete and the tab's menu
        aria-hidden
        tabIndex={-1}
        title={t("tab.menu.close", "关闭标签")}
        onClick={() => onClose(path)}
        className={cx(
          "absolute right-0.5 z-1 flex size-5 items-center justify-center rounded-[4px] group-hover/tab:opacity-100 hover:bg-hover",
          (!isShown || isUnsaved) && "opacity-0",
          !isShown && "group-hover/tab:bg-hover",
        )}
      >
        <X size={14} aria-hidden />
      </button>
    </div>
  );
}
