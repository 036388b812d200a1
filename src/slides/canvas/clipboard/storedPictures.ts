import { readAsset } from "../../exchange/deckSources.ts";
import type { SlideImageErrorHandler } from "../images/insertImages.ts";

/** The files of the pictures in what was copied from a document. */
export function picturesIn(html: string): string[] {
  if (!html.includes("data-file-id")) return [];
  const { body } = new DOMParser().parseFromString(html, "text/html");
  return Array.from(body.querySelectorAll("img[data-file-id]"), (image) =>
    image.getAttribute("data-file-id")!,
  );
}

/** Reads those copied pictures that can be had, as if they came from the disk. */
export async function readPictures(
  ids: readonly string[],
  onError: SlideImageErrorHandler | undefined,
): Promise<File[]> {
  const read = await Promise.allSettled(
    ids.map(async (id) => {
      const content = await readAsset(id);
      return new File([content], `picture.${content.type.slice("image/".length).replace(/\+.*/, "")}`, {
        type: content.type,
      });
    }),
  );
  return read.flatMap((picture) => {
    if (picture.status === "fulfilled") return [picture.value];
    onError?.("load", String(picture.reason));
    return [];
  });
}
