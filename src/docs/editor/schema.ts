import { Extension, type Extensions } from "@tiptap/core";
import { Code } from "@tiptap/extension-code";
import { Link } from "@tiptap/extension-link";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import { TableKit, TableView } from "@tiptap/extension-table";
import { isLinkTarget } from "#protocol/docs/addresses.ts";
import { WITH_BLOCK_ID } from "#protocol/docs/nodes.ts";
import { HtmlBlock, TableBlock, WhiteboardBlock } from "../blocks/embeds.ts";
import i18n from "#src/services/i18n.ts";
import { BackgroundColor, TextColor, WordStyle } from "./colorMarks.ts";
import { MathematicsWithMarkdown } from "./formulas/nodes.ts";
import { DocumentImage } from "./image.ts";
import { TextKit } from "./inputRules.ts";
import { dataAttribute, ownNode } from "./ownNode.ts";

/**
 * All nodes and marks that a document may hold. An editor that lacks one would empty documents that have it, so that
 * every editor begins with this list; views and keys come on top.
 */
export function documentNodes(): Extensions {
  return [
    TextKit.configure({
      // of a document that several people write, each takes back their own steps
      undoRedo: false,
      // each window that opens a document would write a line of its own below it
      trailingNode: false,
      dropcursor: { class: "kivdoc-drop-line", color: false, width: 2 },
      code: false,
      link: false,
      bulletList: BY_LANGUAGE,
      orderedList: BY_LANGUAGE,
      blockquote: BY_LANGUAGE,
    }),
    Code.extend({ excludes: "code", addPasteRules: () => [] }),
    Link.extend({ addAttributes: () => ({ href: { default: null } }) }).configure({
      openOnClick: false,
      isAllowedUri: (address) => isLinkTarget(address),
    }),
    TaskList.configure(BY_LANGUAGE),
    Todo.configure({
      nested: true,
      a11y: { checkboxLabel: () => i18n.t("kivdoc:todoItem", "待办事项") },
    }),
    TableKit.configure({ table: { resizable: true, cellMinWidth: 48, View: RoomyTable } }),
    WordStyle,
    TextColor,
    BackgroundColor,
    DocumentImage,
    MathematicsWithMarkdown,
    TableBlock,
    WhiteboardBlock,
    HtmlBlock,
    ownNode("youtube"),
    ownNode("emoji"),
    blockIds,
  ];
}

/** A table that goes on to the side in a narrow pane: nobody reads amounts that are broken in two. */
class RoomyTable extends TableView {
  constructor(...[node, , ...others]: ConstructorParameters<typeof TableView>) {
    super(node, COLUMN_PX, ...others);
  }
}

/** The width of a column that nobody has made narrower; seven of them fill a page. */
const COLUMN_PX = 102;

const Todo = TaskItem.extend({
  addNodeView() {
    const create = this.parent!()!;
    return (props) => {
      const view = create(props);
      // what the box is called says nothing about the side where the words begin
      (view.dom as HTMLElement).querySelector("label")!.dir = "auto";
      return view;
    };
  },
});

/** Dots, boxes and lines stand at the side where the words begin. */
const BY_LANGUAGE = { HTMLAttributes: { dir: "auto" } };

const blockIds = Extension.create({
  name: "blockIds",
  addGlobalAttributes: () => [
    {
      types: [...WITH_BLOCK_ID],
      attributes: { blockId: { ...dataAttribute("blockId", null), keepOnSplit: false } },
    },
  ],
});
