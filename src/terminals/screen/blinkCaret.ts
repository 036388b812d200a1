import type { Terminal } from "@xterm/xterm";

const HALF_MS = 500;
/** After how many half blinks the caret rests. */
const HALVES = 20;

/**
 * Lets the caret blink, until the returned function is called. The screen's own way, an animation, has the window draw 60
 * times a second, and each typed letter wait for two more of these frames.
 */
export function blinkCaret(terminal: Terminal, element: HTMLElement): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const rest = () => {
    clearInterval(timer);
    element.removeAttribute("data-caret-off");
  };
  const begin = () => {
    rest();
    if (!element.contains(document.activeElement)) return;
    let halves = 0;
    timer = setInterval(() => {
      element.toggleAttribute("data-caret-off");
      if (++halves === HALVES) rest();
    }, HALF_MS);
  };
  const drawing = terminal.onRender(begin);
  element.addEventListener("focusin", begin);
  element.addEventListener("focusout", rest);
  return () => {
    drawing.dispose();
    element.removeEventListener("focusin", begin);
    element.removeEventListener("focusout", rest);
    rest();
  };
}
