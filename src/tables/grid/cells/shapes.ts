/*
 * Draws boxes, check marks, progress, avatars and small charts directly on a canvas context. The
 * larger shapes are put together from `paintBox`, `clipTo` and `paintPicture`, while charts turn
 * their values into shares of the box's height through `scaleOf`. Outside `clipTo` nothing saves
 * the context: colours, line widths and fonts stay as the last painter left them, so each painter
 * sets what it needs. Those that change `globalAlpha` put it back to 1, not to what it was before.
 */
import type { Box } from "../engine/types.ts";
import { paintClippedText } from "./text.ts";

/** What painters draw besides texts and icons. Lines are sharp at every density of the screen. */

type Ctx = CanvasRenderingContext2D;

interface BoxLook {
  fill?: string | undefined;
  stroke?: string | undefined;
  lineWidth?: number;
  radius?: number | [tl: number, tr: number, br: number, bl: number];
  opacity?: number;
}

/** Paints a box. Its outline lies within it. */
export function paintBox(
  ctx: Ctx,
  box: Box,
  { fill, stroke, lineWidth = 1, radius, opacity }: BoxLook,
): void {
  const { x, y, width, height } = box;
  // An empty box paints nothing, not even an outline; a progress bar at 0 relies on this.
  if (width <= 0 || height <= 0) return;
  if (opacity !== undefined) ctx.globalAlpha = opacity;
  if (fill) {
    ctx.fillStyle = fill;
    if (radius) {
      ctx.beginPath();
      ctx.roundRect(x, y, width, height, radius);
      ctx.fill();
    } else {
      ctx.fillRect(x, y, width, height);
    }
  }
  if (stroke) {
    // A stroke lies half on each side of its path, so the path moves inwards. At x 0, width 20 and
    // line width 2 it runs from 1 to 19, and the ink from 0 to 20.
    const within = lineWidth / 2;
    ctx.strokeStyle = stroke;
    ctx.lineWidth = lineWidth;
    ctx.beginPath();
    ctx.roundRect(x + within, y + within, width - lineWidth, height - lineWidth, radius ?? 0);
    ctx.stroke();
  }
  if (opacity !== undefined) ctx.globalAlpha = 1;
}

/** What is painted within stays in the box. */
export function clipTo(ctx: Ctx, { x, y, width, height }: Box, paint: () => void, radius = 0): void {
  // Restored even when `paint` throws, or the clip would cut everything painted later. Styles that
  // `paint` sets are undone too.
  ctx.save();
  try {
    // A negative size would stretch the rectangle to the other side; as 0 it hides all that is
    // painted.
    ctx.beginPath();
    // much faster than a round one
    if (radius === 0) ctx.rect(x, y, Math.max(0, width), Math.max(0, height));
    else ctx.roundRect(x, y, Math.max(0, width), Math.max(0, height), radius);
    ctx.clip();
    paint();
  } finally {
    ctx.restore();
  }
}

export function paintCheckbox(
  ctx: Ctx,
  { x, y, size }: { x: number; y: number; size: number },
  { fill, stroke, isChecked }: { fill: string; stroke: string; isChecked: boolean },
): void {
  // Checked, the box is filled without an outline, and `stroke` becomes the colour of the tick.
  paintBox(ctx, { x, y, width: size, height: size }, isChecked ? { fill, radius: 4 } : { stroke, radius: 4 });
  if (!isChecked) return;
  ctx.beginPath();
  // The tick's corners are fractions of the size: at 16 it goes from about (3.8, 8.1) down to
  // (6.6, 11.1) and up to (12.4, 4.9).
  ctx.moveTo(x + size / 4.23, y + size / 1.97);
  ctx.lineTo(x + size / 2.42, y + size / 1.44);
  ctx.lineTo(x + size / 1.29, y + size / 3.25);
  ctx.strokeStyle = stroke;
  ctx.lineWidth = 1.9;
  ctx.lineCap = "round";
  ctx.lineJoin = "round";
  ctx.stroke();
}

interface Share {
  value: number;
  maxValue: number;
  color: string;
}

/**
 * Held between 0 and 1, so 150 of 100 fills the bar and doesn't run past it, and a negative value
 * leaves it empty.
 */
const shareOf = ({ value, maxValue }: Share) => Math.min(1, Math.max(0, value / maxValue));

export function paintProgressBar(ctx: Ctx, box: Box, share: Share): void {
  // At most half the height: a bar 6 high gets a radius of 3.
  const radius = Math.min(4, box.height / 2);
  paintBox(ctx, box, { fill: share.color, radius, opacity: 0.2 });
  paintBox(ctx, { ...box, width: box.width * shareOf(share) }, { fill: share.color, radius });
}

export function paintRing(
  ctx: Ctx,
  { x, y, radius, lineWidth }: { x: number; y: number; radius: number; lineWidth: number },
  share: Share,
): void {
  // Canvas angles begin at three o'clock and grow clockwise, so a quarter turn back is the top. A
  // share of 0.25 then ends at three o'clock.
  const top = -Math.PI / 2;
  ctx.strokeStyle = share.color;
  ctx.lineWidth = lineWidth;
  // `paintCheckbox` leaves round caps behind, which would make the arc look longer than its share.
  ctx.lineCap = "butt";
  ctx.globalAlpha = 0.2;
  ctx.beginPath();
  ctx.arc(x, y, radius, 0, Math.PI * 2);
  ctx.stroke();
  ctx.globalAlpha = 1;
  ctx.beginPath();
  ctx.arc(x, y, radius, top, top + Math.PI * 2 * shareOf(share));
  ctx.stroke();
}

/** A round picture, or a letter on a colour. */
export function paintAvatar(
  ctx: Ctx,
  { x, y, size }: { x: number; y: number; size: number },
  look: { picture?: ImageBitmap | undefined; fill: string; letter: string; textColor: string; font: string },
): void {
  const radius = size / 2;
  const { picture } = look;
  if (picture) {
    const box = { x, y, width: size, height: size };
    // Half the size as radius turns the square clip into a circle.
    clipTo(ctx, box, () => paintPicture(ctx, picture, box), radius);
    return;
  }
  ctx.beginPath();
  ctx.arc(x + radius, y + radius, radius, 0, Math.PI * 2);
  ctx.fillStyle = look.fill;
  ctx.fill();
  paintClippedText(ctx, {
    font: look.font,
    text: look.letter,
    x,
    y,
    maxWidth: size,
    lineHeight: size,
    textAlign: "center",
    fill: look.textColor,
  });
}

/** Fills the box; what doesn't fit is left out on both sides. */
export function paintPicture(ctx: Ctx, picture: ImageBitmap, { x, y, width, height }: Box): void {
  // The larger ratio covers the box in both directions. A picture of 200 by 100 in a box of 50 by
  // 50 gets 0.5, so 100 by 100 of it is shown, starting 50 from its left.
  const scale = Math.max(width / picture.width, height / picture.height);
  const [cutWidth, cutHeight] = [width / scale, height / scale];
  ctx.drawImage(
    picture,
    (picture.width - cutWidth) / 2,
    (picture.height - cutHeight) / 2,
    cutWidth,
    cutHeight,
    x,
    y,
    width,
    height,
  );
}

// ---- Charts

export interface Chart {
  values: readonly number[];
  /** The texts that show for the value under the pointer. */
  displayValues: readonly string[];
  color: string;
  axisColor: string;
  font: string;
  /** The pointer's place from the chart's left edge. */
  hoverX: number | null;
}

export function paintSparkline(ctx: Ctx, box: Box, chart: Chart): void {
  const { x, y, width, height } = box;
  // A single value is doubled into a flat line; otherwise the step would divide by zero.
  const values = chart.values.length === 1 ? [chart.values[0]!, chart.values[0]!] : chart.values;
  if (values.length === 0) return;
  const scale = scaleOf(values);
  const zero = y + scale.zero * height;
  const step = width / (values.length - 1);
  const points = values.map((value, at) => ({
    x: x + at * step,
    y: y + height - scale.shareOf(value) * height,
  }));

  paintAxis(ctx, box, zero, chart);
  ctx.beginPath();
  ctx.moveTo(points[0]!.x, points[0]!.y);
  // Inner points only steer the curve, which runs through the midpoints between them; this rounds
  // the corners, but peaks are not quite reached. The last point is met by a straight line.
  for (let at = 1; at < points.length; at++) {
    const [point, next] = [points[at]!, points[at + 1]];
    if (next) ctx.quadraticCurveTo(point.x, point.y, (point.x + next.x) / 2, (point.y + next.y) / 2);
    else ctx.lineTo(point.x, point.y);
  }
  const isHovered = chart.hoverX !== null;
  ctx.strokeStyle = chart.color;
  ctx.lineWidth = isHovered ? 1.5 : 1;
  ctx.lineJoin = "round";
  ctx.stroke();
  // The same path goes on along the zero line to enclose the area. It is stroked before this, so
  // that these edges get no outline.
  ctx.lineTo(x + width, zero);
  ctx.lineTo(x, zero);
  ctx.globalAlpha = isHovered ? 0.3 : 0.15;
  ctx.fillStyle = chart.color;
  ctx.fill();
  ctx.globalAlpha = 1;
  if (chart.hoverX !== null) {
    // Picks the nearest point: with steps of 25, a pointer at 40 gives 1.6 and so the point at
    // index 2.
    const at = Math.max(0, Math.min(values.length - 1, Math.round(chart.hoverX / step)));
    ctx.fillStyle = chart.axisColor;
    ctx.fillRect(points[at]!.x, y, 1, height);
    paintChartLabel(ctx, box, chart, at);
  }
}

export function paintBarSparkline(ctx: Ctx, box: Box, chart: Chart): void {
  const { x, y, width, height } = box;
  const { values, hoverX } = chart;
  if (values.length === 0) return;
  // Bars grow from 0, so 0 must be on the scale. Without it, the smallest of 5 and 6 would have no
  // height.
  const scale = scaleOf([...values, 0]);
  const zero = y + scale.zero * height;
  const step = width / values.length;
  // A bar owns its whole step, hence `floor` here and not `round`; -1 means that none is hovered.
  const hovered = hoverX === null ? -1 : Math.max(0, Math.min(values.length - 1, Math.floor(hoverX / step)));
  paintAxis(ctx, box, zero, chart);
  ctx.fillStyle = chart.color;
  for (const [at, value] of values.entries()) {
    const top = y + height - scale.shareOf(value) * height;
    ctx.globalAlpha = hovered === -1 || hovered === at ? 1 : 0.5;
    // A negative value has its top below the zero line, so its bar hangs from there. At least one
    // pixel each way keeps zeros and crowded bars visible.
    ctx.fillRect(
      x + at * step,
      Math.min(top, zero),
      Math.max(1, step - 1),
      Math.max(1, Math.abs(zero - top)),
    );
  }
  ctx.globalAlpha = 1;
  if (hovered !== -1) paintChartLabel(ctx, box, chart, hovered);
}

/** `zero`: how far below the upper edge the line for 0 lies, as a share of the height. */
function scaleOf(values: readonly number[]): { zero: number; shareOf(value: number): number } {
  // Callers return early on an empty list, for which these would be infinite.
  const [min, max] = [Math.min(...values), Math.max(...values)];
  // Equal values have no span; 1 avoids dividing by zero and puts them all at share 0.
  const span = max - min || 1;
  // `zero` counts from the top, `shareOf` from the bottom. For -2 to 6 the span is 8, `zero` is
  // 0.75 and `shareOf(0)` is 0.25: the same height.
  return {
    zero: max <= 0 ? 0 : min >= 0 ? 1 : max / span,
    shareOf: (value) => Math.min(1, Math.max(0, (value - min) / span)),
  };
}

function paintAxis(ctx: Ctx, { x, y, width, height }: Box, zero: number, { axisColor }: Chart): void {
  // When no value lies on the other side of 0, the line would fall on the box's edge and is left
  // out.
  if (zero <= y || zero >= y + height) return;
  ctx.globalAlpha = 0.4;
  ctx.fillStyle = axisColor;
  ctx.fillRect(x, Math.round(zero), width, 1);
  ctx.globalAlpha = 1;
}

function paintChartLabel(
  ctx: Ctx,
  { x, y }: Box,
  { values, displayValues, font, axisColor }: Chart,
  at: number,
) {
  ctx.font = font;
  ctx.fillStyle = axisColor;
  ctx.textAlign = "left";
  ctx.textBaseline = "top";
  ctx.fillText(displayValues[at] ?? String(values[at]), x, y);
}
