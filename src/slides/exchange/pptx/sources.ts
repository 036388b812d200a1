import { blobToBase64, fromBase64 } from "#src/services/base64.ts";
import type { PptxExportOptions } from "./context.ts";
import type { PictureData } from "./writer/settings.ts";

/** Where the bytes of a deck's pictures, films and sounds come from. */

export interface DataUri {
  mime: string;
  base64: string;
}

export function parseDataUri(text: string): DataUri | undefined {
  const body = text.trim().replace(/^data:/i, "");
  const comma = body.indexOf(",");
  if (comma <= 0) return undefined;
  const [mime = "", ...others] = body
    .slice(0, comma)
    .split(";")
    .map((part) => part.trim())
    .filter(Boolean);
  const base64 = body.slice(comma + 1).replace(/\s/g, "");
  const isEncoded = others.some((part) => part.toLowerCase() === "base64");
  return mime.includes("/") && isEncoded && base64 ? { mime: mime.toLowerCase(), base64 } : undefined;
}

export const toDataUri = async (file: Blob): Promise<string> =>
  `data:${file.type};base64,${await blobToBase64(file)}`;

/** The ending of a picture's source without a dot, in small letters; nothing where the source doesn't say it. */
function imageSourceExtension(source: string): string | undefined {
  const subtype = /^data:image\/([^;,]*);/i.exec(source)?.[1]?.toLowerCase();
  if (/^data:/i.test(source)) {
    if (subtype === "svg+xml") return "svg";
    return subtype === "jpeg" ? "jpg" : subtype;
  }
  const path = source.split(/[?#]/)[0]!.trim().toLowerCase();
  const extension = path.includes(".") ? path.slice(path.lastIndexOf(".") + 1) : "";
  return extension === "jpeg" ? "jpg" : extension || undefined;
}

/** The ending of a file's name. What the deck says of its own files counts before their addresses. */
export const extensionOf = (source: string, { extensionOf: known }: PptxExportOptions): string | undefined =>
  known?.(source) ?? imageSourceExtension(source);

export const addressOf = (source: string, options: PptxExportOptions): string | undefined =>
  options.addressOf?.(source) ?? (/^(?:data:|blob:)/i.test(source) ? source : undefined);

/** Loads a file's bytes. Fails for what can't be loaded. */
export async function loadBytes(source: string, options: PptxExportOptions): Promise<Uint8Array> {
  const data = /^data:/i.test(source) ? parseDataUri(source) : undefined;
  if (data) return fromBase64(data.base64);
  const address = addressOf(source, options);
  const response = address ? await fetch(address) : undefined;
  if (!response?.ok) throw new Error(`It can't be loaded: ${source.slice(0, 100)}`);
  return new Uint8Array(await response.arrayBuffer());
}

const IMAGE_WAITS_MS = 10_000;

/** Loads a picture, ready to be drawn. Fails for what the browser can't show. */
export async function loadImage(source: string, options: PptxExportOptions): Promise<HTMLImageElement> {
  const address = addressOf(source, options);
  if (!address) throw new Error(`The picture can't be loaded: ${source.slice(0, 100)}`);
  const image = new Image();
  image.crossOrigin = "anonymous";
  image.src = address;
  const late = new Promise<never>((_, reject) =>
    setTimeout(() => reject(new Error("The picture doesn't come")), IMAGE_WAITS_MS),
  );
  await Promise.race([image.decode(), late]);
  return image;
}

/** A canvas as a file, or a data address as one. */
export function pictureFromDataUri(uri: string): PictureData {
  const data = parseDataUri(uri);
  if (!data) throw new Error("This is no picture");
  return { bytes: fromBase64(data.base64), extension: imageSourceExtension(uri) ?? "png" };
}
