/** A picture or drawing, by an address that the page itself may draw from. */
export async function drawAsPng(address: string, scale = 1, background?: string): Promise<Blob> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const isSized = picture.naturalWidth > 0 && picture.naturalHeight > 0;
  const [width, height] = isSized ? [picture.naturalWidth, picture.naturalHeight] : UNSIZED;
  const canvas = new OffscreenCanvas(width * scale, height * scale);
  const drawing = canvas.getContext("2d");
  if (!drawing) throw new Error("Canvas 2D unavailable");
  if (background) {
    drawing.fillStyle = background;
    drawing.fillRect(0, 0, canvas.width, canvas.height);
  }
  drawing.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: "image/png" });
}

/** The size of drawings that don't say how large they are. */
const UNSIZED = [680, 400] as const;
