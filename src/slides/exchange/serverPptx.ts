import { type ParsedPptx, SLIDE } from "#protocol/api/slide.ts";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { SlideFonts } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { apiService } from "#src/services/api.ts";
import { toBase64 } from "#src/services/base64.ts";
import { createLogger } from "#src/services/log.ts";
import { normalizeEmbeddedFonts } from "../fonts/deckFonts.ts";
import { type PptxImportAdapter, type PptxImportResult, setPptxImportAdapter } from "./importPptx.ts";
import { warningTexts } from "./warnings.ts";

const log = createLogger("SlideEditorHost");

/** How long reading a file may take: it may be large, and another one is read before it. */
const LONGEST_MS = 150_000;

const uint8ArrayToBase64 = toBase64;

let isRegistered = false;

/** Has `importPPTXFromFile` let the server read files from then on: it knows far more of them. */
export function ensureBackendImportAdapterRegistered(): void {
  if (isRegistered) return;
  isRegistered = true;
  setPptxImportAdapter(backendPptxImportAdapter);
}

const backendPptxImportAdapter: PptxImportAdapter = {
  async importFromFile(file) {
    try {
      return await parseOnServer(file);
    } catch (error) {
      log.warn("Backend PPTX import failed:", error);
      return { success: false, error: (error instanceof Error && error.message) || "unknown error" };
    }
  },
};

async function parseOnServer(file: File): Promise<PptxImportResult> {
  const file_base64 = uint8ArrayToBase64(new Uint8Array(await file.arrayBuffer()));
  const answer = await apiService.call(SLIDE.PARSE_PPTX, {
    body: { file_base64, file_name: file.name },
    timeoutMs: LONGEST_MS,
  });
  const { canvas_width = 1280, canvas_height = 720, preset, page_count, theme, pages } = answer;
  const name = answer.name || file.name.replace(/\.pptx$/i, "");
  const presentation = projectToPresentation({
    id: "",
    name,
    preset,
    canvas_width,
    canvas_height,
    page_count,
    theme,
    pages,
  });
  const warnings = warningTexts(answer.warnings ?? []);
  return {
    success: true,
    presentation,
    ...(warnings.length > 0 && { warnings }),
    stats: {
      totalSlides: presentation.pages.length,
      totalElements: presentation.pages.reduce((sum, { elements }) => sum + elements.length, 0),
      unsupportedElements: 0,
      mediaFiles: answer.embedded_fonts?.length ?? 0,
    },
    fontMeta: fontsOf(answer),
  };
}

/** The fonts of a file as a deck keeps them. Whoever draws it makes them known to the page, and only there. */
function fontsOf({ embedded_fonts, theme_fonts, assets = {} }: ParsedPptx): SlideFonts {
  const fileAt = new Map(Object.entries(assets).map(([id, { url }]) => [url, ASSET_PREFIX + id]));
  return {
    embeddedFonts: normalizeEmbeddedFonts(embedded_fonts).flatMap(({ name, style, format, oss_url }) => {
      const src = fileAt.get(oss_url ?? "");
      return src ? [{ name, style, format, src }] : [];
    }),
    themeFonts: theme_fonts ?? {},
  };
}
