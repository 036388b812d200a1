import { Fragment, type Schema } from "@tiptap/pm/model";
import { type Transaction, XmlElement, type XmlFragment, XmlText } from "yjs";

/**
 * Two people who change the same list may leave one without points, or a point that begins with a heading. No editor can
 * show these, and nobody could write in the document any more: what is empty goes, and what lacks a line gets one. Answers
 * whether there was such a thing.
 */
export function mendBlocks({ changed }: Transaction, schema: Schema): boolean {
  let isMended = false;
  for (let part of changed.keys() as Iterable<unknown>)
    while (part instanceof XmlElement && !part._item!.deleted) {
      const missing = missingIn(part, schema);
      if (!missing) break;
      isMended = true;
      if (part.length > 0) {
        part.insert(0, missing);
        break;
      }
      const around = part.parent as XmlFragment;
      around.delete(around.toArray().indexOf(part), 1);
      part = around;
    }
  return isMended;
}

/** What has to stand in front of all that a block holds; nothing if it is as it should be, or unknown here. */
function missingIn(block: XmlElement, { nodes }: Schema): XmlElement[] | undefined {
  const type = nodes[block.nodeName];
  if (!type || type.isTextblock) return undefined;
  const parts = block.toArray().map((part) => part instanceof XmlElement && nodes[part.nodeName]);
  if (parts.includes(false) || parts.includes(undefined)) return undefined;
  const content = Fragment.from(parts.map((part) => (part as NonNullable<typeof type>).create()));
  const missing = type.contentMatch.fillBefore(content, true);
  return missing && missing.childCount > 0
    ? missing.content.map(({ type }) => emptyLine(type.name))
    : undefined;
}

function emptyLine(name: string): XmlElement {
  const line = new XmlElement(name);
  line.insert(0, [new XmlText()]);
  return line;
}
