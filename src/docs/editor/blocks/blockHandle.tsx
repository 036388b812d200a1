/*
 * Stands a small handle beside the block under the pointer and keeps its place as a document
 * position plus a height. The pointer moves that place, and the grip writes its position into
 * data-block-pos, from which clicks and drags read the block back. A drag puts its range into a
 * ref shared with useBlockDrop, which shows the line and makes the move. The menu opens from the
 * grip or by the pane's openBlockMenu action, and settles the selection first. While the menu is
 * open or a drag runs, pointer moves leave the handle where it is.
 */
import type { Editor } from "@tiptap/core";
import { GripVertical, Plus } from "lucide-react";
import { type DragEvent, type RefObject, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { usePaneActions } from "../paneActions.ts";
import { useFollowedPointer } from "../useFollowedPointer.ts";
import { useBlockEntries } from "./blockEntries.tsx";
import { addBlockBelow } from "./changeBlocks.ts";
import { type BlockRange, selectBlocks, selectedBlocks, sliceOf } from "./moveBlocks.ts";
import { blockAtPoint, resolveBlockFromElement } from "./resolveBlock.ts";
import { useBlockDrop } from "./useBlockDrop.ts";

export interface BlockHandleProps {
  editor: Editor;
  /** The text's column, in whose margin the handle stands. */
  columnRef: RefObject<HTMLElement | null>;
  /** The pane, in which the pointer is followed. */
  boundaryRef: RefObject<HTMLElement | null>;
}

/**
 * The position is where the block starts in the document; top is the middle of its first line in
 * pixels, counted from the top of the column.
 */
interface Place {
  position: number;
  top: number;
}

/** Beside the block under the pointer: adds one below, drags it elsewhere, or opens all that can be done with it. */
export function BlockHandle({ editor, columnRef, boundaryRef }: BlockHandleProps) {
  const { t } = useTranslation("kivdoc");
  const [place, setPlace] = useState<Place | null>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const grip = useRef<HTMLButtonElement>(null);
  // A ref and not state, because the drag listeners read and change it between renders. A range in
  // it means that a drag by the handle is under way.
  const dragged = useRef<BlockRange>(null);
  const dropLine = useBlockDrop({ editor, columnRef, boundaryRef, dragged });
  /** What an entry does that leads out of the text: the menu gives the keyboard back to that first. */
  const afterMenu = useRef<(() => void) | null>(null);
  const entries = useBlockEntries(editor, isMenuOpen, (work) => {
    afterMenu.current = work;
  });

  // Null when the block has no element of its own or the column is not mounted, and then no handle
  // is drawn. Counting from the column keeps the number right for absolute placing, however far
  // the text is scrolled.
  const placeAt = (position: number): Place | null => {
    const element = editor.view.nodeDOM(position);
    const column = columnRef.current;
    if (!(element instanceof HTMLElement) || !column) return null;
    return { position, top: firstLineOf(element) - column.getBoundingClientRect().top };
  };
  useFollowedPointer(editor, boundaryRef, {
    follow(x, y) {
      if (isMenuOpen || dragged.current || !editor.isEditable) return;
      const block = blockAtPoint(editor, x, y);
      // Pointer moves come often. Handing back the old object when nothing differs lets React skip
      // the render.
      setPlace((now) => {
        const next = block && placeAt(block.from);
        return now && next && now.position === next.position && now.top === next.top ? now : next;
      });
    },
    leave() {
      // its menu hangs on it
      if (!isMenuOpen && !dragged.current) setPlace(null);
    },
  });

  // A selection that already covers the block is kept, so a click on the grip of one of three
  // selected blocks opens the menu for all three. Otherwise the block itself gets selected.
  const openMenu = (blocks: BlockRange | null) => {
    if (!blocks) return;
    // in a table the caret says which row and column is meant
    if (!isWithinSelection(editor, blocks) && !hasCaretInTable(editor, blocks))
      editor.view.dispatch(selectBlocks(editor.state.tr, blocks).setMeta("addToHistory", false));
    // The menu is drawn inside the handle, so opening it by key, with no block under the pointer,
    // needs a place first.
    setPlace(placeAt(blocks.from));
    setMenuOpen(true);
  };
  usePaneActions(editor, { openBlockMenu: () => openMenu(selectedBlocks(editor.state.selection)) });

  // Goes by the position written on the grip, looked up in the document as it is now; null if it
  // lies outside. A paragraph of 5 letters at 10 has size 7, which gives 10 to 17.
  const blockOfGrip = (): BlockRange | null => {
    const found = grip.current && resolveBlockFromElement(editor, grip.current);
    return found && { from: found.nodePos, to: found.nodePos + found.node.nodeSize };
  };
  const startDrag = (event: DragEvent) => {
    const own = blockOfGrip();
    if (!own) return;
    // The grip of a block within the selection carries the whole selection. The result cannot be
    // null here, as isWithinSelection has just found such a range.
    const blocks = isWithinSelection(editor, own) ? selectedBlocks(editor.state.selection)! : own;
    // From here on useBlockDrop takes the drag events for itself; while this is null it lets them
    // pass.
    dragged.current = blocks;
    const { dom, text } = editor.view.serializeForClipboard(sliceOf(editor.state.doc, blocks));
    event.dataTransfer.setData("text/html", dom.innerHTML);
    event.dataTransfer.setData("text/plain", text);
    event.dataTransfer.effectAllowed = "copyMove";
    // The picture under the pointer is the first block, even when several travel.
    const shown = editor.view.nodeDOM(blocks.from);
    if (shown instanceof HTMLElement) event.dataTransfer.setDragImage(shown, 0, 0);
  };

  return (
    <>
      {dropLine !== null && (
        <div
          aria-hidden
          style={{ top: dropLine - 1 }}
          className="pointer-events-none absolute inset-x-0 h-0.5 rounded-full bg-mark"
        />
      )}
      {place && (
        <div
          contentEditable={false}
          style={{ top: place.top - 12 }}
          className="absolute right-full flex pr-1 text-faint"
        >
          <IconButton
            size="small"
            tabIndex={-1}
            label={t("blockHandle.add", "在下方添加")}
            className="w-5 text-faint"
            onClick={() => addBlockBelow(editor, place.position)}
          >
            <Plus size={16} />
          </IconButton>
          <IconButton
            ref={grip}
            size="small"
            tabIndex={-1}
            draggable
            data-block-pos={place.position}
            aria-haspopup="menu"
            aria-expanded={isMenuOpen}
            label={t("blockHandle.menu", "拖动以移动，点击打开菜单")}
            shortcut="Mod+/"
            className="w-5 cursor-grab text-faint"
            onDragStart={startDrag}
            onDragEnd={() => {
              // Also reached when the drag is given up without a drop. Left set, it would keep the
              // handle from following the pointer.
              dragged.current = null;
            }}
            onClick={() => openMenu(blockOfGrip())}
          >
            <GripVertical size={16} />
          </IconButton>
          <Menu open={isMenuOpen} onOpenChange={setMenuOpen}>
            <MenuTrigger>
              <span aria-hidden className="pointer-events-none absolute inset-0" />
            </MenuTrigger>
            <MenuContent
              onCloseAutoFocus={(event) => {
                // Keeps the menu from giving the focus to its trigger. The text gets it first and
                // the entry's work runs after that, so work that moves the focus has the last
                // word. Clearing it keeps the next closing from running it again.
                event.preventDefault();
                editor.view.focus();
                afterMenu.current?.();
                afterMenu.current = null;
              }}
            >
              <MenuEntries entries={entries} />
            </MenuContent>
          </Menu>
        </div>
      )}
    </>
  );
}

/**
 * Both bounds are strict, so a table selected as a whole does not count: its selection starts
 * exactly at from.
 */
function hasCaretInTable({ state: { doc, selection } }: Editor, { from, to }: BlockRange): boolean {
  return doc.nodeAt(from)?.type.name === "table" && selection.from > from && selection.to < to;
}

/**
 * A mere caret counts as no selection, even inside the block.
 */
function isWithinSelection({ state }: Editor, { from, to }: BlockRange): boolean {
  const selected = state.selection.empty ? null : selectedBlocks(state.selection);
  return selected !== null && selected.from <= from && selected.to >= to;
}

/** The middle of a block's first line, from the top of the window. */
function firstLineOf(element: HTMLElement): number {
  const { top } = element.getBoundingClientRect();
  const { lineHeight, paddingTop } = getComputedStyle(element);
  return top + (Number.parseFloat(paddingTop) || 0) + (Number.parseFloat(lineHeight) || 24) / 2;
}
