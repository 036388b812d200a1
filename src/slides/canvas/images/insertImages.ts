import type { Box } from "#protocol/slides/boxes.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { isImageType, validateUploadFile } from "#src/services/uploadRules.ts";
import { editInStep } from "../../store/editInStep.ts";
import type { ArrivingImage, CanvasTools } from "../canvasTools.ts";
import { createImageElementFromSrc } from "./createImage.ts";

export interface SlideImageOptions {
  /** Answers the stored file's address. Where it fails, the picture stays with the deck as data until later. */
  onUploadImage?: ((file: File) => Promise<string>) | undefined;
  onError?: SlideImageErrorHandler | undefined;
}

/** "validation" with the reason, "upload" when a picture waits for its upload, "load" when it can't be shown. */
export type SlideImageErrorHandler = (kind: "validation" | "upload" | "load", detail: string) => void;

const GAP = 20;

export const isImageFile = ({ type }: File): boolean => isImageType(type);
/** A film or a sound. */
export const isMediaFile = ({ type }: File): boolean => /^(?:video|audio)\//.test(type);

/**
 * Puts pictures beside each other on the page: they show at once, and are the deck's as soon as they are stored. All of
 * them are one step to undo.
 */
export async function insertImages(
  tools: CanvasTools,
  files: readonly File[],
  { onUploadImage, onError }: SlideImageOptions,
): Promise<boolean> {
  const { deck, live } = tools;
  const { presentation, currentPage } = deck.store.getState();
  const pageId = currentPage()?.id;
  const accepted = files.filter((file) => {
    const verdict = validateUploadFile(file, "IMAGE");
    if (!verdict.valid) onError?.("validation", verdict.reason || "invalid");
    return verdict.valid;
  });
  if (!presentation || !pageId || accepted.length === 0) return false;

  const { canvasWidth, canvasHeight } = presentation;
  const read: { file: File; address: string; element: SlideImageElement }[] = [];
  for (const file of accepted) {
    const address = URL.createObjectURL(file);
    try {
      const element = await createImageElementFromSrc(address, { canvasWidth, canvasHeight });
      read.push({ file, address, element });
    } catch (error) {
      URL.revokeObjectURL(address);
      onError?.("load", error instanceof Error ? error.message : "unknown");
    }
  }
  const places = sideBySide(
    read.map(({ element }) => element),
    canvasWidth,
  );
  const pictures = read.map((picture, at) => ({
    ...picture,
    element: { ...picture.element, ...places[at] },
  }));
  const arriving = pictures.map(({ address, element: { id, x, y, width, height } }): ArrivingImage => ({
    id: `${id} ${createElementId()}`,
    address,
    x,
    y,
    width,
    height,
  }));
  live.setState({ arriving: [...live.getState().arriving, ...arriving] });

  const stored = await Promise.all(
    pictures.map(async ({ file, element }) => {
      try {
        const { src, fallback } = await storeImage(file, onUploadImage);
        if (fallback) onError?.("upload", "fallback_base64");
        return { ...element, src, ...(fallback && { offlinePendingUpload: true }) };
      } catch (error) {
        onError?.("load", error instanceof Error ? error.message : "unknown");
        return undefined;
      }
    }),
  );
  live.setState({ arriving: live.getState().arriving.filter((each) => !arriving.includes(each)) });
  for (const { address } of pictures) URL.revokeObjectURL(address);
  return addToPage(
    tools,
    pageId,
    stored.filter((element) => element !== undefined),
  );
}

/**
 * Places pictures beside each other, from the first one on; where the page is too narrow for that, all get smaller
 * alike and fill its width.
 */
export function sideBySide(boxes: readonly Box[], pageWidth: number): Box[] {
  const [first] = boxes;
  if (!first) return [];
  const gaps = GAP * (boxes.length - 1);
  const width = boxes.reduce((sum, box) => sum + box.width, 0);
  const isRoomy = first.x + width + gaps <= pageWidth;
  const scale = isRoomy ? 1 : Math.min(1, Math.max(pageWidth - 2 * GAP - gaps, GAP) / width);
  let x = isRoomy ? first.x : Math.max(0, (pageWidth - width * scale - gaps) / 2);
  return boxes.map((box) => {
    const place = {
      x: Math.round(x),
      y: Math.round(box.y + (box.height * (1 - scale)) / 2),
      width: Math.max(1, Math.round(box.width * scale)),
      height: Math.max(1, Math.round(box.height * scale)),
    };
    x += box.width * scale + GAP;
    return place;
  });
}

/** Stores a picture. Without a way to the server the deck keeps it itself, to be uploaded later. */
export async function storeImage(
  file: File,
  onUploadImage: SlideImageOptions["onUploadImage"],
): Promise<{ src: string; fallback: boolean }> {
  try {
    if (onUploadImage) return { src: await onUploadImage(file), fallback: false };
  } catch {
    // the picture is here all the same
  }
  return { src: await asData(file), fallback: true };
}

function asData(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener("load", () => resolve(reader.result as string));
    reader.addEventListener("error", () => reject(reader.error ?? new Error("The file can't be read")));
    reader.readAsDataURL(file);
  });
}

/** The person may have gone on to another page meanwhile, or somebody has deleted this one. */
function addToPage({ deck }: CanvasTools, pageId: string, elements: readonly SlideImageElement[]): boolean {
  const { presentation, currentPageIndex, selectedElementIds } = deck.store.getState();
  const at = presentation?.pages.findIndex(({ id }) => id === pageId) ?? -1;
  if (at < 0 || elements.length === 0) return false;
  editInStep(deck, ({ addElements, selectElements }) => {
    addElements(elements, at);
    if (at !== currentPageIndex) selectElements(selectedElementIds);
  });
  return true;
}
