import { useEffect, useMemo } from "react";
import type { DrawnProject } from "#protocol/slides/drawing.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { type AssetAddress, dataAddress, SlideAssets, STORED_ASSET } from "./elements/assets.ts";
import { whenDrawn } from "./elements/pending.ts";
import { PrintedPages } from "./elements/printedPages.tsx";
import { injectEmbeddedFonts, normalizeEmbeddedFonts, themeFontVariables } from "./fonts/deckFonts.ts";
import { preloadDeckFonts } from "./fonts/preloadDeckFonts.ts";
import { drawingCommands, pictureAddress } from "./drawing/commands.ts";

interface DrawingPageProps {
  project: DrawnProject;
  /** What can be done with the pages then stands in `window.drawing`. */
  onDrawn: () => void;
}

/** All pages of a deck below each other, at their own size. */
export function DrawingPage({ project, onDrawn }: DrawingPageProps) {
  const presentation = useMemo(() => projectToPresentation(project), [project]);
  const addressOf = useMemo(() => addressIn(project), [project]);
  useEffect(() => {
    injectEmbeddedFonts(document.documentElement, normalizeEmbeddedFonts(project.embedded_fonts));
    // a font that doesn't come has others in its place
    const loading = preloadDeckFonts(presentation);
    void loading
      .catch(() => undefined)
      .then(whenDrawn)
      .then(() => {
        window.drawing = drawingCommands(project, presentation, addressOf);
        onDrawn();
      });
  }, [project, presentation, addressOf, onDrawn]);
  return (
    <SlideAssets value={addressOf}>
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

/** Where a picture is loaded from. Those of other sites the backend fetches, if it was asked to. */
const addressIn =
  ({ assets, ticket }: DrawnProject): AssetAddress =>
  (src) => {
    if (src.startsWith(STORED_ASSET)) return assets[src.slice(STORED_ASSET.length)]?.url;
    return /^https?:/i.test(src) ? pictureAddress(ticket, src) : dataAddress(src);
  };
