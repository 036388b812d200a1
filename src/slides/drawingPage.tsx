import { useEffect, useMemo, useState } from "react";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { type DrawnProject, SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "./elements/assets.ts";
import { whenDrawn } from "./elements/pending.ts";
import { PrintedPages } from "./elements/printedPages.tsx";
import { injectEmbeddedFonts, normalizeEmbeddedFonts, themeFontVariables } from "./fonts/deckFonts.ts";
import { preloadDeckFonts } from "./fonts/preloadDeckFonts.ts";
import { drawingCommands, pictureAddress } from "./drawing/commands.ts";

/**
 * All pages of a deck below each other, at their own size. `data-state` of the root tells when they are drawn ("ready") or
 * can't be ("failed").
 */
export function DrawingPage({ ticket }: { ticket: string }) {
  const [project, setProject] = useState<DrawnProject>();
  useEffect(() => {
    const root = document.documentElement;
    readDeck(ticket).then(setProject, () => (root.dataset["state"] = "failed"));
  }, [ticket]);
  const presentation = useMemo(() => project && projectToPresentation(project), [project]);
  useEffect(() => {
    if (!project || !presentation) return;
    const root = document.documentElement;
    injectEmbeddedFonts(root, normalizeEmbeddedFonts(project.embedded_fonts));
    // a font that doesn't come has others in its place
    const loading = preloadDeckFonts(presentation);
    void loading
      .catch(() => undefined)
      .then(whenDrawn)
      .then(() => {
        window.drawing = drawingCommands(project, presentation, addressIn(project, ticket), ticket);
        root.dataset["state"] = "ready";
      });
  }, [project, presentation, ticket]);
  if (!project || !presentation) return null;
  return (
    <SlideAssets value={addressIn(project, ticket)}>
      <style>{"body { margin: 0 }"}</style>
      <div style={themeFontVariables(project.theme_fonts)}>
        <PrintedPages
          presentation={presentation}
          numbers={project.page_numbers}
          elsewhere={pagesElsewhere(project)}
        />
      </div>
    </SlideAssets>
  );
}

const pagesElsewhere = ({ page_count, page_numbers }: DrawnProject): number[] =>
  Array.from({ length: page_count }, (_, at) => at + 1).filter((number) => !page_numbers.includes(number));

/** Those of other sites the backend fetches, if it was asked to. */
const addressIn =
  ({ assets }: SlideProject, ticket: string): AssetAddress =>
  (src) => {
    if (src.startsWith(STORED_ASSET)) return assets[src.slice(STORED_ASSET.length)]?.url;
    return /^https?:/i.test(src) ? pictureAddress(ticket, src) : dataAddress(src);
  };

/** The backend that gave the page answers; there is no host here. */
async function readDeck(ticket: string): Promise<DrawnProject> {
  const response = await fetch(`/api${SLIDE.DRAWING(ticket)}`);
  const { data } = (await response.json()) as ApiEnvelope<DrawnProject>;
  if (!response.ok || !data) throw new Error(`The deck can't be read: ${response.status}`);
  return data;
}
