import type { SlideElementUpdate, SlideImageElement, SlidePoint } from "#protocol/slides/model.ts";
import { roundTo } from "#protocol/slides/units.ts";

/** What shows of a picture, as shares of it. */
export interface CropBox {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

const NOTHING = 0.001;
export const WHOLE: CropBox = { left: 0, top: 0, right: 1, bottom: 1 };

/** Nothing for a picture that isn't cut along its sides. What shows fills the element, as in office files. */
export function rectangularCropBox(clip: SlideImageElement["clip"]): CropBox | undefined {
  const [p0, p1, p2, p3] = clip?.range ?? [];
  if (!p0 || !p1 || !p2 || !p3) return undefined;
  const isLevel = (one: SlidePoint, other: SlidePoint, axis: 0 | 1) =>
    Math.abs(one[axis] - other[axis]) <= NOTHING;
  if (!isLevel(p0, p1, 1) || !isLevel(p2, p3, 1) || !isLevel(p0, p3, 0) || !isLevel(p1, p2, 0))
    return undefined;
  const bounded = (share: number) => Math.min(1, Math.max(0, share));
  const box = {
    left: bounded(Math.min(p0[0], p3[0])),
    top: bounded(Math.min(p0[1], p1[1])),
    right: bounded(Math.max(p1[0], p2[0])),
    bottom: bounded(Math.max(p2[1], p3[1])),
  };
  return box.right - box.left > NOTHING && box.bottom - box.top > NOTHING ? box : undefined;
}

const rangeOf = ({ left, top, right, bottom }: CropBox): SlidePoint[] => [
  [left, top],
  [right, top],
  [right, bottom],
  [left, bottom],
];

/**
 * Where the whole picture lies when its shown part fills the element: in pixels from the element's corner. `ratio` is
 * how wide the picture is for its height.
 */
export function wholePicture(element: SlideImageElement, ratio: number | undefined): Box {
  const { width, height, clip, objectFit } = element;
  const crop = rectangularCropBox(clip);
  if (crop) {
    const [w, h] = [width / (crop.right - crop.left), height / (crop.bottom - crop.top)];
    return { x: -crop.left * w, y: -crop.top * h, width: w, height: h };
  }
  if (!ratio) return { x: 0, y: 0, width, height };
  const isWider = ratio > width / height;
  const followsHeight = objectFit === "contain" ? !isWider : isWider;
  const [w, h] = followsHeight ? [height * ratio, height] : [width, width / ratio];
  return { x: (width - w) / 2, y: (height - h) / 2, width: w, height: h };
}

/** The part of a picture that shows now. */
export function shownPart({ width, height }: SlideImageElement, whole: Box): CropBox {
  const share = (from: number, size: number) => Math.min(1, Math.max(0, from / size));
  return {
    left: share(-whole.x, whole.width),
    top: share(-whole.y, whole.height),
    right: share(width - whole.x, whole.width),
    bottom: share(height - whole.y, whole.height),
  };
}

export type CropSide = keyof CropBox;
const LEAST_PX = 16;

/** What shows of a picture after a side was dragged; `share` is how far, of the whole picture. */
export function movedSide(crop: CropBox, side: CropSide, share: number, whole: Box): CropBox {
  const least = LEAST_PX / (side === "left" || side === "right" ? whole.width : whole.height);
  const moved = crop[side] + share;
  const [from, to] = {
    left: [0, crop.right - least],
    top: [0, crop.bottom - least],
    right: [crop.left + least, 1],
    bottom: [crop.top + least, 1],
  }[side] as [number, number];
  return { ...crop, [side]: Math.max(from, Math.min(to, moved)) };
}

/** The same amount of another part; `dx` and `dy` are shares of the whole. */
export function movedPart({ left, top, right, bottom }: CropBox, dx: number, dy: number): CropBox {
  const [x, y] = [Math.min(1 - right, Math.max(-left, dx)), Math.min(1 - bottom, Math.max(-top, dy))];
  return { left: left + x, top: top + y, right: right + x, bottom: bottom + y };
}

/** The element with another part of the picture in it. Nothing moves on the page but the edges, however it is turned. */
export function croppedElement(element: SlideImageElement, whole: Box, crop: CropBox): SlideElementUpdate {
  const inner = {
    x: whole.x + crop.left * whole.width,
    y: whole.y + crop.top * whole.height,
    width: (crop.right - crop.left) * whole.width,
    height: (crop.bottom - crop.top) * whole.height,
  };
  const isWhole = Object.entries(WHOLE).every(
    ([side, share]) => Math.abs(crop[side as CropSide] - share) < NOTHING,
  );
  const { shape } = element.clip ?? {};
  const range = rangeOf(crop).map((point) => point.map((share) => roundTo(share, 7)) as SlidePoint);
  return {
    ...placeWithin(element, inner),
    clip:
      isWhole && shape !== "ellipse" ? undefined : { shape: shape ?? "rect", range: isWhole ? [] : range },
  };
}

/** Crops a picture to as large a circle as there is room for, in the middle of what shows. */
export function circleOf(element: SlideImageElement): SlideElementUpdate {
  const { width, height, clip } = element;
  const size = Math.min(width, height);
  const [across, down] = [(width - size) / 2 / width, (height - size) / 2 / height];
  const crop = rectangularCropBox(clip);
  const range = crop
    ? rangeOf({
        left: crop.left + across * (crop.right - crop.left),
        top: crop.top + down * (crop.bottom - crop.top),
        right: crop.right - across * (crop.right - crop.left),
        bottom: crop.bottom - down * (crop.bottom - crop.top),
      })
    : [];
  const inner = { x: (width - size) / 2, y: (height - size) / 2, width: size, height: size };
  return { ...placeWithin(element, inner), clip: { shape: "ellipse", range } };
}

/** Shows all of a picture, as large as it is drawn now. */
export function uncropped(element: SlideImageElement): SlideElementUpdate {
  const whole = wholePicture(element, undefined);
  return { ...placeWithin(element, whole), clip: undefined };
}

/** A part of an element's frame as a frame of its own: it turns about another middle. */
function placeWithin(element: Box & Pick<SlideImageElement, "rotate" | "flipH" | "flipV">, inner: Box): Box {
  const { x, y, width, height, rotate, flipH, flipV } = element;
  const [dx, dy] = [inner.x + inner.width / 2 - width / 2, inner.y + inner.height / 2 - height / 2];
  const angle = (rotate * Math.PI) / 180;
  const turnedX = dx * Math.cos(angle) - dy * Math.sin(angle);
  const turnedY = dx * Math.sin(angle) + dy * Math.cos(angle);
  const [middleX, middleY] = [
    x + width / 2 + (flipH ? -turnedX : turnedX),
    y + height / 2 + (flipV ? -turnedY : turnedY),
  ];
  return {
    x: middleX - inner.width / 2,
    y: middleY - inner.height / 2,
    width: inner.width,
    height: inner.height,
  };
}
