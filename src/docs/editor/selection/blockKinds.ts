import type { ChainedCommands, Editor } from "@tiptap/core";
import type { Node, ResolvedPos } from "@tiptap/pm/model";
import { liftListItem } from "@tiptap/pm/schema-list";
import { EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import {
  Code,
  Heading1,
  Heading2,
  Heading3,
  List,
  ListChecks,
  ListOrdered,
  type LucideIcon,
  TextQuote,
  Type,
} from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import { splitHardBreaksIntoBlocks } from "../splitLines.ts";

/** What a block of text can be. */
export interface BlockKind {
  id: string;
  nameKey: TextKey;
  icon: LucideIcon;
  /** The keys for the block, as written on a keyboard: "Mod+Alt+1". */
  shortcut?: string;
  isActive: (editor: Editor) => boolean;
  command: (editor: Editor) => void;
}

const heading = (level: 1 | 2 | 3, icon: LucideIcon) =>
  ({
    id: `heading${level}` as const,
    nameKey: `kivdoc:node.heading${level}` as const,
    icon,
    shortcut: `Mod+Alt+${level}`,
    isActive: (editor) => editor.isActive("heading", { level }),
    command: (editor) => turnInto(editor, (chain) => chain.setNode("heading", { level })),
  }) satisfies BlockKind;

/** The one further down counts where several hold: an item of a list is text, too. */
export const BLOCK_KINDS = [
  {
    id: "text",
    nameKey: "kivdoc:node.text",
    icon: Type,
    shortcut: "Mod+Alt+0",
    isActive: (editor) => editor.isActive("paragraph"),
    command: (editor) => turnInto(editor),
  },
  heading(1, Heading1),
  heading(2, Heading2),
  heading(3, Heading3),
  {
    id: "bulletList",
    nameKey: "kivdoc:node.bulletList",
    icon: List,
    shortcut: "Mod+Shift+8",
    isActive: (editor) => editor.isActive("bulletList"),
    command: (editor) => makeList(editor, "bulletList", (chain) => chain.toggleBulletList()),
  },
  {
    id: "numberedList",
    nameKey: "kivdoc:node.numberedList",
    icon: ListOrdered,
    shortcut: "Mod+Shift+7",
    isActive: (editor) => editor.isActive("orderedList"),
    command: (editor) => makeList(editor, "orderedList", (chain) => chain.toggleOrderedList()),
  },
  {
    id: "todo",
    nameKey: "kivdoc:node.todo",
    icon: ListChecks,
    shortcut: "Mod+Shift+9",
    isActive: (editor) => editor.isActive("taskList"),
    command: (editor) => makeList(editor, "taskList", (chain) => chain.toggleTaskList()),
  },
  {
    id: "quote",
    nameKey: "kivdoc:node.quote",
    icon: TextQuote,
    shortcut: "Mod+Shift+B",
    isActive: (editor) => editor.isActive("blockquote"),
    command: (editor) => turnInto(editor, (chain) => chain.toggleBlockquote()),
  },
  {
    id: "code",
    nameKey: "kivdoc:node.code",
    icon: Code,
    shortcut: "Mod+Alt+C",
    isActive: (editor) => editor.isActive("codeBlock"),
    command: makeCode,
  },
] as const satisfies readonly BlockKind[];

/** Back to plain text first, so that each kind can become each other. */
function turnInto(
  editor: Editor,
  change: (chain: ChainedCommands) => ChainedCommands = (chain) => chain,
  hasItems = false,
): void {
  const chain = editor.chain().focus();
  // each line becomes an item
  if (hasItems) chain.command(({ tr }) => splitHardBreaksIntoBlocks(tr));
  chain.command(({ tr }) => leaveLists(tr));
  change(chain.clearNodes()).run();
}

/** Makes a list of the chosen lines. Points that become others keep their levels. */
function makeList(
  editor: Editor,
  name: "bulletList" | "orderedList" | "taskList",
  toggle: (chain: ChainedCommands) => ChainedCommands,
): void {
  const lists = selectedLists(editor.state.tr);
  if (!lists) return turnInto(editor, toggle, true);
  editor
    .chain()
    .focus()
    .command(({ tr }) => {
      const selected = tr.selection.getBookmark();
      for (const place of lists) changeList(tr, place, name);
      tr.setSelection(selected.resolve(tr.doc));
      return true;
    })
    .run();
}

const LISTS = new Set(["bulletList", "orderedList", "taskList"]);

const textsIn = ({ doc, selection }: Transaction): ResolvedPos[] => {
  const found: ResolvedPos[] = [];
  doc.nodesBetween(selection.from, selection.to, (node, position) => {
    if (node.isTextblock) found.push(doc.resolve(position + 1));
    return !node.isTextblock;
  });
  return found;
};

/** How deep each list around a place lies, from the inside outwards. */
const listsAround = (place: ResolvedPos): number[] =>
  Array.from({ length: place.depth }, (_, at) => place.depth - at).filter((depth) =>
    LISTS.has(place.node(depth).type.name),
  );

/** Takes the chosen lines out of all lists. The points below them stay points. */
function leaveLists(tr: Transaction): true {
  const begun = tr.mapping.maps.length;
  for (const { pos } of textsIn(tr)) {
    for (;;) {
      const text = tr.doc.resolve(tr.mapping.slice(begun).map(pos));
      const [list, outer] = listsAround(text);
      if (list === undefined) break;
      const before = tr.steps.length;
      // the command counts on a transaction of its own
      const state = EditorState.create({ doc: tr.doc, selection: TextSelection.create(tr.doc, text.pos) });
      liftListItem(text.node(list + 1).type)(state, ({ steps }) => steps.forEach((step) => tr.step(step)));
      if (tr.steps.length === before) break;
      if (outer === undefined) joinLists(tr, tr.mapping.slice(before).map(text.end(list + 1), -1));
    }
  }
  return true;
}

/** Two lists of one kind that meet at a place go on as one. */
function joinLists(tr: Transaction, place: number): void {
  const { nodeBefore, nodeAfter } = tr.doc.resolve(place);
  if (nodeBefore && nodeBefore.type === nodeAfter?.type && LISTS.has(nodeBefore.type.name)) tr.join(place);
}

/** Where the lists begin whose points are selected; nothing if something else is selected, too. */
function selectedLists(tr: Transaction): Set<number> | undefined {
  const places = textsIn(tr).map((place) => {
    const [depth] = listsAround(place);
    return depth === undefined ? -1 : place.before(depth);
  });
  return places.length > 0 && !places.includes(-1) ? new Set(places) : undefined;
}

/** Makes a list one of another kind. All are equally long, so that what is selected stays where it is. */
function changeList(tr: Transaction, place: number, name: string): void {
  const list = tr.doc.nodeAt(place)!;
  const { [name]: type, listItem, taskItem } = list.type.schema.nodes;
  const itemType = name === "taskList" ? taskItem! : listItem!;
  if (list.type === type) return;
  const items = list.children.map((item) => itemType.create(item.attrs, item.content));
  tr.replaceWith(place, place + list.nodeSize, type!.create(list.attrs, items));
}

/** Several blocks become the lines of one. What has no text, such as a table of another file, stays between them. */
function makeCode(editor: Editor): void {
  turnInto(editor, (chain) =>
    chain.command(({ tr, state }) => {
      const { $from, $to, empty } = tr.selection;
      const range = $from.blockRange($to);
      if (!range) return false;
      const caret = empty ? linesOf($from.parent, $from.parentOffset).length : undefined;
      const blocks: Node[] = [];
      let lines: string[] = [];
      const finish = () => {
        const text = lines.join("\n");
        if (lines.length > 0)
          blocks.push(state.schema.nodes["codeBlock"]!.create(null, text ? state.schema.text(text) : null));
        lines = [];
      };
      for (const block of range.parent.children.slice(range.startIndex, range.endIndex)) {
        const found = linesIn(block);
        if (found.length > 0) lines.push(...found);
        else {
          finish();
          blocks.push(block);
        }
      }
      finish();
      const behind = tr.doc.content.size - range.end;
      tr.replaceWith(range.start, range.end, blocks);
      const [start, end] = [range.start + 1, tr.doc.content.size - behind - 1];
      const place = caret === undefined ? [start, end] : [start + caret, start + caret];
      tr.setSelection(TextSelection.between(tr.doc.resolve(place[0]!), tr.doc.resolve(place[1]!)));
      return true;
    }),
  );
}

function linesIn(block: Node): string[] {
  if (block.isTextblock) return [linesOf(block)];
  return block.children.flatMap(linesIn);
}

/** The lines of a block as text. A formula leaves its TeX, a picture its name. */
const linesOf = (block: Node, end = block.content.size) =>
  block.textBetween(0, end, "\n", ({ type, attrs }) =>
    type.name === "hardBreak" ? "\n" : String(attrs["latex"] ?? attrs["alt"] ?? attrs["name"] ?? ""),
  );
