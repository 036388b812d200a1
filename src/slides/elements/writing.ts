import { preloadable, preloadWithin } from "#src/ui/preloadable.tsx";

/** What opens in an element when somebody writes there. */
export const TextElementEditor = preloadable(async () => ({
  default: (await import("../text/editors.ts")).TextElementEditor,
}));
export const ShapeTextEditor = preloadable(async () => ({
  default: (await import("../text/editors.ts")).ShapeTextEditor,
}));
export const TableEditor = preloadable(async () => ({
  default: (await import("./tables/tableEditor.tsx")).TableEditor,
}));

/**
 * Loads the editor for a deck that can be written in: letters typed right after the double press would else be lost.
 */
export const preloadWriting = () => preloadWithin(300, TextElementEditor, ShapeTextEditor, TableEditor);
