/*
 * Sizes the canvas for the screen, clears it and runs all painters over it in a fixed order. They
 * share one brush, whose scroll position is rounded to screen pixels, so their edges meet. The
 * order of the calls is the stacking: what is painted later covers what came before.
 */
import { paintBox } from "../cells/shapes.ts";
import { createBrush, rowsInSight } from "./brush.ts";
import type { GridFrameInputs } from "./frame.ts";
import { paintBodyLayer } from "./paintBody.ts";
import {
  paintColumnDragIndicator,
  paintColumnFreezeGrip,
  paintColumnResizeGrip,
  paintFillHandle,
  paintFillPreview,
  paintRowDragIndicator,
} from "./paintGestures.ts";
import { paintColumnHeaderBand, paintFreezeDivider, paintSummaryBar } from "./paintHeader.ts";
import {
  paintActiveCell,
  paintCollaboratorCursors,
  paintRowHoverIcons,
  paintSearchCursor,
  paintSelectionFrame,
} from "./paintMarks.ts";

/**
 * Paints one frame, whole: with widths, layouts and icons kept, that takes a fraction of the time a frame has, and no
 * part can show what was.
 */
export function drawGrid(canvas: HTMLCanvasElement, frame: GridFrameInputs): void {
  const { containerWidth } = frame.coordInstance;
  // A hidden pane has no width; its canvas is left as it is.
  if (containerWidth <= 0 || frame.height <= 0) return;
  const ratio = window.devicePixelRatio || 1;
  const ctx = canvas.getContext("2d", { alpha: false });
  if (!ctx) return;
  // Has to come before the transform, because setting a canvas's width or height resets its
  // context.
  fitToScreen(canvas, { width: containerWidth, height: frame.height, ratio });
  // From here on painters count in CSS pixels. The transform is replaced, not multiplied, so
  // frames don't add up.
  ctx.setTransform(ratio, 0, 0, ratio, 0, 0);
  // One more each way covers the pixel that rounding up may add at the right and lower edges.
  paintBox(
    ctx,
    { x: 0, y: 0, width: containerWidth + 1, height: frame.height + 1 },
    { fill: frame.theme.cellBg },
  );

  frame.spriteManager.pixelRatio = ratio;
  const brush = createBrush(ctx, frame, ratio);
  paintBodyLayer(brush);
  paintColumnHeaderBand(brush);
  paintFreezeDivider(brush, "Top");
  paintCollaboratorCursors(brush);
  paintSearchCursor(brush);
  // Gets only the group headers in sight, each with its id and place.
  paintSummaryBar(
    brush,
    rowsInSight(brush).flatMap(({ row, ...place }) =>
      row.kind === "Group" ? [{ id: row.id, ...place }] : [],
    ),
  );
  paintSelectionFrame(brush);
  paintActiveCell(brush);
  paintRowHoverIcons(brush);
  paintFillPreview(brush);
  // After the selection and the fill preview, so it lies over them.
  paintFreezeDivider(brush, "Bottom");
  paintFillHandle(brush);
  paintColumnResizeGrip(brush);
  paintRowDragIndicator(brush);
  paintColumnDragIndicator(brush);
  paintColumnFreezeGrip(brush);
  frame.imageManager.endFrame();
}

/** Fits the canvas to the screen: one pixel of the picture is one there, also where the page is zoomed to odd sizes. */
function fitToScreen(
  canvas: HTMLCanvasElement,
  { width, height, ratio }: { width: number; height: number; ratio: number },
): void {
  const [pixelWidth, pixelHeight] = [Math.ceil(width * ratio), Math.ceil(height * ratio)];
  // Setting the size clears the canvas even when the number is the same, so it is done only on a
  // change.
  if (canvas.width !== pixelWidth || canvas.height !== pixelHeight) {
    canvas.width = pixelWidth;
    canvas.height = pixelHeight;
  }
  // Taken back from the whole pixels, so that the browser needn't scale the picture: 333 wide at
  // ratio 1.5 is 499.5, rounded up to 500, and shown at 333.33px.
  const [styleWidth, styleHeight] = [`${pixelWidth / ratio}px`, `${pixelHeight / ratio}px`];
  if (canvas.style.width !== styleWidth) canvas.style.width = styleWidth;
  if (canvas.style.height !== styleHeight) canvas.style.height = styleHeight;
}
