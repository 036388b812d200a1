import type { PptxExportOptions } from "./context.ts";
import { extensionOf, loadBytes, loadImage, pictureFromDataUri } from "./sources.ts";
import type { PictureData } from "./writer/settings.ts";

/** What all office programs show, and how such files begin. */
const SHOWN: Readonly<Record<string, readonly number[]>> = {
  png: [0x89, 0x50, 0x4e, 0x47],
  jpg: [0xff, 0xd8],
  gif: [0x47, 0x49, 0x46],
  bmp: [0x42, 0x4d],
};

export const isWriterImageExtension = (extension: string | undefined): extension is string =>
  Object.hasOwn(SHOWN, extension ?? "");

/** Fails for a file that isn't what it says it is: browsers don't mind, office programs do. */
export async function loadShownPicture(
  source: string,
  extension: string,
  options: PptxExportOptions,
): Promise<PictureData> {
  const bytes = await loadBytes(source, options);
  if (SHOWN[extension]?.some((byte, at) => bytes[at] !== byte)) throw new Error(`This is no ${extension}`);
  return { bytes, extension };
}

/** A whole picture, as it is where office programs show it. Its proportions are unknown where nothing can be drawn. */
export async function officePicture(
  source: string,
  options: PptxExportOptions,
): Promise<{ data: PictureData; ratio: number | undefined }> {
  const extension = extensionOf(source, options) ?? "png";
  const [given, image] = await Promise.all([
    isWriterImageExtension(extension)
      ? loadShownPicture(source, extension, options).catch(() => undefined)
      : undefined,
    loadImage(source, options).catch(() => undefined),
  ]);
  const data = given ?? (image && drawn(image, extension));
  if (!data) throw new Error(`The picture can't be had: ${source.slice(0, 100)}`);
  return { data, ratio: image && image.naturalWidth / image.naturalHeight };
}

const LONGEST_SIDE = 4096;

interface Paper {
  /** The paper's width for its height. */
  ratio: number;
  color: string;
  /** Whether the picture shows whole; else it covers all of the paper. */
  isWhole: boolean;
}

/**
 * A picture on paper, as it lies on a page: many programs would stretch it there, whatever the file says. Without paper
 * it is a tile.
 */
export async function pictureOnPaper(
  source: string,
  paper: Paper | undefined,
  options: PptxExportOptions,
): Promise<PictureData> {
  const { data, ratio } = await officePicture(source, options);
  if (!ratio || (paper && Math.abs(ratio / paper.ratio - 1) < 0.01)) return data;
  const image = await loadImage(source, options);
  // files say how large their points are on paper, by which pages don't go
  return paper ? drawn(image, extensionOf(source, options), paper) : drawn(image, undefined);
}

function drawn(image: HTMLImageElement, extension: string | undefined, paper?: Paper): PictureData {
  const { naturalWidth, naturalHeight } = image;
  const { ratio = naturalWidth / naturalHeight, color, isWhole = false } = paper ?? {};
  const isHigher = naturalWidth / naturalHeight < ratio;
  const width = isHigher === isWhole ? naturalHeight * ratio : naturalWidth;
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, width / ratio));
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: Math.round(width * scale), height: Math.round((width / ratio) * scale) });
  const context = canvas.getContext("2d")!;
  if (color) {
    context.fillStyle = color;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  const [across, down] = [naturalWidth * scale, naturalHeight * scale];
  context.drawImage(image, (canvas.width - across) / 2, (canvas.height - down) / 2, across, down);
  return pictureFromDataUri(writtenCanvas(context, extension));
}

/** Kinds of pictures that would take ten times the room as PNG. */
const PHOTOS = /^(?:jpg|webp|avif)$/;

/** A drawn picture in the kind of a file with this ending. */
export const writtenCanvas = (context: CanvasRenderingContext2D, extension: string | undefined): string =>
  PHOTOS.test(extension ?? "") && isOpaque(context)
    ? context.canvas.toDataURL("image/jpeg", 0.92)
    : context.canvas.toDataURL("image/png");

function isOpaque(context: CanvasRenderingContext2D): boolean {
  const { data } = context.getImageData(0, 0, context.canvas.width, context.canvas.height);
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha]! < 255) return false;
  return true;
}
