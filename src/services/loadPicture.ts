/** An SVG, too, which the page can draw by an element alone. Fails for what is no picture. */
export async function loadPicture(source: Blob): Promise<HTMLImageElement> {
  const picture = new Image();
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  picture.onload = () => resolve();
  picture.onerror = () => reject(new Error("The file is no picture that can be drawn."));
  picture.src = URL.createObjectURL(source);
  await promise.finally(() => URL.revokeObjectURL(picture.src));
  return picture;
}
