import type { ChainedCommands, Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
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
  /** As written on a keyboard: "Mod+Alt+1". */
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
    command: (editor) => turnInto(editor, (chain) => chain.toggleBulletList(), true),
  },
  {
    id: "numberedList",
    nameKey: "kivdoc:node.numberedList",
    icon: ListOrdered,
    shortcut: "Mod+Shift+7",
    isActive: (editor) => editor.isActive("orderedList"),
    command: (editor) => turnInto(editor, (chain) => chain.toggleOrderedList(), true),
  },
  {
    id: "todo",
    nameKey: "kivdoc:node.todo",
    icon: ListChecks,
    shortcut: "Mod+Shift+9",
    isActive: (editor) => editor.isActive("taskList"),
    command: (editor) => turnInto(editor, (chain) => chain.toggleTaskList(), true),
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
  change(chain.clearNodes()).run();
}

/** Several blocks become the lines of one. */
function makeCode(editor: Editor): void {
  const { $from, $to } = editor.state.selection;
  if ($from.parent.isTextblock && $from.sameParent($to)) {
    turnInto(editor, (chain) => chain.setCodeBlock());
    return;
  }
  editor
    .chain()
    .focus()
    .clearNodes()
    .command(({ tr, state }) => {
      const { $from, $to } = tr.selection;
      const range = $from.blockRange($to);
      if (!range) return false;
      const lines: string[] = [];
      tr.doc.nodesBetween(range.start, range.end, (node) => {
        if (node.isTextblock) lines.push(linesOf(node));
        return !node.isTextblock;
      });
      const text = lines.join("\n");
      const code = state.schema.nodes.codeBlock!.create(null, text ? state.schema.text(text) : null);
      tr.replaceRangeWith(range.start, range.end, code);
      tr.setSelection(TextSelection.create(tr.doc, range.start + 1, range.start + 1 + text.length));
      return true;
    })
    .run();
}

const linesOf = (block: Node) => block.textBetween(0, block.content.size, "\n", "\n");
