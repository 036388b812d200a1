import { useEffect, useMemo, useState } from "react";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "./elements/assets.ts";
import { whenDrawn } from "./elements/pending.ts";
import { SlidePageView } from "./elements/slidePageView.tsx";
import { injectEmbeddedFonts, normalizeEmbeddedFonts, themeFontVariables } from "./fonts/deckFonts.ts";
import { preloadDeckFonts } from "./fonts/preloadDeckFonts.ts";

/**
 * All pages of a deck below each other, at their own size. `data-state` of the root tells when they are drawn ("ready") or
 * can't be ("failed").
 */
export function DrawingPage({ ticket }: { ticket: string }) {
  const [project, setProject] = useState<SlideProject>();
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
      .then(() => (root.dataset["state"] = "ready"));
  }, [project, presentation]);
  if (!project || !presentation) return null;
  const { pages, ...deck } = presentation;
  const addressOf: AssetAddress = (src) =>
    src.startsWith(STORED_ASSET) ? project.assets[src.slice(STORED_ASSET.length)]?.url : dataAddress(src);
  return (
    <SlideAssets value={addressOf}>
      <div style={themeFontVariables(project.theme_fonts)}>
        {pages.map((page) => (
          <SlidePageView key={page.id} page={page} {...deck} mode="print" />
        ))}
      </div>
    </SlideAssets>
  );
}

/** The backend that gave the page answers; there is no host here. */
async function readDeck(ticket: string): Promise<SlideProject> {
  const response = await fetch(`/api${SLIDE.DRAWING(ticket)}`);
  const { data } = (await response.json()) as ApiEnvelope<SlideProject>;
  if (!response.ok || !data) throw new Error(`The deck can't be read: ${response.status}`);
  return data;
}
