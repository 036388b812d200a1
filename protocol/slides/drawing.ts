import type { SlideProject } from "#protocol/api/slide.ts";

/** A deck as the hidden page gets it, which may draw only some of the pages. */
export interface DrawnProject extends SlideProject {
  /** The numbers of the pages in the deck, by which links name them. */
  page_numbers: number[];
  /** The ticket by which the page gets the deck's pictures; it runs out after a minute. */
  ticket: string;
}

/** What the hidden page that draws a deck does at the backend's word: functions of its `window.drawing`. */
export interface DrawingCommands {
  /** All that is drawn, as a file for office programs. What looks otherwise there is told in `warnings`. */
  writePptx(): Promise<{ file: Blob; warnings: string[] }>;
  /** Leaves this page alone, so that a picture of it costs as little in a long deck as in a short one. */
  show(pageId: string): void;
  /** Frames these elements, and numbers them in this order. */
  mark(elementIds: readonly string[]): void;
  /** What looks wrong, page by page. */
  findFaults(): DrawingFault[];
}

/** Whoever places things without seeing them learns from these what to mend. */
export type DrawingFault = { page: string; element: string } & (
  | { kind: "overflow"; /** An element's content is so many pixels larger than its box. */ missing: number }
  | { kind: "outside" }
  | { kind: "covered"; /** The element whose words lie over its own. */ by: string }
  | { kind: "faint"; /** Words can hardly be told from what lies beneath them. */ color: string }
  | { kind: "missingPicture" }
);
