import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { type ReactNode, type RefObject, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ToolbarLine } from "#src/ui/toolbar.tsx";
import { usePaneActions } from "../paneActions.ts";
import { TableSelectionDeleteButton } from "../tables/tableSelectionDeleteButton.tsx";
import { ColorSelector } from "./colorSelector.tsx";
import { DocBubbleMenu, SelectionBox } from "./docBubbleMenu.tsx";
import { LinkCard } from "./linkCard.tsx";
import { LinkSelector } from "./linkSelector.tsx";
import { MathSelector } from "./mathSelector.tsx";
import { NodeSelector } from "./nodeSelector.tsx";
import { TextButtons } from "./textButtons.tsx";

export interface SelectionMenuProps {
  editor: Editor;
  boundaryRef: RefObject<HTMLElement | null>;
  /** What else can be done with words: comment on them, take them to the chat. */
  children?: ReactNode;
}

/** All that can be done with selected words. One of its menus is open at a time. */
export function SelectionMenu({ editor, boundaryRef, children }: SelectionMenuProps) {
  const [openTool, setOpenTool] = useState<"kind" | "link" | "color">();
  const tool = (name: NonNullable<typeof openTool>) => ({
    editor,
    open: openTool === name,
    onOpenChange: (open: boolean) => setOpenTool((now) => (open ? name : now === name ? undefined : now)),
  });
  usePaneActions(editor, {
    openLinkField: () => {
      if (editor.isActive("link")) editor.commands.extendMarkRange("link");
      if (!editor.state.selection.empty) setOpenTool("link");
    },
  });
  return (
    <>
      <LinkCard editor={editor} boundaryRef={boundaryRef} onEdit={() => setOpenTool("link")} />
      <DocBubbleMenu
        editor={editor}
        boundaryRef={boundaryRef}
        open={openTool !== undefined}
        onOpenChange={(open) => !open && setOpenTool(undefined)}
      >
        <NodeSelector {...tool("kind")} />
        <ToolbarLine />
        <TextButtons editor={editor} />
        <MathSelector editor={editor} />
        <LinkSelector {...tool("link")} />
        <ColorSelector {...tool("color")} />
        {children && <ToolbarLine />}
        {children}
        <TableSelectionDeleteButton editor={editor} />
      </DocBubbleMenu>
    </>
  );
}

/** The menu for whoever may not write: they still comment on words, and take them to the chat. */
export function ReaderMenu({ editor, boundaryRef, children }: SelectionMenuProps) {
  const { t } = useTranslation("kivdoc");
  const isShown = useEditorState({ editor, selector: () => !editor.state.selection.empty });
  useEffect(() => {
    const keepInside = () => endSelectionInside(editor.view.dom);
    document.addEventListener("mouseup", keepInside);
    return () => document.removeEventListener("mouseup", keepInside);
  }, [editor]);
  return (
    <SelectionBox
      editor={editor}
      isShown={isShown}
      isKept={false}
      boundaryRef={boundaryRef}
      label={t("selection.tools", "文字工具")}
      className="kivdoc-bubble-menu"
    >
      {children}
    </SelectionBox>
  );
}

/** The browser selects on beyond a text that can't be written in, as by a triple click into its last line. */
function endSelectionInside(text: HTMLElement): void {
  const selection = document.getSelection();
  const { anchorNode, focusNode } = selection ?? {};
  if (!anchorNode || !focusNode || !text.contains(anchorNode) || text.contains(focusNode)) return;
  const isBehind = text.compareDocumentPosition(focusNode) & Node.DOCUMENT_POSITION_FOLLOWING;
  selection!.extend(text, isBehind ? text.childNodes.length : 0);
}
