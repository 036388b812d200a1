import { type Extensions, Extension, Node, mergeAttributes } from "@tiptap/core";
import { Code } from "@tiptap/extension-code";
import { Highlight } from "@tiptap/extension-highlight";
import { Image } from "@tiptap/extension-image";
import { Link } from "@tiptap/extension-link";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import { TableKit } from "@tiptap/extension-table";
import { Color, TextStyle } from "@tiptap/extension-text-style";
import { StarterKit } from "@tiptap/starter-kit";
import { NODES, type NodeName, type NodeRule, WITH_BLOCK_ID } from "#protocol/docs/nodes.ts";

/**
 * All nodes and marks that a document may hold. An editor that lacks one would empty documents that have it, so that
 * every editor begins with this list; views and keys come on top.
 */
export function documentNodes(): Extensions {
  return [
    // undo belongs to the shared document
    StarterKit.configure({ undoRedo: false, code: false, link: false }),
    Code.extend({ excludes: "code" }),
    Link.extend({ addAttributes: () => ({ href: { default: null } }) }).configure({ openOnClick: false }),
    TaskList,
    TaskItem.configure({ nested: true }),
    TableKit,
    TextStyle,
    Color,
    Highlight.configure({ multicolor: true }),
    Image.extend({
      addAttributes() {
        return { ...this.parent?.(), fileId: dataAttribute("fileId", null) };
      },
    }).configure({ inline: true }),
    ...OWN.map(plainNode),
    blockIds,
  ];
}

const OWN: NodeName[] = [
  "kivdataBlock",
  "kivwhiteboard",
  "htmlBlock",
  "mathematicsBlock",
  "youtube",
  "emoji",
  "mathematics",
  "math",
];

/** Shows its name until it gets a view of its own. */
function plainNode(name: NodeName): Node {
  const { group, inline, attributes = {} }: NodeRule = NODES[name];
  return Node.create({
    name,
    group: group!,
    inline: inline ?? false,
    atom: true,
    addAttributes: () =>
      Object.fromEntries(Object.entries(attributes).map(([key, value]) => [key, dataAttribute(key, value)])),
    parseHTML: () => [{ tag: `[data-type="${name}"]` }],
    renderHTML: ({ HTMLAttributes }) => [
      inline ? "span" : "div",
      mergeAttributes(HTMLAttributes, { "data-type": name }),
      name,
    ],
  });
}

const blockIds = Extension.create({
  name: "blockIds",
  addGlobalAttributes: () => [
    {
      types: [...WITH_BLOCK_ID],
      attributes: { blockId: { ...dataAttribute("blockId", null), keepOnSplit: false } },
    },
  ],
});

function dataAttribute(name: string, initial: unknown) {
  const attribute = `data-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;
  return {
    default: initial,
    parseHTML: (element: HTMLElement) => readValue(element.getAttribute(attribute), initial),
    renderHTML: ({ [name]: value }: Record<string, unknown>) =>
      value == null ? {} : { [attribute]: String(value) },
  };
}

function readValue(text: string | null, initial: unknown): unknown {
  if (text === null) return initial;
  if (typeof initial === "number") return Number(text);
  return typeof initial === "boolean" ? text === "true" : text;
}
