import { createRoot } from "react-dom/client";
import type { Presentation, SlidePage } from "#protocol/slides/model.ts";
import { type AssetAddress, SlideAssets } from "../elements/assets.ts";
import { whenDrawn } from "../elements/pending.ts";
import { PrintedPages } from "../elements/printedPages.tsx";

/** The pages that an audience would see; all of them where that is none. */
export function pagesOnPaper(pages: readonly SlidePage[]): SlidePage[] {
  const shown = pages.filter(({ slideType }) => slideType !== "hidden");
  return shown.length > 0 ? shown : [...pages];
}

/** Prints a deck by the window's own dialog, which also writes PDF: where no server draws. */
export async function printDeck(presentation: Presentation, addressOf: AssetAddress): Promise<void> {
  const { pages } = presentation;
  const shown = pagesOnPaper(pages);
  const place = document.createElement("div");
  // out of sight until it is on paper, but laid out
  Object.assign(place.style, { position: "fixed", left: "-99999px", top: "0" });
  document.body.append(place);
  const root = createRoot(place);
  try {
    root.render(
      <SlideAssets value={addressOf}>
        <PrintedPages
          presentation={{ ...presentation, pages: shown }}
          numbers={shown.map((page) => pages.indexOf(page) + 1)}
          elsewhere={pages.flatMap((page, at) => (shown.includes(page) ? [] : [at + 1]))}
        />
      </SlideAssets>,
    );
    await whenDrawn();
    place.dataset["printed"] = "";
    window.print();
  } finally {
    root.unmount();
    place.remove();
  }
}
