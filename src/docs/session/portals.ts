import { createContentComponent, type Editor } from "@tiptap/react";
import { createElement, Fragment, useSyncExternalStore } from "react";

export type EditorPortals = ReturnType<typeof createContentComponent>;

/**
 * Gives an editor a place for what React draws within it. Before it is mounted, since its blocks look for it then. The
 * library's own component would take it away again with each pane that hides.
 */
export function givePortals(editor: Editor): EditorPortals {
  const contentComponent = createContentComponent();
  Object.assign(editor, { contentComponent });
  return contentComponent;
}

/** Draws the editor's parts, within the pane that shows the document. */
export function DocumentPortals({ portals }: { portals: EditorPortals }) {
  const shown = useSyncExternalStore(portals.subscribe, portals.getSnapshot);
  return createElement(Fragment, null, ...Object.values(shown));
}
