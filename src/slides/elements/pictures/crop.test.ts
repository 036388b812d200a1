/*
 * Checks the geometry of cropping with a picture twice as wide as high. The updates are applied
 * with `updatedElement`, and the results are compared as places on the page and as shares of the
 * picture.
 */
import { expect, it } from "vitest";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { updatedElement } from "#protocol/slides/normalize.ts";
import {
  circleOf,
  croppedElement,
  rectangularCropBox,
  movedSide,
  shownPart,
  uncropped,
  wholePicture,
} from "./crop.ts";

const picture = (fields: Partial<SlideImageElement> = {}) =>
  ({
    id: "i",
    type: "image",
    x: 100,
    y: 50,
    width: 400,
    height: 200,
    rotate: 0,
    ...fields,
  }) as SlideImageElement;
/**
 * The upper right quarter: half the width and half the height.
 */
const half = { left: 0.5, top: 0, right: 1, bottom: 0.5 };

it("cuts a picture where it lies, and gives back what was cut", () => {
  const before = picture();
  const whole = wholePicture(before, 2);
  // The part begins 200 into the 400 wide picture, so x goes from 100 to 300, and the size is
  // halved.
  const cut = updatedElement(before, croppedElement(before, whole, half));
  expect(cut).toMatchObject({ x: 300, y: 50, width: 200, height: 100 });
  expect(rectangularCropBox(cut.clip)).toEqual(half);
  expect(wholePicture(cut, 2)).toMatchObject({ x: -200, width: 400, height: 200 });
  expect(updatedElement(cut, uncropped(cut))).toEqual({ ...before, opacity: undefined });
});

it.each([{ rotate: 90 }, { rotate: 30, flipH: true }, { rotate: 200, flipV: true }])(
  "moves no part of a picture that is turned by %j",
  (turn) => {
    const before = picture(turn);
    const whole = wholePicture(before, 2);
    const cut = updatedElement(before, croppedElement(before, whole, half));
    // the corner that both share: the top right one
    const corner = ({ x, y, width, height, rotate, flipH, flipV }: SlideImageElement) => {
      // The corner's offset from the middle is turned first and mirrored after, the order
      // `placeWithin` uses. Turned by 90, the offset (200, -100) becomes (100, 200), so the corner
      // lies at (400, 350) before and after the cut.
      const angle = (rotate * Math.PI) / 180;
      const [dx, dy] = [width / 2, -height / 2];
      const [across, down] = [
        dx * Math.cos(angle) - dy * Math.sin(angle),
        dx * Math.sin(angle) + dy * Math.cos(angle),
      ];
      return [x + width / 2 + (flipH ? -across : across), y + height / 2 + (flipV ? -down : down)].map(
        Math.round,
      );
    };
    expect(corner(cut)).toEqual(corner(before));
  },
);

it("begins with what a picture shows that fills its box", () => {
  const square = picture({ width: 200, height: 200 });
  // Filling a box of 200 by 200, the picture is drawn 400 wide and 100 is hidden on each side: 100
  // / 400 = 0.25.
  expect(shownPart(square, wholePicture(square, 2))).toEqual({ left: 0.25, top: 0, right: 0.75, bottom: 1 });
  expect(wholePicture({ ...square, objectFit: "contain" }, 2)).toEqual({
    x: 0,
    y: 50,
    width: 200,
    height: 100,
  });
});

it("leaves something of a picture, however far a side is dragged", () => {
  const whole = { x: 0, y: 0, width: 160, height: 160 };
  // At least 16 pixels stay, here 16 / 160 = 0.1 of the width, so the left side stops at 1 - 0.1.
  expect(movedSide(half, "left", 2, whole).left).toBeCloseTo(0.9);
  expect(movedSide(half, "right", 2, whole).right).toBe(1);
});

it("makes a circle of the middle of what shows", () => {
  const cut = picture({
    clip: {
      shape: "rect",
      range: [
        [0.5, 0],
        [1, 0],
        [1, 0.5],
        [0.5, 0.5],
      ],
    },
  });
  const circle = updatedElement(cut, circleOf(cut));
  expect(circle).toMatchObject({ x: 200, width: 200, height: 200, clip: { shape: "ellipse" } });
  // The circle is 200 wide in a frame of 400, so a quarter goes on each side. What showed was half
  // the picture, hence 0.5 + 0.25 × 0.5 = 0.625.
  expect(rectangularCropBox(circle.clip)).toEqual({ left: 0.625, top: 0, right: 0.875, bottom: 0.5 });
});
