import { wordsOfHtml } from "./words.ts";

/** What new text boxes say to whoever makes the deck, in each language of the window. */
export const UNWRITTEN_TEXTS: readonly string[] = [
  "双击编辑文字",
  "按兩下編輯文字",
  "Double-click to edit text",
  "ダブルクリックして文字を編集",
  "두 번 클릭해 텍스트 편집",
  "Doppelklicken, um Text zu bearbeiten",
  "Double-cliquez pour modifier le texte",
  "Haz doble clic para editar el texto",
];

/** Whether nobody has written in a text box yet. The audience sees it empty. */
export const isUnwritten = (content: string): boolean => UNWRITTEN_TEXTS.includes(wordsOfHtml(content));

/** The text as the audience sees it. */
export const writtenContent = (content: string): string => (isUnwritten(content) ? "" : content);
