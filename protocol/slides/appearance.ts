import type { SlideElement, SlideShadow } from "./model.ts";

/** Kept free around a page that is fitted into its place. */
const FIT_MARGIN = 60;

/** A colour by its name can't be made to shine through. */
export function colorWithOpacity(color: string, opacity?: number): string {
  if (opacity === undefined || opacity >= 1) return color;
  const channels = /rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*(?:,[^)]*)?\)/i.exec(color)?.slice(1);
  const digits = /^#([\da-f]{3,8})$/i.exec(color)?.[1];
  const pairs = digits && (digits.length < 5 ? digits.slice(0, 3).replace(/./g, "$&$&") : digits);
  // a colour of five digits is none
  const parts =
    channels ??
    pairs
      ?.match(/../g)
      ?.slice(0, 3)
      .map((pair) => String(parseInt(pair, 16)));
  if (parts?.length !== 3) return color;
  return `rgba(${parts.join(",")},${Math.max(0, opacity)})`;
}

/** Colours carry what shows through them; 1 when nothing does. */
export function opacityOf(color: string | undefined): number {
  const share = /^rgba\([^)]*,\s*([\d.]+)\s*\)$/i.exec(color?.trim() ?? "")?.[1];
  return share === undefined ? 1 : Math.min(1, Number(share));
}

const shadowParts = ({ h, v, blur, color, opacity }: SlideShadow): string =>
  `${h}px ${v}px ${blur}px ${colorWithOpacity(color, opacity)}`;

/** Around a box. */
export const shadowToBoxShadow = shadowParts;
/** Around what is drawn: as a filter. */
export const shadowToDropShadow = (shadow: SlideShadow): string => `drop-shadow(${shadowParts(shadow)})`;

/** The turn comes after it. */
export const flipTransform = ({ flipH, flipV }: Pick<SlideElement, "flipH" | "flipV">): string =>
  [flipH && "scaleX(-1)", flipV && "scaleY(-1)"].filter(Boolean).join(" ");

/**
 * How the words in an element are turned, which are never mirrored with it: they stand on their heads at most, as in
 * office programs.
 */
export const wordsTransform = ({ flipH, flipV }: Pick<SlideElement, "flipH" | "flipV">): string | undefined =>
  Boolean(flipH) === Boolean(flipV) ? undefined : "scaleX(-1)";

/** How large a page is drawn in its place, never beyond its real size. */
export function fitCanvasScale(
  viewportWidth: number,
  viewportHeight: number,
  canvasWidth: number,
  canvasHeight: number,
): number {
  if (viewportWidth <= 0 || viewportHeight <= 0) return 1;
  return Math.min(
    (viewportWidth - 2 * FIT_MARGIN) / canvasWidth,
    (viewportHeight - 2 * FIT_MARGIN) / canvasHeight,
    1,
  );
}
