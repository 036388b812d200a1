import type { Editor } from "@tiptap/core";

/** What the toolbar does with the selected words and their paragraphs. */

/** Sets fields of the words' style; null takes one away. */
export const styleWords = (editor: Editor, styles: Readonly<Record<string, string | null>>): boolean =>
  editor.chain().focus().setMark("textStyle", styles).run();

const PARAGRAPHS = ["paragraph", "heading"];

export function styleParagraphs(editor: Editor, styles: Readonly<Record<string, string | null>>): boolean {
  const chain = editor.chain().focus();
  for (const type of PARAGRAPHS) chain.updateAttributes(type, styles);
  return chain.run();
}

export const paragraphStyle = (editor: Editor, name: string): string | undefined =>
  PARAGRAPHS.map((type) => editor.getAttributes(type)[name] as string | null).find(Boolean) ?? undefined;

const STEP_PX = 24;

/** A list item moves a level, a paragraph as far as one. */
export function indent(editor: Editor, levels: 1 | -1): boolean {
  for (const item of ["listItem", "taskItem"])
    if (editor.isActive(item)) {
      const chain = editor.chain().focus();
      return (levels > 0 ? chain.sinkListItem(item) : chain.liftListItem(item)).run();
    }
  const now = parseFloat(paragraphStyle(editor, "paddingLeft") ?? "0");
  const next = Math.max(0, now + levels * STEP_PX);
  return styleParagraphs(editor, { paddingLeft: next > 0 ? `${next}px` : null });
}

/** Makes words bold or not. In a box whose words are bold anyway, others aren't. */
export function toggleBold(editor: Editor, isBoldAnyway: boolean): boolean {
  if (!isBoldAnyway) return editor.chain().focus().toggleBold().run();
  const isPlain = editor.getAttributes("textStyle")["fontWeight"] === "normal";
  editor.commands.unsetBold();
  return styleWords(editor, { fontWeight: isPlain ? null : "normal" });
}

export const isBold = (editor: Editor, isBoldAnyway: boolean): boolean =>
  isBoldAnyway ? editor.getAttributes("textStyle")["fontWeight"] !== "normal" : editor.isActive("bold");
