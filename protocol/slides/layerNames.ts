import type { SlideElementType } from "./model.ts";

/** What presentations for other programs call elements that nobody has named. Brought back, they have no name again. */
export const LAYER_NAMES: Readonly<Record<SlideElementType, string>> = {
  text: "Text",
  image: "Picture",
  shape: "Shape",
  line: "Line",
  table: "Table",
  chart: "Chart",
  latex: "Formula",
  video: "Video",
  audio: "Audio",
  canvas: "Whiteboard",
};
