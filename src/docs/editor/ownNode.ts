import { mergeAttributes, Node } from "@tiptap/core";
import { NODES, type NodeName, type NodeRule } from "#protocol/docs/nodes.ts";

/** A node that only our documents have, all of a piece. Without a view of its own it shows as its text. */
export function ownNode(name: NodeName): Node {
  const { group, inline, attributes = {} }: NodeRule = NODES[name];
  return Node.create({
    name,
    group: group!,
    inline: inline ?? false,
    atom: true,
    addAttributes: () =>
      Object.fromEntries(Object.entries(attributes).map(([key, value]) => [key, dataAttribute(key, value)])),
    parseHTML: () => [{ tag: `[data-type="${name}"]` }],
    renderHTML: ({ node, HTMLAttributes }) => [
      inline ? "span" : "div",
      mergeAttributes(HTMLAttributes, { "data-type": name }),
      textOf(node.attrs),
    ],
    renderText: ({ node }) => textOf(node.attrs),
  });
}

/** What other programs get when a block is copied. */
const textOf = ({ latex, name, title, src }: Record<string, unknown>) =>
  String(latex ?? name ?? title ?? src ?? "");

export function dataAttribute(name: string, initial: unknown) {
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
  if (typeof initial === "number") return Number(text) || initial;
  return typeof initial === "boolean" ? text === "true" : text;
}
