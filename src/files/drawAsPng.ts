/** A picture or drawing, by an address that the page itself may draw from. */
export async function drawAsPng(address: string, scale = 1): Promise<Blob> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const canvas = new OffscreenCanvas(picture.naturalWidth * scale, picture.naturalHeight * scale);
  const drawing = canvas.getContext("2d");
  if (!drawing) throw new Error("Canvas 2D unavailable");
  drawing.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: "image/png" });
}
