import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideImageElement } from "#protocol/slides/model.ts";

const LOAD_TIMEOUT_MS = 15_000;
/** The size of a new picture, which leaves room for something beside it. */
const BOX = { width: 640, height: 480 };
const SHARE = 0.8;

export interface CreateImageOptions {
  canvasWidth?: number;
  canvasHeight?: number;
  x?: number;
  y?: number;
  offlinePendingUpload?: boolean;
  /** The address at which the picture can be loaded right now, if that isn't `src`. */
  address?: string;
}

/** A new picture for a page, once it has shown how large it is. Without a place it lies in the middle. */
export async function createImageElementFromSrc(
  src: string,
  {
    canvasWidth = 1280,
    canvasHeight = 720,
    x,
    y,
    offlinePendingUpload = false,
    address = src,
  }: CreateImageOptions = {},
): Promise<SlideImageElement> {
  const natural = await naturalSize(address);
  const scale = Math.min(
    1,
    Math.min(BOX.width, canvasWidth * SHARE) / natural.width,
    Math.min(BOX.height, canvasHeight * SHARE) / natural.height,
  );
  const [width, height] = [natural.width * scale, natural.height * scale].map((length) =>
    Math.max(1, Math.round(length)),
  ) as [number, number];
  return {
    id: createElementId(),
    type: "image",
    x: x ?? Math.max(0, Math.round((canvasWidth - width) / 2)),
    y: y ?? Math.max(0, Math.round((canvasHeight - height) / 2)),
    width,
    height,
    rotate: 0,
    opacity: 1,
    locked: false,
    fixedRatio: true,
    src,
    ...(offlinePendingUpload && { offlinePendingUpload }),
  };
}

function naturalSize(address: string): Promise<{ width: number; height: number }> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    const timer = setTimeout(() => {
      image.src = "";
      reject(new Error("Image load timeout"));
    }, LOAD_TIMEOUT_MS);
    image.addEventListener("load", () => {
      clearTimeout(timer);
      // a drawing may have no size of its own
      const { naturalWidth: width, naturalHeight: height } = image;
      resolve(width > 0 && height > 0 ? { width, height } : { width: 300, height: 300 });
    });
    image.addEventListener("error", () => {
      clearTimeout(timer);
      reject(new Error("Failed to load image"));
    });
    image.src = address;
  });
}
