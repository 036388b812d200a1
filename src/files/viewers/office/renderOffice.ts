import type { OfficePage } from "#protocol/host/files.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import i18n from "#src/services/i18n.ts";

export interface OfficeFile {
  /** The path of a file on this computer, or its bytes. */
  file: string | Uint8Array;
  name: string;
}

const log = createLogger("Files");

/** The pages as an office program draws them, or why there are none; neither where this computer has no such program. */
export async function renderOffice({
  file,
  name,
}: OfficeFile): Promise<{ pages?: OfficePage[]; error?: string }> {
  const { renderOfficePreview, renderOfficePreviewData } = norvane()?.fileSystem ?? {};
  const source = typeof file === "string" ? "path" : "buffer";
  try {
    const answer =
      typeof file === "string"
        ? await renderOfficePreview?.(file)
        : await renderOfficePreviewData?.({ fileName: name, data: file });
    if (!answer) return {};
    const pages = answer.success ? (answer.data?.pages ?? []) : [];
    if (pages.length === 0) return { error: answer.error ?? failed() };
    log.info("high-fidelity preview ready", { source, pageCount: pages.length });
    return { pages };
  } catch (error) {
    return { error: (error instanceof Error && error.message) || failed() };
  }
}

const failed = () => i18n.t("context:folder.errors.pptxRenderedPreviewFailed", "PPTX 高保真预览失败");
