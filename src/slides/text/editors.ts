/** All editors for words on a page, loaded together when a deck is opened for writing. */
export { ShapeTextEditor } from "./shapeTextEditor.tsx";
export { TextElementEditor } from "./textElementEditor.tsx";
