/*
 * Puts films and sounds into a slide, along with a still picture to show before they play. The
 * source is loaded first, then the cover is made from a film's poster or else drawn, and both go
 * to the slide together. A source that can't be used and a step that throws both end in a warning
 * and a placeholder instead of an error for the caller. The closing step for the element follows
 * either outcome.
 */
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideAudioElement, SlideVideoElement } from "#protocol/slides/model.ts";
import { addElementPlaceholder, finishElementExport, objectSettings } from "./common.ts";
import type { PptxExportContext, PptxExportOptions } from "./context.ts";
import { loadBytes, loadImage, parseDataUri } from "./sources.ts";
import type { PictureData } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

const WORDS = {
  video: {
    invalid: "视频源无效，已降级为占位图形",
    failed: "视频嵌入失败，已降级为占位图形: ",
  },
  audio: {
    invalid: "音频源无效，已降级为占位图形",
    failed: "音频嵌入失败，已降级为占位图形: ",
  },
};

export const exportVideoElement = (
  slide: SlidePart,
  element: SlideVideoElement,
  context: PptxExportContext,
): Promise<void> => exportMedia(slide, element, context);

export const exportAudioElement = (
  slide: SlidePart,
  element: SlideAudioElement,
  context: PptxExportContext,
): Promise<void> => exportMedia(slide, element, context);

async function exportMedia(
  slide: SlidePart,
  element: SlideVideoElement | SlideAudioElement,
  context: PptxExportContext,
): Promise<void> {
  const { type, id } = element;
  try {
    // Undefined means that the source is unusable as written; a source that fails to load throws
    // and gets the other message below.
    const data = await mediaSourceFor(element, context.options);
    if (data) {
      // Sounds, films without a poster and posters that don't load all give no cover here, and so
      // get the drawn one.
      const cover = (await videoCoverFor(element, context.options)) ?? (await stillOf(element));
      await slide.addMedia({ ...objectSettings(element), type, data, cover });
    } else {
      context.warn({
        code: "media_embed_failed",
        message: WORDS[type].invalid,
        elementId: id,
        elementType: type,
      });
      addElementPlaceholder(slide, element);
    }
  } catch (error) {
    const message = WORDS[type].failed + (error instanceof Error ? error.message : String(error));
    context.warn({ code: "media_embed_failed", message, elementId: id, elementType: type });
    addElementPlaceholder(slide, element);
  }
  // Stands after the catch, so that placeholders are finished in the same way as embedded media.
  finishElementExport(slide, element, context);
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  "video/mp4": "mp4",
  "video/quicktime": "mov",
  "video/webm": "webm",
  "audio/mpeg": "mp3",
  "audio/mp4": "m4a",
  "audio/wav": "wav",
  "audio/x-wav": "wav",
  "audio/ogg": "ogg",
};

/** The file of a film or sound; nothing for a source that names none. */
async function mediaSourceFor(
  { src, ext, type }: SlideVideoElement | SlideAudioElement,
  options: PptxExportOptions,
): Promise<PictureData | undefined> {
  // A data URI that can't be parsed is turned away here, before anything is loaded. Other
  // addresses pass, and only loading shows whether they work.
  if (!src.trim() || (/^data:/i.test(src) && !parseDataUri(src))) return undefined;
  // An ending of ".MP4" becomes "mp4". An empty one counts as missing, which is why the options
  // are asked after || and not after ??.
  const said = ext?.replace(/^\./, "").toLowerCase() || options.extensionOf?.(src);
  // Without a stated ending, the type in a data URI decides: "audio/x-wav" gives "wav". Types that
  // aren't listed, and addresses that aren't data URIs, fall back to mp4 for films and mp3 for
  // sounds.
  const extension = said ?? EXTENSIONS[parseDataUri(src)?.mime ?? ""] ?? (type === "video" ? "mp4" : "mp3");
  // An ending with anything but letters, digits and underscores makes the source invalid, and its
  // bytes aren't loaded.
  return /^\w+$/.test(extension) ? { bytes: await loadBytes(src, options), extension } : undefined;
}

/** Whole within the film's own box, as on the page: programs would stretch it. */
async function videoCoverFor(
  element: SlideVideoElement | SlideAudioElement,
  options: PptxExportOptions,
): Promise<PictureData | undefined> {
  const poster = element.type === "video" && element.poster;
  // A poster that fails to load must not cost the film, so its error ends here.
  const image = poster && (await loadImage(poster, options).catch(() => undefined));
  if (!image) return undefined;
  const { naturalWidth, naturalHeight } = image;
  const ratio = element.width / element.height;
  // Finds the smallest canvas with the film's proportions that holds the poster unscaled. A poster
  // of 400 by 400 in a box of 1600 by 900 gets a width of 711 and a height of 400, with about 156
  // free on either side; a poster wider than the box keeps its width and gets room above and
  // below.
  const width = Math.max(naturalWidth, naturalHeight * ratio);
  const height = width / ratio;
  return draw(width, height, (context) => {
    context.fillStyle = SCREEN;
    context.fillRect(0, 0, width, height);
    context.drawImage(image, (width - naturalWidth) / 2, (height - naturalHeight) / 2);
  });
}

/**
 * Fills both the room around a poster and the ground of a drawn still, so the two kinds of film
 * covers match.
 */
const SCREEN = "#1f1d1a";

/** The picture that shows before a film plays, where it has none of its own: as on the page. */
const stillOf = (element: SlideVideoElement | SlideAudioElement): Promise<PictureData> =>
  draw(element.width, element.height, (context) => {
    const { type, width, height } = element;
    const color = type === "audio" ? element.color : undefined;
    const isFilm = type === "video";
    // At most 24, and less in small boxes so that the sign fits: 320 by 180 gives 24, 40 by 60
    // gives 10. The note for sounds is twice as high as this number.
    const radius = Math.min(24, width / 4, height / 4);
    const [x, y] = [width / 2, height / 2];
    context.fillStyle = isFilm ? SCREEN : "#f3f1ed";
    context.fillRect(0, 0, width, height);
    context.fillStyle = isFilm ? "#ffffff" : (cssColor(color) ?? "#666666");
    if (!isFilm) {
      Object.assign(context, {
        font: `${2 * radius}px sans-serif`,
        textAlign: "center",
        textBaseline: "middle",
      });
      context.fillText("♪", x, y);
      return;
    }
    context.beginPath();
    context.moveTo(x - radius * 0.5, y - radius * 0.7);
    context.lineTo(x + radius * 0.8, y);
    context.lineTo(x - radius * 0.5, y + radius * 0.7);
    context.fill();
  });

/**
 * Paints on a canvas of its own and gives the result as PNG. Errors go up to exportMedia, where
 * they turn the whole element into a placeholder.
 */
async function draw(
  width: number,
  height: number,
  paint: (context: CanvasRenderingContext2D) => void,
): Promise<PictureData> {
  const canvas = document.createElement("canvas");
  // Canvases have whole sides, and one without any area can't be written as a picture, hence the
  // rounding and the least side of 1.
  Object.assign(canvas, { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) });
  paint(canvas.getContext("2d")!);
  const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
  // Browsers answer with null instead of throwing when they can't write the picture, for example
  // because the canvas is too large.
  if (!file) throw new Error("toBlob 返回 null");
  return { bytes: new Uint8Array(await file.arrayBuffer()), extension: "png" };
}
