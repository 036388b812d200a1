/*
 * Checks the capsule's geometry with fixed numbers: resting places and their way back, throws, and
 * the box of the conversation.
 */
import { expect, test } from "vitest";
import { capsuleAt, overlaySizeIn, placeAgentChatOverlay, placementAt } from "./geometry.ts";

/**
 * The free height is 800 - 48 - 16 - 48 = 688, which gives tops from 16 to 704.
 */
const VIEWPORT = { width: 1000, height: 800 };
const CAPSULE = { width: 240, height: 48 };

test.each([
  [
    { side: "right", yRatio: 1 },
    { x: 744, y: 704 },
  ],
  [
    { side: "left", yRatio: 0 },
    { x: 16, y: 16 },
  ],
  [
    { side: "left", yRatio: 0.5 },
    { x: 16, y: 360 },
  ],
] as const)("a capsule at %o rests where it was let go", (placement, place) => {
  const at = capsuleAt(placement, CAPSULE, VIEWPORT);
  expect(at).toEqual(place);
  // Letting go without speed must give back the same placement, or the capsule would creep with
  // each touch.
  expect(placementAt(at, { x: 0, y: 0 }, CAPSULE, VIEWPORT)).toEqual(placement);
});

test("somebody can throw it to the other side, and never out of sight", () => {
  const still = { x: 500, y: 900 };
  expect(placementAt(still, { x: 0, y: 0 }, CAPSULE, VIEWPORT)).toEqual({ side: "right", yRatio: 1 });
  // The throw adds 120 ms of speed: the middle lands at 500 - 240 + 120 = 380, left of 500, and
  // the height of 900 - 1080 is held at 0.
  expect(placementAt(still, { x: -2, y: -9 }, CAPSULE, VIEWPORT)).toEqual({ side: "left", yRatio: 0 });
});

test("the conversation grows out of its capsule, within the files", () => {
  const place = (side: "left" | "right", yRatio: number, viewport = VIEWPORT) => {
    const capsule = { ...capsuleAt({ side, yRatio }, CAPSULE, viewport), ...CAPSULE };
    return placeAgentChatOverlay(viewport, overlaySizeIn(viewport), capsule, side);
  };
  // The capsule's middle is at 728. Centred there the box would start at 448, but 224 is the
  // lowest that fits, so it grows from 728 - 224 = 504.
  expect(place("right", 1)).toEqual({
    x: 564,
    y: 224,
    width: 420,
    height: 560,
    transformOrigin: { x: 420, y: 504 },
    transformOriginCss: "420px 504px",
  });
  expect(place("left", 0.5)).toMatchObject({ x: 16, y: 104, transformOrigin: { x: 0, y: 280 } });
  expect(place("left", 0, { width: 400, height: 1000 })).toMatchObject({ x: 16, y: 16, width: 352 });
});
