/*
 * Checks the place kept for pictures of unknown, ordinary, tiny and extremely long shapes.
 */
import { expect, test } from "vitest";
import { pictureSize } from "./pictureSize.ts";

// 1920 × 1080 shrinks sixfold to 320 × 180.
test.each([
  [undefined, undefined, 320, 240],
  [1_920, 1_080, 320, 180],
  [20, 20, 48, 48],
  [200, 100, 200, 100],
  [400, 30_000, 48, 240],
  [30_000, 100, 320, 24],
])("a picture of %s × %s", (image_width, image_height, width, height) => {
  const size = { ...(image_width && { image_width }), ...(image_height && { image_height }) };
  expect(pictureSize(size)).toEqual({ width, height });
});
