const EDGE = 256;

/** The middle of a picture, as a square that is small enough for a face. */
export async function renderSquarePng(source: Blob, fileName: string): Promise<File> {
  const picture = await createImageBitmap(source);
  const { width, height } = picture;
  const side = Math.min(width, height);
  const canvas = new OffscreenCanvas(EDGE, EDGE);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("Canvas 2D context unavailable");
  context.imageSmoothingQuality = "high";
  context.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, EDGE, EDGE);
  picture.close();
  const png = await canvas.convertToBlob({ type: "image/png" });
  return new File([png], /\.png$/i.test(fileName) ? fileName : `${fileName}.png`, { type: "image/png" });
}
