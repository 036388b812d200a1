import sharp from "sharp";
import type { WordPicture } from "./write.ts";

const KNOWN = { png: "png", jpeg: "jpg", gif: "gif" } as const;

/** Word knows few kinds of pictures, and not how a camera was held. Nothing for a damaged one. */
export async function pictureForWord(bytes: Uint8Array): Promise<WordPicture | null> {
  try {
    const { format, width, height, orientation = 1 } = await sharp(bytes).metadata();
    if (format in KNOWN && orientation === 1)
      return { type: KNOWN[format as keyof typeof KNOWN], data: bytes, width, height };
    const upright = sharp(bytes).autoOrient();
    const isPhoto = format === "jpeg";
    const { data, info } = await (isPhoto ? upright.jpeg({ quality: 90 }) : upright.png()).toBuffer({
      resolveWithObject: true,
    });
    return { type: isPhoto ? "jpg" : "png", data, width: info.width, height: info.height };
  } catch {
    return null;
  }
}
