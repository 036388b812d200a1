import { type Editor, Extension } from "@tiptap/core";
import { type EditorState, NodeSelection, Plugin, TextSelection } from "@tiptap/pm/state";
import { typedKey } from "#src/ui/ime.ts";
import { matchesKeys } from "#src/ui/keys.tsx";
import { moveSelectedBlocks } from "./blocks/moveBlocks.ts";
import { paneAction } from "./paneActions.ts";
import { BLOCK_KINDS } from "./selection/blockKinds.ts";

/** The document's own keys. They come before those of its parts. */
export const documentKeys = Extension.create({
  name: "documentKeys",
  priority: 2_000,
  addKeyboardShortcuts() {
    const { editor } = this;
    const kinds = BLOCK_KINDS.map(({ shortcut, command }) => [
      shortcut.replaceAll("+", "-").replace(/[A-Z]$/, (letter) => letter.toLowerCase()),
      () => {
        command(editor);
        return true;
      },
    ]);
    return {
      ...Object.fromEntries(kinds),
      Enter: () => {
        const { selection } = editor.state;
        // the editor's own Enter loses its way where a heading and a part of a list are chosen
        if (selection instanceof TextSelection && !selection.$from.sameParent(selection.$to))
          editor.commands.deleteSelection();
        return addLineAbove(editor);
      },
      "Alt-ArrowUp": () => moveSelectedBlocks(editor, -1),
      "Alt-ArrowDown": () => moveSelectedBlocks(editor, 1),
    };
  },
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({ props: { handleDOMEvents: { keydown: (_view, event) => readKey(editor, event) } } }),
    ];
  },
});

/**
 * Enter before the words of a line puts an empty one above it. Parted in two, the line would be written anew: links to it
 * would lead to the empty one, and it would stand there twice when somebody else makes a heading of it meanwhile.
 */
function addLineAbove({ state, view }: Editor): boolean {
  const { selection, schema, tr } = state;
  const { $from, empty } = selection;
  const { type, childCount } = $from.parent;
  if (!empty || $from.depth !== 1 || $from.parentOffset > 0 || childCount === 0 || type.spec.code)
    return false;
  view.dispatch(tr.insert($from.before(), schema.nodes["paragraph"]!.create()).scrollIntoView());
  return true;
}

function readKey(editor: Editor, event: KeyboardEvent): boolean {
  const key = typedKey(event);
  if (key === undefined) return false;
  const run = (work: (() => void) | undefined) => {
    event.preventDefault();
    work?.();
    return true;
  };
  if (isRefused(editor.state, editor.isEditable, event)) return run(undefined);
  if (matchesKeys(event, "Mod+F")) return run(paneAction(editor, "find"));
  const isSave = (event.metaKey || event.ctrlKey) && !event.altKey && key.toLowerCase() === "s";
  const saveVersion = paneAction(editor, "saveVersion");
  if (isSave && event.shiftKey && saveVersion) return run(saveVersion);
  if (isSave && !event.shiftKey) return run(paneAction(editor, "save"));
  for (const [keys, name] of PANE_KEYS) {
    const action = paneAction(editor, name);
    if (action && matchesKeys(event, keys)) return run(action);
  }
  // at the box of a to-do, Tab and Enter are the box's own, and change no text
  if (event.target instanceof HTMLInputElement) return true;
  return paneAction(editor, "readMenuKey")?.(event) ?? false;
}

const PANE_KEYS = [
  ["Mod+Shift+K", "openLinkField"],
  ["Mod+/", "openBlockMenu"],
  ["Alt+F10", "focusTools"],
  ["Mod+Alt+M", "startComment"],
] as const;

/** A letter, typed while a whole table or page of HTML is chosen, would replace it. */
export function isRefused(
  { selection }: EditorState,
  isEditable: boolean,
  event: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey">,
): boolean {
  if (!isEditable || event.ctrlKey || event.metaKey || event.altKey || [...event.key].length !== 1)
    return false;
  return selection instanceof NodeSelection && selection.node.isBlock && selection.node.isAtom;
}
