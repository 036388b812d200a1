/*
 * Opens the formula dialog, either through the pane action `editFormula` or by a double click on a
 * formula, and writes the result into the document. `edited` holds the starting text and the
 * target place. While the dialog is open each change of the document moves that place along, so
 * that confirming reaches the same formula.
 */
import type { Editor } from "@tiptap/core";
import type { Transaction } from "@tiptap/pm/state";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { formatKeys } from "#src/ui/keys.tsx";
import { usePaneActions } from "../paneActions.ts";
import { MathFormulaDialog } from "./mathFormulaDialog.tsx";
import { findMathNodeAtEvent, isFormula } from "./nodes.ts";

interface Edited {
  latex: string;
  /** The formula's place; null for a new one at the caret. */
  position: number | null;
}

/** A new formula, or another text for the one that somebody has pressed twice. */
export function FormulaEditor({ editor }: { editor: Editor }) {
  const { t } = useTranslation("kivdoc");
  const [edited, setEdited] = useState<Edited | null>(null);
  const [isOpen, setOpen] = useState(false);
  const edit = (formula: Edited) => {
    setEdited(formula);
    setOpen(true);
  };
  usePaneActions(editor, { editFormula: edit });
  useEffect(() => {
    const { dom } = editor.view;
    // others may be writing above it while the dialog is open
    const follow = ({ transaction: { docChanged, mapping } }: { transaction: Transaction }) => {
      // A formula at 20 moves to 25 when five letters are inserted at 3. A null position stays
      // null, since a new formula goes to wherever the selection is on confirming. The updater
      // form lets this listener work without knowing the latest `edited`.
      if (docChanged)
        setEdited((now) => (now?.position == null ? now : { ...now, position: mapping.map(now.position) }));
    };
    const open = (event: MouseEvent) => {
      const formula = editor.isEditable ? findMathNodeAtEvent(editor, event) : null;
      if (!formula) return;
      // Both are set together, because the dialog copies its starting text in the render in which
      // it opens.
      setEdited(formula);
      setOpen(true);
    };
    dom.addEventListener("dblclick", open);
    editor.on("transaction", follow);
    return () => {
      dom.removeEventListener("dblclick", open);
      editor.off("transaction", follow);
    };
  }, [editor]);
  return (
    <MathFormulaDialog
      open={isOpen}
      initialLatex={edited?.latex}
      title={t("formula.title", "数学公式")}
      placeholder={t("formula.placeholder", "输入 LaTeX，例如 \\frac{a}{b}")}
      previewLabel={t("formula.preview", "预览")}
      previewEmpty={t("formula.previewEmpty", "公式会显示在这里")}
      hint={t("formula.hint", "按 {{keys}} 完成", { keys: formatKeys("Mod+Enter") })}
      cancelLabel={t("cancel", "取消")}
      confirmLabel={t("formula.confirm", "完成")}
      onOpenChange={setOpen}
      onConfirm={(latex) => {
        setOpen(false);
        if (edited) write(editor, edited, latex);
      }}
    />
  );
}

function write(editor: Editor, { position }: Edited, latex: string): void {
  const { state, view } = editor;
  if (position === null) {
    const { $from, empty } = state.selection;
    // alone in its line it is shown large
    const isAlone = empty && $from.parent.content.size === 0 && $from.parent.type.name === "paragraph";
    if (isAlone) editor.chain().focus().insertContent({ type: "mathematicsBlock", attrs: { latex } }).run();
    else editor.chain().focus().setLatex({ latex }).run();
    return;
  }
  // The formula may have been deleted while the dialog was open. Then nothing is written and the
  // editor just gets the focus back.
  if (isFormula(state.doc.nodeAt(position)))
    view.dispatch(state.tr.setNodeAttribute(position, "latex", latex));
  view.focus();
}
