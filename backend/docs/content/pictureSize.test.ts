/*
 * Feeds pictureSize hand-built file beginnings, whole and cut short, and compares width and
 * height.
 */
import { expect, it } from "vitest";
import { pictureSize } from "./pictureSize.ts";

/**
 * One byte per character, so "\x89" stays a single byte, which UTF-8 would make two.
 */
const bytes = (...parts: (string | number[])[]) =>
  Uint8Array.from(
    parts.flatMap((part) => (typeof part === "string" ? [...part].map((c) => c.charCodeAt(0)) : part)),
  );

/**
 * The frame says height 3 and width 4; orientation 6 is at least 5, so they swap to 3 by 4.
 */
const EXIF_TURNED = bytes(
  [0xff, 0xd8, 0xff, 0xe1, 0, 28],
  "Exif\0\0II",
  [42, 0, 8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0],
  [0xff, 0xc0, 0, 11, 8, 0, 3, 0, 4, 1, 0],
);

it.each([
  ["PNG", bytes("\x89PNG\r\n\x1a\n", [0, 0, 0, 13], "IHDR", [0, 0, 1, 0, 0, 0, 0, 2]), [256, 2]],
  ["GIF", bytes("GIF89a", [3, 0, 1, 1]), [3, 257]],
  ["JPEG", bytes([0xff, 0xd8, 0xff, 0xe0, 0, 4, 1, 1, 0xff, 0xc2, 0, 11, 8, 0, 3, 0, 4, 1]), [4, 3]],
  ["JPEG of a phone held upright", EXIF_TURNED, [3, 4]],
  ["WebP", bytes("RIFF\0\0\0\0WEBPVP8X", [10, 0, 0, 0, 0, 0, 0, 0, 4, 0, 0, 5, 0, 0]), [5, 6]],
  ["half a PNG", bytes("\x89PNG\r\n\x1a\n"), null],
  ["a JPEG whose parts lead nowhere", bytes([0xff, 0xd8, 0xff, 0xe0, 0xff, 0xff]), null],
  ["a page", bytes("<html>"), null],
])("finds the size of a %s", (_, content, size) => {
  const found = pictureSize(content);
  expect(found ? [found.width, found.height] : null).toEqual(size);
});
