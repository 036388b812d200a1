import type { EmbeddedFont } from "#protocol/api/slide.ts";
import type { Presentation } from "#protocol/slides/model.ts";

/** One request to whoever can read more kinds of pictures than a page. */
export interface ImageNormalization {
  elementId: string;
  src: string;
  sourceExt: string | undefined;
  reason: "rasterize_failed" | "unsupported_format";
}

export interface PptxExportOptions {
  author?: string;
  company?: string;
  title?: string;
  subject?: string;
  embeddedFonts?: readonly EmbeddedFont[];
  /** Called at the moment when something turns out to look otherwise in the file. */
  onWarning?: (warning: PptxExportWarning) => void;
  /** Told all warnings, once the file is whole. */
  onWarnings?: (warnings: PptxExportWarning[]) => void;
  /** Answers a picture as data. */
  normalizeImageForExport?: (request: ImageNormalization) => Promise<string | undefined>;
  /** Where a picture, film or font of the deck can be loaded; by default only what is data. */
  addressOf?: (src: string) => string | undefined;
  /** "png" of a stored file, whose name doesn't say it. */
  extensionOf?: (src: string) => string | undefined;
  /** How small the letters of an element are drawn that are shrunk to fit. */
  textScaleOf?: (elementId: string) => number | undefined;
}

export interface PptxExportWarning {
  code:
    | "image_rasterize_failed"
    | "image_proxy_failed"
    | "image_proxy_normalized"
    | "image_placeholder_fallback"
    | "media_embed_failed";
  message: string;
  elementId: string;
  elementType: "image" | "video" | "audio";
}

export interface PptxExportContext {
  options: PptxExportOptions;
  warnings: PptxExportWarning[];
  warn(warning: PptxExportWarning): void;
  /** The numbers of slides by "page-2" and by the page's id. */
  slideNumberById: ReadonlyMap<string, number>;
  /** The colour behind the objects of the page at hand, where it has one. */
  paper?: string | undefined;
}

export function createExportContext(
  { pages }: Pick<Presentation, "pages">,
  options: PptxExportOptions = {},
): PptxExportContext {
  const warnings = new Array<PptxExportWarning>();
  return {
    options,
    warnings,
    warn(warning) {
      warnings.push(warning);
      options.onWarning?.(warning);
    },
    slideNumberById: new Map(
      pages.flatMap(({ id }, at) => [[`page-${at + 1}`, at + 1], ...(id ? [[id, at + 1] as const] : [])]) as [
        string,
        number,
      ][],
    ),
  };
}
