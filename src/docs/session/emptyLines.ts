import type { Schema } from "@tiptap/pm/model";
import { type Transaction, XmlElement, XmlFragment, XmlText } from "yjs";

/**
 * Gives each empty line that an edit has made its text at once. Two people who begin to write in it would else bring one
 * each, and while both go on, each window makes one of the two: their words would stand there twice, or not at all.
 */
export function fillEmptyLines({ changed, beforeState }: Transaction, schema: Schema): void {
  const isNew = ({ _item }: XmlElement) =>
    _item !== null && _item.id.clock >= (beforeState.get(_item.id.client) ?? 0);
  const emptyIn = (parent: XmlFragment): XmlElement[] =>
    parent.toArray().flatMap((child) => {
      if (!(child instanceof XmlElement) || !isNew(child)) return [];
      const isEmptyLine = child.length === 0 && schema.nodes[child.nodeName]?.isTextblock;
      return isEmptyLine ? [child] : emptyIn(child);
    });
  const lines = [...changed.keys()].flatMap((type) =>
    (type as unknown) instanceof XmlFragment ? emptyIn(type as unknown as XmlFragment) : [],
  );
  for (const line of lines) line.insert(0, [new XmlText()]);
}
