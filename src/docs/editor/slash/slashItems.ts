/*
 * Holds the entries of the "/" menu and the search through them. Block kinds are taken from
 * BLOCK_KINDS and given search words, then set in a fixed order before the entries that insert
 * something else. Some entries run an editor command themselves, others call an action that the
 * surrounding pane has registered, and most of those are offered only while that action exists.
 * The search ranks entries by their translated name and their words, and keeps the list's order
 * among equals.
 */
import type { Editor } from "@tiptap/core";
import { AppWindow, Image, type LucideIcon, Minus, Sigma, Table, Table2 } from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import { paneAction } from "../paneActions.ts";
import { BLOCK_KINDS } from "../selection/blockKinds.ts";

export interface SlashItem {
  id: string;
  nameKey: TextKey;
  icon: LucideIcon;
  /** English words, and Chinese ones as they are spelled: an input method that is still at work has written these. */
  words: string;
  /**
   * SlashMenu deletes the sign and the query before it calls this, so the caret then stands where
   * the sign was.
   */
  run: (editor: Editor) => void;
  /**
   * An entry without this is offered.
   */
  isOffered?: (editor: Editor) => boolean;
}

/**
 * Looked up by the ids of BLOCK_KINDS: a kind added there needs its words here, or findSlashItems
 * has nothing to split. A space parts two words, so each entry must be written without spaces
 * inside.
 */
const WORDS = {
  text: "text paragraph plain zhengwen wenben zw",
  heading1: "heading1 h1 title large yijibiaoti biaoti bt",
  heading2: "heading2 h2 medium erjibiaoti biaoti bt",
  heading3: "heading3 h3 small sanjibiaoti biaoti bt",
  bulletList: "bulleted list unordered ul wuxuliebiao liebiao lb",
  numberedList: "numbered list ordered ol youxuliebiao liebiao lb",
  todo: "todo to-do task check daibanliebiao daiban renwu db",
  quote: "quote blockquote yinyong yy",
  code: "code pre daimakuai daima dm",
} as const;

const kinds = BLOCK_KINDS.map(({ id, icon, command }) => ({
  id,
  nameKey: `kivdoc:slash.${id}` as const,
  icon,
  words: WORDS[id],
  run: command,
}));
/**
 * The id must be one in BLOCK_KINDS. The "!" only quiets the type check: a wrong id would put
 * undefined into the list, and the menu would fail on reading it.
 */
const place = (id: string) => kinds.find((kind) => kind.id === id)!;

/** The blocks that the menu "/" offers, in the order in which people need them. */
export const SLASH_ITEMS = [
  place("text"),
  place("todo"),
  place("heading1"),
  place("heading2"),
  place("heading3"),
  place("bulletList"),
  place("numberedList"),
  place("quote"),
  place("code"),
  {
    id: "table",
    nameKey: "kivdoc:slash.table",
    icon: Table,
    words: "table grid biaoge bg",
    run: (editor) => editor.chain().focus().insertTable({ rows: 3, cols: 3, withHeaderRow: true }).run(),
    // Inside a table no further one is offered.
    isOffered: (editor) => !editor.isActive("table"),
  },
  {
    id: "smartTable",
    nameKey: "kivdoc:slash.smartTable",
    icon: Table2,
    words: "smart table database data shujubiaoge shujubiao sjb",
    run: (editor) => paneAction(editor, "pickTable")?.(),
    isOffered: (editor) => paneAction(editor, "pickTable") !== undefined,
  },
  {
    id: "horizontalRule",
    nameKey: "kivdoc:slash.horizontalRule",
    icon: Minus,
    words: "divider rule line hr fengexian fgx",
    run: (editor) => editor.chain().focus().setHorizontalRule().run(),
  },
  {
    id: "image",
    nameKey: "kivdoc:slash.image",
    icon: Image,
    words: "image picture photo tupian tp",
    // The position is read at the moment of choosing, so the action gets the place where the sign
    // stood even if the caret moves later.
    run: (editor) => paneAction(editor, "pickImage")?.(editor.state.selection.from),
    isOffered: (editor) => paneAction(editor, "pickImage") !== undefined,
  },
  {
    id: "html",
    nameKey: "kivdoc:slash.html",
    icon: AppWindow,
    words: "html web page chart app wangye wy",
    run: (editor) => paneAction(editor, "pickPage")?.(editor.state.selection.from),
    isOffered: (editor) => paneAction(editor, "pickPage") !== undefined,
  },
  {
    id: "math",
    nameKey: "kivdoc:slash.math",
    icon: Sigma,
    words: "math formula latex equation shuxuegongshi gongshi gs",
    run: (editor) => paneAction(editor, "editFormula")?.({ latex: "", position: null }),
  },
] satisfies readonly SlashItem[] as readonly SlashItem[];

/** Finds entries of the menu: those whose name, or one of whose words, begins so; then those that have it anywhere. */
export function findSlashItems<Item extends Pick<SlashItem, "words">>(
  items: readonly Item[],
  query: string,
  nameOf: (item: Item) => string,
): Item[] {
  // an input method parts its syllables: "dai'ban"
  const sought = plain(query);
  // An empty query, or one of nothing but separators such as "'", gives all entries, as a copy.
  if (!sought) return [...items];
  // 0 is a beginning, 1 a match further inside, 2 no match, which drops the entry. By the words
  // alone, "liebiao" begins one in both lists but is only inside "daibanliebiao", so the to-do
  // entry comes after them though it stands before them in the menu.
  const rank = (item: Item) => {
    const words = [nameOf(item), ...item.words.split(" ")].map(plain);
    if (words.some((word) => word.startsWith(sought))) return 0;
    return words.some((word) => word.includes(sought)) ? 1 : 2;
  };
  return [0, 1].flatMap((wanted) => items.filter((item) => rank(item) === wanted));
}

const plain = (text: string) => text.toLocaleLowerCase().replace(/[\s'’-]/g, "");
