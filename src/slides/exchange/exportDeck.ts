import { type SlideExportFormat, SLIDE } from "#protocol/api/slide.ts";
import type { Presentation } from "#protocol/slides/model.ts";
import { norvane } from "#src/bridge/host.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";
import { createLocalMessageTransport, toast } from "#src/ui/toast.tsx";
import type { AssetAddress } from "../elements/assets.ts";
import { arePicturesSent } from "../sync/pictures.ts";
import type { SlideSession } from "../sync/session.ts";
import { writeOpenTexts } from "../text/flushEvent.ts";
import { deckName } from "./deckName.ts";
import { fontsInside, withFilesInside } from "./deckSources.ts";
import { createPdfExportProgressOverlay } from "./pdfOverlay.ts";

export interface OpenedDeck {
  session: SlideSession;
  /** The deck as the person sees it now. */
  presentation: () => Presentation | null;
  /** Where the window loads the deck's pictures. */
  addressOf: AssetAddress;
}

interface MadeFile {
  file: Blob;
  name: string;
  /** How many pictures, films and sounds are missing in it. */
  missing: number;
}

/** Edits that aren't there by then stay out of the file of the server, so that the window makes its own. */
const SETTLE_MS = 8_000;

/** Makes a file of the deck, and asks where to keep it. The server draws it, so that the window never stands still. */
export async function exportOpenDeck(deck: OpenedDeck, format: SlideExportFormat): Promise<void> {
  const progress = format === "pdf" ? pdfProgress(deck) : toastProgress();
  let made: MadeFile | undefined;
  try {
    writeOpenTexts();
    made = await makeFile(deck, format);
    progress.end();
  } catch (error) {
    progress.fail(failureText(error, i18n.t("kivslide:export.failed")));
    return;
  }
  const saved = made && (await saveBlobWithDialog(made.file, made.name));
  if (!saved || saved.status === "cancelled") return;
  const { missing } = made!;
  const path = saved.status === "saved" ? saved.path : undefined;
  const isMissing =
    missing > 0 &&
    i18n.t("kivslide:export.missingMedia", "未能写入的图片和媒体：{{count}}", { count: missing });
  const pages = deck.presentation()?.pages ?? [];
  const skipped = pages.filter(({ slideType }) => slideType === "hidden").length;
  const isSkipped =
    format === "pdf" &&
    skipped > 0 &&
    skipped < pages.length &&
    i18n.t("kivslide:export.skippedPages", "未包含放映时跳过的页面：{{count}}", { count: skipped });
  const place = path ?? i18n.t("kivdoc:exportSavedByBrowser", "已开始下载，保存位置由系统下载设置决定");
  toast({
    title: i18n.t("kivslide:export.success"),
    variant: missing > 0 ? "warning" : "success",
    description: [isMissing, isSkipped, place].filter(Boolean).join("\n"),
    ...(path && {
      action: {
        label: i18n.t("kivdoc:success.showInFolder", "打开文件位置"),
        onClick: () => void norvane()?.showItemInFolder?.(path),
      },
    }),
  });
}

/** Makes a file of the deck; answers nothing when it was printed instead. */
async function makeFile(deck: OpenedDeck, format: SlideExportFormat): Promise<MadeFile | undefined> {
  const { session } = deck;
  const isOnServer = await session.settled(SETTLE_MS).then(
    () => true,
    () => false,
  );
  const isWhole = !MADE_HERE.includes(format) || (await arePicturesSent(session, SETTLE_MS));
  if (isOnServer && isWhole)
    try {
      const answer = await apiService.call(SLIDE.EXPORT(session.projectId), { body: { format } });
      const response = await fetch(answer.download_url);
      if (!response.ok) throw new Error(`The file can't be loaded: ${response.status}`);
      return { file: await response.blob(), name: answer.filename, missing: answer.warnings.length };
    } catch (error) {
      if (!canHelpItself(error, format)) throw error;
    }
  return makeHere(deck, format);
}

const MADE_HERE: readonly SlideExportFormat[] = ["pptx", "pdf"];

/** Whether the window can export by itself when the server can't: there is no browser that draws, or nobody answers. */
const canHelpItself = (error: unknown, format: SlideExportFormat) =>
  MADE_HERE.includes(format) &&
  error instanceof ApiError &&
  (error.code === "DRAWING_UNAVAILABLE" || error.status === 0);

async function makeHere(
  { presentation: shown, addressOf }: OpenedDeck,
  format: SlideExportFormat,
): Promise<MadeFile | undefined> {
  const presentation = shown();
  if (!presentation || !MADE_HERE.includes(format)) throw new Error(i18n.t("kivslide:export.failed"));
  if (format === "pdf") {
    const { printDeck } = await import("./printDeck.tsx");
    await printDeck(presentation, addressOf);
    return undefined;
  }
  const { exportPresentationToPptx } = await import("./pptx/exportPresentation.ts");
  const missing = new Set<string>();
  // a page may show its stored files, but not read them
  const { presentation: whole } = await withFilesInside(presentation);
  const file = await exportPresentationToPptx(whole, {
    addressOf,
    embeddedFonts: fontsInside(whole)?.embedded_fonts ?? [],
    onWarning: ({ code, elementId }) => {
      if (code === "image_placeholder_fallback" || code === "media_embed_failed") missing.add(elementId);
    },
  });
  return { file, name: `${deckName(presentation.name)}.pptx`, missing: missing.size };
}

// ---- How it goes

interface Progress {
  end(): void;
  fail(why: string): void;
}

function toastProgress(): Progress {
  const content = i18n.t("kivslide:export.exporting");
  const message = createLocalMessageTransport().open({ type: "loading", content, duration: 0 });
  return { end: message.destroy, fail: (why) => void message.update({ type: "error", content: why }) };
}

const ERROR_STAYS_MS = 4_000;

function pdfProgress({ presentation }: OpenedDeck): Progress {
  const total = presentation()?.pages.length ?? 0;
  const overlay = createPdfExportProgressOverlay();
  overlay.wait(i18n.t("kivslide:page.totalCount", { count: total }));
  document.body.append(overlay.root);
  return {
    end() {
      overlay.update(total, total);
      overlay.root.remove();
    },
    fail(why) {
      overlay.showError(why);
      setTimeout(() => overlay.root.remove(), ERROR_STAYS_MS);
    },
  };
}
