/*
 * Writes an image along a chain of fallbacks: the picture itself with crop and geometry, a drawing
 * of it on a canvas, a drawing of what the caller's normalizer returns, and last a grey box. The
 * native way and the canvas both take their placement from the shared crop helpers, so they cut
 * alike. Clip and colour mask are painted into a drawn picture, while the native one has them
 * beside it as geometry and as a second shape. Steps that fail give undefined to the next one, and
 * the warnings gather in the context.
 */
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { pxToInch, pxToPt } from "#protocol/slides/units.ts";
import i18n from "#src/services/i18n.ts";
import { type CropBox, rectangularCropBox, shownPart, wholePicture } from "../../elements/pictures/crop.ts";
import { imageFilterCss } from "../../elements/pictures/filters.ts";
import { fillWithAlpha } from "./colors.ts";
import { objectSettings, outlineOf, shadowOf } from "./common.ts";
import type {
  ImageNormalization,
  PptxExportContext,
  PptxExportOptions,
  PptxExportWarning,
} from "./context.ts";
import { isWriterImageExtension, loadShownPicture, writtenCanvas } from "./officePictures.ts";
import { extensionOf, loadImage, pictureFromDataUri } from "./sources.ts";
import type { Geometry, PictureData } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

/**
 * A picture as it is, where a file can say how it looks; else as it is drawn; else as somebody else reads it; at last a
 * box in its place. People hear of each step down.
 */
export async function exportImageElement(
  slide: SlidePart,
  element: SlideImageElement,
  context: PptxExportContext,
): Promise<void> {
  const extension = extensionOf(element.src, context.options);
  // A picture goes native only if the writer takes its format, no filter is set and its clip is an
  // ellipse, a rectangle or none. An unknown extension is ruled out by the first check, which is
  // why the extension may be asserted here. An error while loading leads on to drawing.
  const picture = imageNeedsRasterizing(element, extension)
    ? undefined
    : await nativePicture(element, extension!, context.options).catch(() => undefined);
  const raster = picture ? undefined : await drawnPicture(element, extension, context);
  if (!picture && !raster) {
    warn(context, element, "image_placeholder_fallback", `图片导出降级为占位图（element=${element.id}）`);
    addImagePlaceholder(slide, element);
    return;
  }
  const settings = {
    ...objectSettings(element, context),
    altText: element.altText,
    line: outlineOf(element.outline),
    shadow: shadowOf(element.shadow),
  };
  if (raster) {
    // The drawn pixels already hold crop, shape and mask, so geometry and mask must not be added
    // again.
    await slide.addPicture(raster, settings);
    return;
  }
  const geometry = geometryOf(element);
  await slide.addPicture(picture!.data, { ...settings, geometry, crop: picture!.crop });
  const mask = fillWithAlpha(element.colorMask);
  // The mask takes the same geometry as the picture and is added after it, so it covers just the
  // visible shape.
  if (mask) slide.addShape({ ...objectSettings(element), name: `${element.id}-mask`, geometry, fill: mask });
}

/** Cut to a shape that no office program has, or shown through a filter. */
const imageNeedsRasterizing = ({ clip, filters }: SlideImageElement, extension: string | undefined) =>
  !isWriterImageExtension(extension) ||
  imageFilterCss(filters) !== "" ||
  ((clip?.range?.length ?? 0) > 2 && clip?.shape !== "ellipse" && !rectangularCropBox(clip));

async function nativePicture(
  element: SlideImageElement,
  extension: string,
  options: PptxExportOptions,
): Promise<{ data: PictureData; crop: CropBox | undefined }> {
  const data = await loadShownPicture(element.src, extension, options);
  const own = rectangularCropBox(element.clip);
  // A rectangular clip already is the crop, so the natural size needn't be loaded.
  if (own) return { data, crop: own };
  const { naturalWidth, naturalHeight } = await loadImage(element.src, options);
  const whole = wholePicture(element, naturalWidth / naturalHeight);
  // shares beyond the picture leave room around it
  const crop =
    element.objectFit === "contain"
      ? {
          left: -whole.x / whole.width,
          top: -whole.y / whole.height,
          right: (element.width - whole.x) / whole.width,
          bottom: (element.height - whole.y) / whole.height,
        }
      : shownPart(element, whole);
  // Right and bottom are measured from the left and top edges, so an uncut picture is 0, 0, 1, 1.
  // The tolerance keeps rounding from being written as a crop. With "contain", a picture 100 wide
  // at x 50 in a box of 200 gives left -0.5 and right 1.5, which is kept.
  const isWhole = [crop.left, crop.top, 1 - crop.right, 1 - crop.bottom].every((cut) => Math.abs(cut) < 1e-5);
  return { data, crop: isWhole ? undefined : crop };
}

function geometryOf({ clip, radius = 0, width, height }: SlideImageElement): Geometry {
  if (clip?.shape === "ellipse") return { preset: "ellipse" };
  if (!(radius > 0)) return { preset: "rect" };
  // The radius is a share of the shorter side, at most half: 10 on a box of 200 by 50 is 0.2,
  // written as 20000.
  const share = Math.min(0.5, radius / Math.min(width, height));
  return { preset: "roundRect", adjustments: { adj: Math.round(share * 100_000) } };
}

async function drawnPicture(
  element: SlideImageElement,
  extension: string | undefined,
  context: PptxExportContext,
): Promise<PictureData | undefined> {
  let raster: string | undefined;
  try {
    raster = await rasterizeImageElement(element, context.options);
  } catch (error) {
    console.warn("[PPTX Export] 图片栅格化失败:", error);
    const message = `图片栅格化失败，尝试后端代理降级（element=${element.id}）`;
    warn(context, element, "image_rasterize_failed", message);
  }
  // This is also reached without an error, where there is no document or no canvas context; then
  // no warning of a failed drawing has been given.
  if (!raster) {
    const reason = isWriterImageExtension(extension) ? "rasterize_failed" : "unsupported_format";
    const normalized = await normalizeImageViaProxy(element, context, reason, extension);
    if (normalized)
      raster = await rasterizeImageElement(element, context.options, normalized).catch((error: unknown) => {
        console.warn("[PPTX Export] 代理图片栅格化失败:", error);
        return undefined;
      });
  }
  return raster ? pictureFromDataUri(raster) : undefined;
}

const warn = (
  context: PptxExportContext,
  { id }: SlideImageElement,
  code: PptxExportWarning["code"],
  message: string,
) => context.warn({ code, message, elementId: id, elementType: "image" });

async function normalizeImageViaProxy(
  element: SlideImageElement,
  context: PptxExportContext,
  reason: ImageNormalization["reason"],
  sourceExt: string | undefined,
): Promise<string | undefined> {
  const { normalizeImageForExport } = context.options;
  // Without a normalizer in the options this step is skipped, with no warning of its own.
  if (!normalizeImageForExport) return undefined;
  const { id: elementId, src } = element;
  try {
    const answer = await normalizeImageForExport({ elementId, src, sourceExt, reason });
    // Only a data URI of an image is accepted; another answer is treated like a failure, with a
    // warning and undefined.
    if (typeof answer === "string" && answer.startsWith("data:image/")) {
      warn(context, element, "image_proxy_normalized", `图片已通过后端代理归一化（element=${elementId}）`);
      return answer;
    }
    const message = `后端代理返回无效图片数据，跳过（element=${elementId}）`;
    warn(context, element, "image_proxy_failed", message);
  } catch (error) {
    console.warn("[PPTX Export] 后端代理归一化失败:", error);
    const message = `后端代理归一化失败，继续占位兜底（element=${elementId}）`;
    warn(context, element, "image_proxy_failed", message);
  }
  return undefined;
}

// ---- Drawing it here

const SCALE = 2;
const LONGEST_SIDE = 4096;

/** How large it is drawn, and how many of these pixels are one of the page. */
function rasterSizeOf({ width, height }: Pick<SlideImageElement, "width" | "height">) {
  // Each side has at least one pixel, since a canvas of zero width or height has nothing to
  // export.
  const [across, down] = [width, height].map((side) => Math.max(1, Math.round(side * SCALE))) as [
    number,
    number,
  ];
  // 3000 by 1000 would be 6000 by 2000; the factor 4096 / 6000 makes it 4096 by 1365, at a scale
  // of about 1.37 instead of 2.
  const factor = Math.min(1, LONGEST_SIDE / Math.max(across, down));
  return {
    width: Math.round(across * factor),
    height: Math.round(down * factor),
    scale: SCALE * factor,
  };
}

/** Upright and unmirrored, as a file shall have it: turning and mirroring are said beside it. */
async function rasterizeImageElement(
  element: SlideImageElement,
  options: PptxExportOptions,
  source = element.src,
): Promise<string | undefined> {
  if (typeof document === "undefined" || !source) return undefined;
  const { width, height, scale } = rasterSizeOf(element);
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const image = await loadImage(source, options);
  const context = canvas.getContext("2d");
  if (!context) return undefined;
  // Each drawing gets a fresh scale and clip, and restoring also takes back the filter. Otherwise
  // a blur meant for the picture would fall on the mask as well.
  const cut = (draw: () => void) => {
    context.save();
    context.scale(scale, scale);
    applyImageClip(context, element);
    draw();
    context.restore();
  };
  cut(() => {
    const { blur } = element.filters ?? {};
    // filters count pixels of the canvas
    const filters = blur ? { ...element.filters, blur: blur * scale } : element.filters;
    context.filter = imageFilterCss(filters) || "none";
    const ratio = image.naturalWidth / image.naturalHeight;
    const place = wholePicture(element, ratio);
    context.drawImage(image, place.x, place.y, place.width, place.height);
  });
  const mask = cssColor(element.colorMask);
  if (mask)
    cut(() => {
      context.fillStyle = mask;
      context.fillRect(0, 0, element.width, element.height);
    });
  return writtenCanvas(context, extensionOf(source, options));
}

/** Cuts a picture to its shape, in pixels of the page. */
function applyImageClip(context: CanvasRenderingContext2D, element: SlideImageElement): void {
  const { width, height, clip, radius = 0 } = element;
  context.beginPath();
  // Points of a clip are shares of the box: 0.5 across a width of 200 is x 100. A negative radius
  // is raised to 0, because roundRect throws on one.
  if (clip?.shape === "ellipse")
    context.ellipse(width / 2, height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI);
  else if ((clip?.range?.length ?? 0) > 2 && !rectangularCropBox(clip))
    for (const [x, y] of clip!.range!) context.lineTo(x * width, y * height);
  else context.roundRect(0, 0, width, height, Math.max(0, radius));
  context.closePath();
  context.clip();
}

const LEAST_TO_SPEAK = { width: 64, height: 24 };

function addImagePlaceholder(slide: SlidePart, element: SlideImageElement): void {
  const settings = objectSettings(element);
  slide.addShape({
    ...settings,
    fill: { color: "F5F5F5" },
    line: { color: "CCCCCC", width: pxToPt(1), dash: "dash" },
  });
  // A box less than 64 wide or 24 high stays without words, which would not fit in it.
  if (element.width < LEAST_TO_SPEAK.width || element.height < LEAST_TO_SPEAK.height) return;
  const options = { color: "888888", fontSize: 10, align: "center" } as const;
  slide.addText([{ text: i18n.t("kivslide:image.unavailable", "图片不可用"), options }], {
    name: `${element.id}-text`,
    x: pxToInch(element.x),
    y: pxToInch(element.y),
    w: settings.w,
    h: settings.h,
    margin: [0, 0, 0, 0],
    anchor: "middle",
  });
}
