/*
 * Turns the selected words into a formula, or a formula back into text, with one toolbar button.
 * The node at the start of the selection decides both how the button looks and which way a click
 * goes, so a formula further on in the selection doesn't count.
 */
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { Sigma } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { ToolbarItem } from "#src/ui/toolbar.tsx";
import { isFormula } from "../formulas/nodes.ts";

/** Makes a formula of the selected words, and back. */
export function MathSelector({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivdoc");
  const isOnFormula = useEditorState({ editor, selector: () => hasFormula(editor) });
  const toggle = () => {
    const { from, to } = editor.state.selection;
    // Blocks are joined by a space: "a" and "b" in two paragraphs give "a b". If no text comes out
    // and no formula is selected, the click does nothing.
    const latex = editor.state.doc.textBetween(from, to, " ");
    if (isOnFormula) editor.chain().focus().unsetLatex().run();
    else if (latex) editor.chain().focus().setLatex({ latex }).run();
  };
  return (
    <ToolbarItem>
      <IconButton label={t("slash.math", "数学公式")} pressed={isOnFormula} onClick={toggle}>
        <Sigma size={16} />
      </IconButton>
    </ToolbarItem>
  );
}

/** The selection begins with one. */
const hasFormula = ({ state: { selection, doc } }: Editor) => isFormula(doc.nodeAt(selection.from));
