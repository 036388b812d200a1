import type { Editor } from "@tiptap/core";
import { useEffect, useRef } from "react";

/** What the pane around an editor does for it. The editor lives longer than its panes, and may be shown by several. */
export interface PaneActions {
  /** Saves the document, with Mod+S. */
  save?(): void;
  /** Keeps a version of the document, with Mod+Shift+S. */
  saveVersion?: (() => void) | undefined;
  openLink?(address: string): void;
  /** Opens the search in the text, with Mod+F. */
  find?(): void;
  /** Asks the person for a picture, which then stands at this place. */
  pickImage?(position: number): void;
  /** Asks for an HTML file, which then runs there. */
  pickPage?(position: number): void;
  /** Asks for a smart table, which then stands at the caret. */
  pickTable?(): void;
  /** Pictures that were pasted. They take the place of what is selected, one behind the other. */
  addImages?(files: readonly File[], position: number): void;
  /** Opens the field for a formula, to write or to change one at its place. */
  editFormula?(formula: { latex: string; position: number | null }): void;
  /** An open menu of the text takes the keys that are meant for it. */
  readMenuKey?(event: KeyboardEvent): boolean;
  openBlockMenu?(): void;
  /** Opens the field for a link's address, with Mod+Shift+K. */
  openLinkField?(): void;
  /** Mod+Alt+M: about what is selected, or in the thread at the caret. Left out where nobody comments. */
  startComment?: (() => void) | undefined;
  openComment?(threadId: string): void;
  /** Alt+F10, as in other editors: the keyboard goes to the tools for the selection. */
  focusTools?: (() => void) | undefined;
}

const panes = new WeakMap<Editor, PaneActions[]>();

/** What the pane around an editor does for it; of several panes the one that came last answers. */
export function paneAction<Name extends keyof PaneActions>(
  editor: Editor,
  name: Name,
): PaneActions[Name] | undefined {
  return panes.get(editor)?.findLast((actions) => actions[name])?.[name];
}

/** Offers actions to an editor as long as the component is shown. */
export function usePaneActions(editor: Editor, actions: PaneActions): void {
  const latest = useRef(actions);
  const own = useRef<PaneActions>({});
  useEffect(() => {
    latest.current = actions;
    Object.assign(own.current, actions);
  });
  useEffect(() => {
    const entry = own.current;
    panes.set(editor, [...(panes.get(editor) ?? []), entry]);
    return () =>
      void panes.set(
        editor,
        panes.get(editor)!.filter((other) => other !== entry),
      );
  }, [editor]);
}
