/*
 * Draws a picture element with its shadow, corners, filters, colour mask and outline, or a notice
 * where the picture can't be shown. `usePicture` decides whether there is an address and whether
 * loading failed, and the image's load and error events report back to it. While the element is
 * being cropped, the crop editor takes the place of this drawing, but only for a picture that has
 * an address and hasn't failed.
 */
import { ImageIcon, ImageOff } from "lucide-react";
import type { CSSProperties } from "react";
import { useTranslation } from "react-i18next";
import { shadowToDropShadow } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { ElementMode } from "../frame.ts";
import { outlineBorder } from "../strokes.ts";
import { rectangularCropBox, wholePicture } from "./crop.ts";
import { imageFilterCss } from "./filters.ts";
import { allowPicture, usePicture } from "./usePicture.ts";

export interface ImageElementViewProps {
  element: SlideImageElement;
  mode: ElementMode;
  /** Whether somebody chooses what shows of the picture. */
  isEditing?: boolean;
}

/**
 * The editor's code is loaded only when it is first needed. The named export is handed on as
 * `default`, the shape in which lazy loading expects a component.
 */
const ImageCropEditor = late(async () => ({
  default: (await import("./imageCropEditor.tsx")).ImageCropEditor,
}));

export function ImageElementView({ element, mode, isEditing = false }: ImageElementViewProps) {
  const picture = usePicture(element.src);
  const { shadow, outline, colorMask, filters, altText = "" } = element;
  const corners = cornersOf(element);
  // The shadow sits on a box outside the one that clips. On the same box the clipping would come
  // after the filter and cut the shadow off. This drawing also stands in while the editor loads.
  const still = (
    <>
      <div style={{ position: "absolute", inset: 0, filter: shadow && shadowToDropShadow(shadow) }}>
        <div style={{ position: "absolute", inset: 0, overflow: "hidden", ...corners }}>
          {picture.address && !picture.hasFailed ? (
            <img
              src={picture.address}
              alt={altText}
              decoding="async"
              draggable={false}
              referrerPolicy="no-referrer"
              onLoad={picture.onLoad}
              onError={picture.onError}
              style={{ ...pictureStyle(element), filter: imageFilterCss(filters) || undefined }}
            />
          ) : (
            <MissingPicture
              src={element.src}
              site={picture.site}
              isAskable={mode === "edit" || mode === "show"}
            />
          )}
          {colorMask && <div style={{ position: "absolute", inset: 0, background: cssColor(colorMask) }} />}
        </div>
      </div>
      {outline && (
        <div
          style={{
            position: "absolute",
            inset: 0,
            boxSizing: "border-box",
            border: outlineBorder(outline),
            borderRadius: corners.borderRadius,
          }}
        />
      )}
    </>
  );
  if (!isEditing || !picture.address || picture.hasFailed) return still;
  return (
    <LateParts fallback={still}>
      <ImageCropEditor element={element} address={picture.address} />
    </LateParts>
  );
}

function cornersOf({ clip, radius }: SlideImageElement): CSSProperties {
  if (clip?.shape === "ellipse") return { borderRadius: "50%" };
  // Only a clip of three or more points that isn't a plain rectangle becomes a polygon; a point
  // [0.5, 0] is written as `50% 0%`. Rectangles are left to `pictureStyle`, which shifts the
  // picture instead.
  if (clip?.range && clip.range.length > 2 && !rectangularCropBox(clip)) {
    const corners = clip.range.map(([x, y]) => `${x * 100}% ${y * 100}%`);
    return { clipPath: `polygon(${corners.join(", ")})` };
  }
  return { borderRadius: radius };
}

function pictureStyle(element: SlideImageElement): CSSProperties {
  const style: CSSProperties = { position: "absolute", maxWidth: "none", userSelect: "none" };
  if (!rectangularCropBox(element.clip))
    return { ...style, inset: 0, width: "100%", height: "100%", objectFit: element.objectFit ?? "cover" };
  // For a rectangular crop the whole picture is laid out larger than the frame and moved, and the
  // hidden overflow of the box around it cuts away the rest.
  const { x, y, width, height } = wholePicture(element, undefined);
  return { ...style, left: x, top: y, width, height, objectFit: "fill" };
}

interface MissingPictureProps {
  src: string;
  site: string | undefined;
  isAskable: boolean;
}

/** What stands in a picture's place: that it failed, or the site that would hear of it. */
function MissingPicture({ src, site, isAskable }: MissingPictureProps) {
  const { t } = useTranslation("kivslide");
  const kit = useKitTexts();
  // A `site` means that the picture waits for permission; without one it has failed.
  const Icon = site ? ImageIcon : ImageOff;
  return (
    <div className="kivslide-missing">
      <Icon size={20} aria-hidden />
      {site && isAskable ? (
        <button
          type="button"
          data-slideshow-controls="true"
          onMouseDown={(event) => event.stopPropagation()}
          onClick={(event) => {
            event.stopPropagation();
            // Every view that shows this `src` hears of it through `usePicture` and gets an
            // address, so one click is enough for all of them.
            allowPicture(src);
          }}
        >
          {kit("markdown.showPicture", { host: site })}
        </button>
      ) : (
        <span>{site ?? t("image.loadFailed")}</span>
      )}
    </div>
  );
}
