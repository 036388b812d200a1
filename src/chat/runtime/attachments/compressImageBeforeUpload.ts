import { createLogger } from "#src/services/log.ts";
import { MAX_PICTURE_BYTES, MAX_PICTURE_SIDE, PICTURE_QUALITY } from "../constants.ts";

const log = createLogger("ChatAttachment");

/** The types as which pictures are written again. Others, such as GIF and SVG, would lose what makes them. */
const OUTPUT_TYPES: Partial<Record<string, string>> = {
  "image/jpeg": "image/jpeg",
  "image/png": "image/png",
  "image/webp": "image/webp",
};

/** A picture as a model can see it. One that can't be made smaller stays as it is; this never fails. */
export async function compressImageBeforeUpload(file: File): Promise<File> {
  const type = OUTPUT_TYPES[file.type];
  if (!type) return file;
  try {
    if (isAnimated(new Uint8Array(await file.slice(0, HEADER_BYTES).arrayBuffer()))) return file;
    const picture = await createImageBitmap(file);
    try {
      return await writeSmaller(file, picture, type);
    } finally {
      picture.close();
    }
  } catch (error) {
    log.warn("a picture is sent as it is:", file.name, error);
    return file;
  }
}

async function writeSmaller(file: File, picture: ImageBitmap, type: string): Promise<File> {
  const scale = Math.min(1, MAX_PICTURE_SIDE / Math.max(picture.width, picture.height));
  if (scale === 1 && file.size <= MAX_PICTURE_BYTES) return file;
  const canvas = new OffscreenCanvas(
    Math.max(1, Math.round(picture.width * scale)),
    Math.max(1, Math.round(picture.height * scale)),
  );
  canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  let content = await canvas.convertToBlob({ type, quality: PICTURE_QUALITY });
  // a photograph that was saved as PNG
  if (content.size > MAX_PICTURE_BYTES)
    content = await canvas.convertToBlob({ type: "image/webp", quality: PICTURE_QUALITY });
  if (scale === 1 && content.size >= file.size) return file;
  log.info(`a picture of ${file.size} bytes is sent with ${content.size}`);
  return new File([content], renamed(file.name, content.type), {
    type: content.type,
    lastModified: file.lastModified,
  });
}

const EXTENSIONS: Partial<Record<string, RegExp>> = {
  "image/jpeg": /\.jpe?g$/i,
  "image/png": /\.png$/i,
  "image/webp": /\.webp$/i,
};

/** The name says what the file has become. */
function renamed(name: string, type: string): string {
  if (EXTENSIONS[type]?.test(name)) return name;
  return `${name.replace(/\.[^.]*$/, "")}.${type.slice("image/".length)}`;
}

const HEADER_BYTES = 4_096;

/** Whether a picture moves: PNG and WebP say so near their beginning. */
function isAnimated(header: Uint8Array): boolean {
  const text = String.fromCharCode(...header);
  return text.startsWith("RIFF") ? text.includes("ANIM") : text.includes("acTL");
}
