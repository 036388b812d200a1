import type { IMMessageMetadata } from "../model/messages.ts";

const LARGEST = { width: 320, height: 240 };
const SMALLEST = { width: 48, height: 24 };

/** The place that a picture has in its message, kept before it has loaded. Of a very long one its middle shows. */
export function pictureSize({ image_width = 4, image_height = 3 }: Partial<IMMessageMetadata>) {
  // only the shape is known
  const isMeasured = image_width > 16;
  const scale = Math.min(
    LARGEST.width / image_width,
    LARGEST.height / image_height,
    isMeasured ? 1 : Infinity,
  );
  const width = Math.max(SMALLEST.width, Math.round(image_width * scale));
  const height = Math.round((width * image_height) / image_width);
  return { width, height: Math.min(LARGEST.height, Math.max(SMALLEST.height, height)) };
}
