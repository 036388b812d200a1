import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";

/** For how long the browser may still put the caret at the beginning of the text. */
const FOCUS_MS = 200;

/**
 * Keeps readers where they are: when the keyboard comes back to the text, the editor would put its caret right and
 * scroll to it. The next key that writes brings the caret into sight.
 */
export const staysInPlace = Extension.create({
  name: "staysInPlace",
  addProseMirrorPlugins() {
    let cameAt = -Infinity;
    return [
      new Plugin({
        props: {
          handleDOMEvents: {
            focus: () => void (cameAt = performance.now()),
            keydown: () => void (cameAt = -Infinity),
          },
          handleScrollToSelection: () => performance.now() - cameAt < FOCUS_MS,
        },
      }),
    ];
  },
});
