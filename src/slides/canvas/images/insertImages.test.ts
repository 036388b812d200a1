/*
 * Checks where sideBySide puts pictures on a page 1280 wide. Two photos don't fit, so 1280 - 40 -
 * 20 = 1220 is shared by their 1280: the scale is 0.953, and 640 becomes 610.
 */
import { expect, it } from "vitest";
import { sideBySide } from "./insertImages.ts";

const photo = { x: 320, y: 147, width: 640, height: 426 };

it.each([
  ["one stays in the middle", [photo], [photo]],
  [
    "small ones go on from the first",
    [
      { x: 590, y: 310, width: 100, height: 100 },
      { x: 540, y: 310, width: 200, height: 100 },
    ],
    [
      { x: 590, y: 310, width: 100, height: 100 },
      { x: 710, y: 310, width: 200, height: 100 },
    ],
  ],
  [
    "large ones share the page",
    [photo, photo],
    [
      { x: 20, y: 157, width: 610, height: 406 },
      { x: 650, y: 157, width: 610, height: 406 },
    ],
  ],
])("lays new pictures side by side: %s", (_, boxes, places) => {
  expect(sideBySide(boxes, 1280)).toEqual(places);
});
