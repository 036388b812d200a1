/*
 * Listens for drags on the container element, keeps the flag that tells whether files hover over
 * it, and hands dropped files on for insertion. A drop is sorted by two checks into pictures and
 * other media, which are inserted one kind after the other. The code for the other media is loaded
 * only when such a file is dropped.
 */
import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { loadAgain } from "#src/services/loadAgain.ts";
import type { CanvasTools } from "../canvasTools.ts";
import { insertImages, isImageFile, isMediaFile, type SlideImageOptions } from "./insertImages.ts";

/** Takes pictures, films and sounds that are dropped on the canvas. */
export function useImageFileDrop(
  container: RefObject<HTMLElement | null>,
  { tools, isEnabled = true, ...options }: SlideImageOptions & { tools: CanvasTools; isEnabled?: boolean },
): { isDragOver: boolean } {
  const [isDragOver, setIsDragOver] = useState(false);
  // An effect event sees the tools and options of the latest render without being a dependency, so
  // new options do not take the listeners off and on again.
  const insert = useEffectEvent(async (images: File[], films: File[]) => {
    if (images.length > 0) await insertImages(tools, images, options);
    if (films.length === 0) return;
    const { insertMedia } = await loadAgain(() => import("../../panels/insert/insertMedia.ts"));
    await insertMedia(tools.deck, films, options);
  });
  useEffect(() => {
    const target = container.current;
    if (!target || !isEnabled) return undefined;
    const listening = new AbortController();
    // entering a child leaves its parent
    let depth = 0;
    // Without cancelling dragover the browser would refuse the drop, and without cancelling drop
    // it might open the file itself.
    const take = (event: DragEvent) => {
      event.preventDefault();
      event.stopPropagation();
    };
    const on = (type: "dragenter" | "dragover" | "dragleave" | "drop", run: (event: DragEvent) => void) =>
      target.addEventListener(
        type,
        (event) => {
          take(event);
          run(event);
        },
        { signal: listening.signal },
      );
    on("dragenter", ({ dataTransfer }) => {
      depth++;
      if (dataTransfer?.types.includes("Files")) setIsDragOver(true);
    });
    on("dragover", ({ dataTransfer }) => {
      if (dataTransfer) dataTransfer.dropEffect = "copy";
    });
    // From the canvas into a child, depth goes 1, 2, 1, so the flag stays; leaving the child
    // outwards makes it 0.
    on("dragleave", () => {
      depth = Math.max(0, depth - 1);
      if (depth === 0) setIsDragOver(false);
    });
    on("drop", ({ dataTransfer }) => {
      depth = 0;
      setIsDragOver(false);
      const files = Array.from(dataTransfer?.files ?? []);
      const [images, films] = [files.filter(isImageFile), files.filter(isMediaFile)];
      if (images.length + films.length === 0) return;
      // the keys that follow are about them
      target.focus({ preventScroll: true });
      void insert(images, films);
    });
    return () => listening.abort();
  }, [container, isEnabled]);
  return { isDragOver };
}
