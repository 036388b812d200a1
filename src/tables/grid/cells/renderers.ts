/*
 * Maps each kind of cell to the renderer that measures, paints and presses it, so that callers
 * need no case for single kinds.
 */
import type { CellKind, GridCell } from "../engine/types.ts";
import { attachmentRenderer } from "./attachmentCell.ts";
import { linkRenderer, selectRenderer, userRenderer } from "./chipCells.ts";
import type { CellRenderer } from "./renderer.ts";
import {
  booleanRenderer,
  chartRenderer,
  numberRenderer,
  ratingRenderer,
  textRenderer,
} from "./valueCells.ts";

/**
 * Typed by kind: a new `CellKind` doesn't compile without its row here. The lookup below casts
 * that away, so callers must pass a renderer cells of its own kind.
 */
const RENDERERS: { [Kind in CellKind]: CellRenderer<Extract<GridCell, { type: Kind }>> } = {
  Text: textRenderer,
  Number: numberRenderer,
  Boolean: booleanRenderer,
  Rating: ratingRenderer,
  Select: selectRenderer,
  User: userRenderer,
  Link: linkRenderer,
  Attachment: attachmentRenderer,
  Chart: chartRenderer,
};

/** How cells of this kind are measured, painted and pressed. */
export const rendererForKind = (kind: CellKind): CellRenderer => RENDERERS[kind] as unknown as CellRenderer;
