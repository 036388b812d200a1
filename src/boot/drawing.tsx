import { createRoot } from "react-dom/client";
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
window.drawDeck = (deck) =>
  new Promise((resolve, reject) =>
    createRoot(document.getElementById("root")!, { onUncaughtError: reject }).render(
      <DrawingPage project={JSON.parse(deck) as DrawnProject} onDrawn={() => resolve(true)} />,
    ),
  );
