import { createRoot } from "react-dom/client";
import { languageIn } from "#protocol/language.ts";
import type { DrawnProject } from "#protocol/slides/drawing.ts";
import { DrawingPage } from "#src/slides/drawingPage.tsx";
import "@fontsource-variable/inter/wght.css";

declare global {
  interface Window {
    /** Takes the deck as JSON, and answers true when all of it is drawn. */
    drawDeck: (deck: string) => Promise<boolean>;
  }
}

// The page that nobody sees: it waits until the backend hands it a deck, and draws it for files, pictures and agents.
window.drawDeck = (deck) => {
  // by it the fonts are chosen that write signs as the deck's readers do
  document.documentElement.lang = languageIn(deck) ?? "zh-CN";
  return new Promise((resolve, reject) =>
    createRoot(document.getElementById("root")!, { onUncaughtError: reject }).render(
      <DrawingPage project={JSON.parse(deck) as DrawnProject} onDrawn={() => resolve(true)} />,
    ),
  );
};
