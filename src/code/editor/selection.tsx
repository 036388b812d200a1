import type { EditorView } from "@codemirror/view";
import { MessageSquarePlus } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Keys } from "#src/ui/keys.tsx";

export interface SelectionSnapshot {
  text: string;
  /** The first selected line, from 1. */
  startLine: number;
  endLine: number;
  /** Where the selection is in the window; missing while it isn't drawn. */
  anchor?: { top: number; bottom: number; centerX: number };
}

/** What is selected in the editor; nothing without a selection. */
export function getSelectionSnapshot(view: EditorView): SelectionSnapshot | undefined {
  const { state } = view;
  const { from, to, empty } = state.selection.main;
  if (empty) return undefined;
  const last = state.doc.lineAt(to);
  const ends = [view.coordsAtPos(from, 1), view.coordsAtPos(to, -1)];
  const [start, end] = ends;
  return {
    text: state.sliceDoc(from, to),
    startLine: state.doc.lineAt(from).number,
    // whole lines end at the beginning of the next one, which isn't meant
    endLine: last.from === to ? last.number - 1 : last.number,
    ...(start &&
      end && {
        anchor: {
          top: Math.min(start.top, end.top),
          bottom: Math.max(start.bottom, end.bottom),
          centerX: (start.left + end.left) / 2,
        },
      }),
  };
}

const WIDTH_PX = 200;
const HEIGHT_PX = 32;
const GAP_PX = 4;

export interface SelectionChatToolbarProps {
  selection: SelectionSnapshot | undefined;
  onAddToChat: (selection: SelectionSnapshot) => void;
  /** The element whose left and right edges are those of the toolbar, too. */
  within?: Element | undefined;
  portalRoot?: HTMLElement | null;
}

/** What can be done with selected text, above it. */
export function SelectionChatToolbar({
  selection,
  onAddToChat,
  within,
  portalRoot,
}: SelectionChatToolbarProps) {
  const { t } = useTranslation("kivcode");
  const bar = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(WIDTH_PX);
  const text = selection?.text;
  useLayoutEffect(() => {
    if (text) setWidth(bar.current?.offsetWidth || WIDTH_PX);
  }, [text]);
  if (!selection?.text || !selection.anchor) return null;
  const { left, top } = placeToolbar(
    selection.anchor,
    width,
    (within ?? document.body).getBoundingClientRect(),
  );
  return createPortal(
    <div
      ref={bar}
      role="toolbar"
      tabIndex={-1}
      aria-label={t("preview.selectionToolbarLabel", "选区操作")}
      // the selection stays
      onMouseDown={(event) => event.preventDefault()}
      style={{ left, top }}
      className="fixed z-(--layer-panel) animate-fade-in rounded-sheet border border-line bg-raised p-0.5 shadow-floating"
    >
      <Button
        variant="ghost"
        className="px-2"
        icon={<MessageSquarePlus size={14} />}
        onClick={() => onAddToChat(selection)}
      >
        {t("preview.addToChat", "添加到对话")}
        <span className="ml-1 text-sm text-faint">
          <Keys>Mod+L</Keys>
        </span>
      </Button>
    </div>,
    portalRoot ?? document.body,
  );
}

/** Places the toolbar above the selection, or below where that is out of sight. */
export function placeToolbar(
  { top, bottom, centerX }: NonNullable<SelectionSnapshot["anchor"]>,
  width: number,
  edges: { left: number; right: number },
) {
  const above = top - HEIGHT_PX - GAP_PX;
  const left = Math.max(Math.min(centerX - width / 2, edges.right - width - GAP_PX), edges.left + GAP_PX);
  return { left: Math.round(left), top: Math.round(above >= GAP_PX ? above : bottom + GAP_PX) };
}
