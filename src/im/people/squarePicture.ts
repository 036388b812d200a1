/*
 * Scales a picture until its shorter side fills a fixed square, cuts off what sticks out evenly on
 * both sides and returns a PNG file.
 */
import { loadPicture } from "#src/services/loadPicture.ts";

const EDGE = 256;

/** The middle of a picture, as a square that is small enough for a face. */
export async function renderSquarePng(source: Blob, fileName: string): Promise<File> {
  const picture = await loadPicture(source);
  const { naturalWidth: width, naturalHeight: height } = picture;
  // For 1024 × 512 this is 0.5: the picture is drawn at 512 × 256 from x = -128, y = 0, which
  // keeps the middle.
  const scale = EDGE / Math.min(width, height);
  const canvas = new OffscreenCanvas(EDGE, EDGE);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("Canvas 2D context unavailable");
  context.imageSmoothingQuality = "high";
  const [across, down] = [width * scale, height * scale];
  context.drawImage(picture, (EDGE - across) / 2, (EDGE - down) / 2, across, down);
  const png = await canvas.convertToBlob({ type: "image/png" });
  // "me.jpg" becomes "me.jpg.png", while "me.PNG" stays as it is.
  return new File([png], /\.png$/i.test(fileName) ? fileName : `${fileName}.png`, { type: "image/png" });
}
