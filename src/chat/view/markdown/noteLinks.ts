import type { Nodes, Parents, PhrasingContent, Root } from "mdast";

/**
 * Makes "[^1]" a link to its note, which is another part of the text and may still be to come: numbers are notes in any
 * case, words only when there is one of that name.
 */
export function remarkNotes({ names }: { names: string }) {
  const known = new Set(names.split("\n"));
  return (tree: Root): void => mend(tree, (name) => known.has(name) || /^\d{1,3}$/.test(name));
}

function mend(parent: Parents, isNote: (name: string) => boolean): void {
  const mended = parent.children.flatMap((node: Nodes): Nodes[] => {
    if (node.type === "text") return cut(node.value, isNote);
    if ("children" in node) mend(node, isNote);
    return [node];
  });
  parent.children = mended as typeof parent.children;
}

const cut = (words: string, isNote: (name: string) => boolean): PhrasingContent[] =>
  words.split(/(\[\^[^\]\s]+\])/).flatMap((value, place): PhrasingContent[] => {
    const name = value.slice(2, -1);
    if (place % 2 === 0 || !isNote(name)) return value ? [{ type: "text", value }] : [];
    const link = {
      type: "link" as const,
      url: `#note-${name}`,
      children: [{ type: "text" as const, value: name }],
    };
    return [{ type: "emphasis", data: { hName: "sup" }, children: [link] }];
  });
