import { autoUpdate, flip, hide, offset, shift, useFloating } from "@floating-ui/react-dom";
import { type Editor, posToDOMRect } from "@tiptap/core";
import { type EditorState, NodeSelection } from "@tiptap/pm/state";
import { CellSelection } from "@tiptap/pm/tables";
import { useEditorState } from "@tiptap/react";
import {
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { Toolbar } from "#src/ui/toolbar.tsx";
import { isFormula } from "../formulas/nodes.ts";
import { usePaneActions } from "../paneActions.ts";
import { watchContextMenuGestures } from "./contextMenuGestures.ts";

export interface DocBubbleMenuProps {
  editor: Editor;
  /** Whether one of the menu's tools has a menu of its own open. */
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The element within which the menu stays, and with which it scrolls. */
  boundaryRef?: RefObject<HTMLElement | null>;
  /** The tools. */
  children: ReactNode;
}

/** The tools for words, above those that are selected. */
export function DocBubbleMenu({ editor, open, onOpenChange, boundaryRef, children }: DocBubbleMenuProps) {
  const { t } = useTranslation("kivdoc");
  const isHeldBack = useGestures(editor);
  const isChosen = useEditorState({ editor, selector: () => editor.isEditable && hasWords(editor.state) });
  const isShown = open || (isChosen && !isHeldBack);

  const cleanUp = useEffectEvent(() => {
    // what closed took the keyboard with it
    if (!editor.isDestroyed && isChosen) editor.view.focus();
  });
  const wasOpen = useRef(open);
  useEffect(() => {
    if (wasOpen.current && !open) cleanUp();
    wasOpen.current = open;
  }, [open]);
  const tellClosed = useEffectEvent(() => onOpenChange(false));
  useEffect(() => {
    if (!isShown) return undefined;
    return () => tellClosed();
  }, [isShown]);

  return (
    <SelectionBox
      editor={editor}
      isShown={isShown}
      isKept={open}
      boundaryRef={boundaryRef}
      label={t("selection.tools", "文字工具")}
      className="kivdoc-bubble-menu"
    >
      {children}
    </SelectionBox>
  );
}

export interface ImageBubbleMenuProps {
  editor: Editor;
  boundaryRef?: RefObject<HTMLElement | null>;
  children: ReactNode;
}

/** The tools for a picture, above the chosen one. */
export function ImageBubbleMenu({ editor, boundaryRef, children }: ImageBubbleMenuProps) {
  const { t } = useTranslation("kivdoc");
  const isShown = useEditorState({
    editor,
    selector: () => editor.isEditable && isImageNodeSelection(editor.state),
  });
  return (
    <SelectionBox
      editor={editor}
      isShown={isShown}
      isKept={false}
      boundaryRef={boundaryRef}
      label={t("selection.imageTools", "图片工具")}
      className="kivdoc-image-bubble-menu"
    >
      {children}
    </SelectionBox>
  );
}

const isImageNodeSelection = ({ selection }: EditorState) =>
  selection instanceof NodeSelection && selection.node.type.name === "image";

/** Code stays as it is, and what is no text has tools of its own. */
function hasWords({ selection, doc }: EditorState): boolean {
  if (selection.empty || selection instanceof NodeSelection) return false;
  if (selection instanceof CellSelection) return true;
  let isText = false;
  doc.nodesBetween(selection.from, selection.to, (node) => {
    isText ||= node.isText || isFormula(node);
    return !isText && !node.type.spec.code;
  });
  return isText;
}

export interface SelectionBoxProps {
  editor: Editor;
  isShown: boolean;
  /** Whether the box stays also while the keyboard is elsewhere. */
  isKept: boolean;
  boundaryRef?: RefObject<HTMLElement | null> | undefined;
  label: string;
  className: string;
  children: ReactNode;
}

/** A box above what is selected, as long as the keyboard is in the text or in the box itself. */
export function SelectionBox({ isShown, isKept, ...rest }: SelectionBoxProps) {
  const [hasFocus, setFocus] = useState(false);
  const isFocused = useEditorState({ editor: rest.editor, selector: ({ editor }) => editor.isFocused });
  // while it is hidden, nothing is drawn for any letter
  return isShown && (isFocused || hasFocus || isKept) && <ShownBox {...rest} onFocusChange={setFocus} />;
}

interface ShownBoxProps extends Omit<SelectionBoxProps, "isShown" | "isKept"> {
  onFocusChange: (hasFocus: boolean) => void;
}

function ShownBox({ editor, boundaryRef, label, className, children, onFocusChange }: ShownBoxProps) {
  const { from, to } = useEditorState({
    editor,
    selector: () => ({ from: editor.state.selection.from, to: editor.state.selection.to }),
  });
  // filled only after the first drawing
  const boundary = useSyncExternalStore(neverTells, () => boundaryRef?.current ?? null);
  const limits = { boundary: boundary ?? undefined, padding: 8 };
  const { refs, floatingStyles, update, middlewareData } = useFloating({
    placement: "top",
    middleware: [offset(10), flip(limits), shift(limits), hide(limits)],
    whileElementsMounted: autoUpdate,
  });
  useLayoutEffect(() => {
    refs.setReference({
      contextElement: editor.view.dom,
      getBoundingClientRect: () => rectOf(editor),
    });
    update();
  }, [editor, refs, update, from, to]);
  const box = useRef<HTMLDivElement>(null);
  usePaneActions(editor, { focusTools: () => box.current?.querySelector<HTMLElement>("button")?.focus() });
  // its end takes the focus along
  useEffect(() => () => onFocusChange(false), [onFocusChange]);

  return createPortal(
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its toolbar has the buttons
    <div
      ref={(element) => {
        box.current = element;
        refs.setFloating(element);
      }}
      style={floatingStyles}
      // a press leaves the keyboard in the text
      onMouseDown={(event) => event.preventDefault()}
      onFocus={() => onFocusChange(true)}
      onBlur={() => onFocusChange(false)}
      onKeyDown={(event) => {
        if (event.key === "Escape" && !event.defaultPrevented) editor.view.focus();
      }}
      className={cx(
        className,
        "z-(--layer-panel) w-max rounded-card border border-line bg-raised p-[3px] text-base shadow-floating",
        middlewareData.hide?.referenceHidden && "invisible",
      )}
    >
      <Toolbar aria-label={label} entries={[]}>
        {children}
      </Toolbar>
    </div>,
    boundary ?? document.body,
  );
}

/** The box around a selection. Of cells, around all that are selected, with the handles at their table's edge. */
function rectOf({ view, state: { selection } }: Editor): DOMRect {
  if (!(selection instanceof CellSelection)) return posToDOMRect(view, selection.from, selection.to);
  const cells = selection.ranges
    .map(({ $from }) => view.nodeDOM($from.pos - 1))
    .filter((cell) => cell instanceof Element);
  const boxes = cells.map((cell) => cell.getBoundingClientRect());
  const [left, top] = [Math.min(...boxes.map((box) => box.left)), Math.min(...boxes.map((box) => box.top))];
  const [right, bottom] = [
    Math.max(...boxes.map((box) => box.right)),
    Math.max(...boxes.map((box) => box.bottom)),
  ];
  return new DOMRect(left, top - TABLE_HANDLES_PX, right - left, bottom - top + TABLE_HANDLES_PX);
}

const TABLE_HANDLES_PX = 20;

const neverTells = () => () => {};

/**
 * Whether the menu is held back: while a selection is being drawn, and when it only came with the browser's own menu.
 */
function useGestures(editor: Editor): boolean {
  const [isHeldBack, setHeldBack] = useState(false);
  useEffect(() => {
    const { dom } = editor.view;
    const gestures = watchContextMenuGestures(dom, () => editor.state.selection.empty);
    let isPressed = false;
    const judge = () => setHeldBack(isPressed || gestures.isByContextMenu());
    const press = () => {
      isPressed = true;
      judge();
    };
    const letGo = () => {
      isPressed = false;
      // the editor learns of the new selection a moment later
      setTimeout(judge);
    };
    dom.addEventListener("mousedown", press);
    window.addEventListener("mouseup", letGo, true);
    window.addEventListener("dragend", letGo, true);
    editor.on("selectionUpdate", judge);
    return () => {
      gestures.end();
      dom.removeEventListener("mousedown", press);
      window.removeEventListener("mouseup", letGo, true);
      window.removeEventListener("dragend", letGo, true);
      editor.off("selectionUpdate", judge);
    };
  }, [editor]);
  return isHeldBack;
}
