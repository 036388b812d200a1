import type { Plugin } from "vite";
import { chunks } from "./chunks.ts";
import { addLonePage } from "./lonePage.ts";
import { texts } from "./texts.ts";

/** The page's program in one file, as each more costs a request. */
const STAGES = [{ name: "slides", modules: ["src/slides/drawingPage.tsx"] }];

/** The hidden page that draws decks, of which agents wait for a picture. */
export function drawingPage(): Plugin {
  return {
    name: "norvane-drawing-page",
    apply: "build",
    async generateBundle(_options, bundle) {
      await addLonePage(this, bundle, {
        page: "drawing.html",
        target: "chrome120",
        plugins: [texts(), chunks(STAGES)],
      });
    },
  };
}
