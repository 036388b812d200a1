import type { ReactNodeViewProps } from "@tiptap/react";

/** Changes a block by itself, as when its name follows a table's: for the person that is no step to take back. */
export function noteInBlock(
  { editor, getPos }: Pick<ReactNodeViewProps, "editor" | "getPos">,
  attributes: Record<string, unknown>,
): boolean {
  return editor.commands.command(({ tr }) => {
    const at = getPos();
    if (at === undefined) return false;
    for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(at, name, value);
    tr.setMeta("addToHistory", false);
    return true;
  });
}
