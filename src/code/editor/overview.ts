import type { EditorState } from "@codemirror/state";
import { type EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { foundIn } from "./findMatches.ts";
import { lineChangesOf } from "./lineChanges.ts";

/** How many places the strip tells apart: enough for any window. */
const STEPS = 400;

/** A strip beside the scrollbar, which shows where in the whole text the changes and matches are. */
export const overview = ViewPlugin.fromClass(
  class {
    private readonly strip = document.createElement("div");
    private drawn = "";

    constructor(view: EditorView) {
      this.strip.className = "cm-overview";
      this.strip.ariaHidden = "true";
      view.dom.append(this.strip);
      this.draw(view.state);
      this.fit(view);
    }

    update({ view, state, startState, docChanged, geometryChanged }: ViewUpdate) {
      const hasOthers =
        lineChangesOf(state) !== lineChangesOf(startState) || foundIn(state) !== foundIn(startState);
      if (docChanged || hasOthers) this.draw(state);
      if (geometryChanged) this.fit(view);
    }

    /** Shows the overview, unless all of the text is in sight: there is nothing to find one's way in. */
    private fit(view: EditorView) {
      view.requestMeasure({
        key: this,
        read: ({ scrollDOM }) => scrollDOM.scrollHeight <= scrollDOM.clientHeight,
        write: (isInSight) => (this.strip.hidden = isInSight),
      });
    }

    destroy() {
      this.strip.remove();
    }

    private draw(state: EditorState) {
      const marks = marksOf(state);
      const key = marks.join();
      if (key === this.drawn) return;
      this.drawn = key;
      this.strip.replaceChildren(
        ...marks.map((mark) => {
          const [step, kind] = mark.split(" ");
          const element = document.createElement("i");
          element.className = `is-${kind}`;
          element.style.top = `${(Number(step) / STEPS) * 100}%`;
          return element;
        }),
      );
    }
  },
);

/** The marks in the strip, each once: a place and what is there. */
function marksOf(state: EditorState): string[] {
  const stepOf = (line: number) => Math.floor(((line - 1) / state.doc.lines) * STEPS);
  const changes = lineChangesOf(state).map(({ lineNumber, kind }) => `${stepOf(lineNumber)} ${kind}`);
  const matches = foundIn(state).map(({ line }) => `${stepOf(line)} match`);
  return [...new Set([...changes, ...matches])];
}
