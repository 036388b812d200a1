/*
 * Reads the bytes of a presentation and returns its size, its warnings and the means to draw its
 * pages. The server's reader goes first, and the local one runs only if that gives no
 * presentation; if both fail, the local one's error is thrown. Pages from renderPage belong inside
 * Surroundings, which supplies their fonts and the addresses of their pictures.
 */
import type { ReactNode } from "react";
import { PPTX_TYPE } from "#protocol/mediaTypes.ts";
import type { SlideFonts } from "#protocol/slides/model.ts";
import { toLocalFileUrl } from "#src/files/localFileUrl.ts";
import type { ReadPresentation } from "#src/files/presentations.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "../elements/assets.ts";
import { SlidePageView } from "../elements/slidePageView.tsx";
import { themeFontVariables } from "../fonts/deckFonts.ts";
import { useFontFaces } from "../fonts/useFontFaces.ts";
import { importPPTXFromBuffer, importPPTXFromFile, inPoints } from "./importPptx.ts";
import { ensureBackendImportAdapterRegistered } from "./serverPptx.ts";

/** A file to look at, by the server's reader or, where nobody answers, by the small one. */
export async function readPresentation(
  bytes: Uint8Array<ArrayBuffer>,
  name: string,
): Promise<ReadPresentation> {
  // Has to come before importPPTXFromFile, which asks the server only once the adapter is set.
  ensureBackendImportAdapterRegistered();
  const onServer = await importPPTXFromFile(new File([bytes], name, { type: PPTX_TYPE }));
  const read = onServer.presentation ? onServer : await importPPTXFromBuffer(bytes, name);
  if (!read.presentation) throw new Error(read.error);
  // Only the local reader's result goes through inPoints.
  const { pages: all, ...deck } = read === onServer ? read.presentation : inPoints(read.presentation);
  // renderPage counts within these pages: where the second of three is hidden, index 1 is the
  // third.
  const pages = all.filter(({ slideType }) => slideType !== "hidden");
  // After a fallback the server's error goes before the local reader's warnings, so that its cause
  // stays visible.
  const { warnings = [], fontMeta } = read;
  return {
    width: deck.canvasWidth,
    height: deck.canvasHeight,
    pageCount: pages.length,
    warnings: read === onServer ? warnings : [onServer.error ?? "", ...warnings].filter(Boolean),
    Surroundings: ({ children }) => <Surroundings fonts={fontMeta}>{children}</Surroundings>,
    renderPage: (at, scale) => <SlidePageView page={pages[at]!} {...deck} scale={scale} mode="print" />,
  };
}

/**
 * Stored assets get a local file URL, or undefined where that comes out empty; dataAddress decides
 * on other sources.
 */
const addressOf: AssetAddress = (src) =>
  src.startsWith(STORED_ASSET) ? toLocalFileUrl(src) || undefined : dataAddress(src);

/** The fonts of a file are there as long as somebody looks at it. */
function Surroundings({ fonts, children }: { fonts: SlideFonts | undefined; children: ReactNode }) {
  useFontFaces(fonts?.embeddedFonts);
  return (
    <SlideAssets value={addressOf}>
      <div style={themeFontVariables(fonts?.themeFonts ?? {})}>{children}</div>
    </SlideAssets>
  );
}
