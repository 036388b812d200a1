import type { Schema } from "@tiptap/pm/model";
import { ySyncPluginKey } from "@tiptap/y-tiptap";
import { type Doc, type Transaction, XmlElement, XmlFragment, XmlText } from "yjs";

/**
 * Gives each empty line that is made here its text at once. Two people who begin to write in it would else bring one
 * each, and while both go on, each window makes one of the two: their words would stand there twice, or not at all.
 */
export function fillEmptyLines(own: Doc, schema: Schema): void {
  own.on("afterTransaction", (transaction: Transaction) => {
    if (transaction.origin !== ySyncPluginKey) return;
    const isNew = ({ _item }: XmlElement) =>
      _item !== null && _item.id.clock >= (transaction.beforeState.get(_item.id.client) ?? 0);
    const emptyIn = (parent: XmlFragment): XmlElement[] =>
      parent.toArray().flatMap((child) => {
        if (!(child instanceof XmlElement) || !isNew(child)) return [];
        const isEmptyLine = child.length === 0 && schema.nodes[child.nodeName]?.isTextblock;
        return isEmptyLine ? [child] : emptyIn(child);
      });
    const lines = [...transaction.changed.keys()].flatMap((type) =>
      (type as unknown) instanceof XmlFragment ? emptyIn(type as unknown as XmlFragment) : [],
    );
    if (lines.length === 0) return;
    own.transact(() => {
      for (const line of lines) line.insert(0, [new XmlText()]);
    });
  });
}
