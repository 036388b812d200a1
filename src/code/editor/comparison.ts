import { getChunks, unifiedMergeView } from "@codemirror/merge";
import type { Extension, Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import i18n from "#src/services/i18n.ts";

/**
 * Shows in the text itself what another version has otherwise. With `onChosen` the person takes piece by piece, and it
 * is called after the last one.
 */
export const compareWith = (original: Text, onChosen?: () => void): Extension => [
  // else the choices stand at the end of the longest line, out of sight
  onChosen ? [EditorView.lineWrapping, whenChosen(onChosen)] : [],
  unifiedMergeView({
    original,
    gutter: false,
    ...(onChosen && { collapseUnchanged: { margin: 3, minSize: 4 } }),
    diffConfig: { scanLimit: 500, timeout: 200 },
    mergeControls: onChosen && drawChoice,
  }),
];

const whenChosen = (onChosen: () => void) =>
  EditorView.updateListener.of(({ startState, state }) => {
    if (getChunks(startState)?.chunks.length && getChunks(state)?.chunks.length === 0) onChosen();
  });

function drawChoice(choice: "accept" | "reject", choose: (event: MouseEvent) => void): HTMLElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = "cm-choice";
  button.textContent =
    choice === "accept"
      ? i18n.t("kivcode:changed.keepMine", "保留我的")
      : i18n.t("kivcode:changed.takeTheirs", "采用新的");
  // pressed, not clicked: the caret stays where it is
  button.addEventListener("mousedown", choose);
  return button;
}
