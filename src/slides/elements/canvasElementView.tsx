/*
 * Shows a whiteboard's stored picture whole within its frame, or the whiteboard's title with a pen
 * icon when the picture has no address.
 */
import { PenLine } from "lucide-react";
import type { SlideCanvasElement } from "#protocol/slides/model.ts";
import { useAssetAddress } from "./assets.ts";

/** A whiteboard, by its stored picture. */
export function CanvasElementView({ element }: { element: SlideCanvasElement }) {
  const picture = useAssetAddress(element.thumbnail);
  // `findFaults` reports an element with this class as `missingPicture`.
  if (!picture)
    return (
      <div className="kivslide-missing">
        <PenLine size={20} aria-hidden />
        {element.canvasTitle}
      </div>
    );
  return (
    <img
      src={picture}
      alt={element.canvasTitle ?? ""}
      decoding="async"
      draggable={false}
      style={{ display: "block", width: "100%", height: "100%", maxWidth: "none", objectFit: "contain" }}
    />
  );
}
