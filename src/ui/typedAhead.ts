/** Letters that somebody types for an editor which is still on its way. */

/** How long typed keys are kept for a field: longer than anybody types without seeing a letter. */
const LONGEST_MS = 10_000;

let typed = "";
let end: (() => void) | undefined;

/**
 * Keeps what is typed into no field from now on, until an editor takes it or the answered function is called. With
 * `withLines`, Enter begins a line and Backspace takes a letter back.
 */
export function keepTyping({ withLines = false } = {}): () => void {
  end?.();
  const keep = (event: KeyboardEvent) => {
    const { key, target, repeat } = event;
    const isLetter = key.length === 1;
    // Escape would end the writing that has hardly begun, and take the words along
    const isTooEarly = key === "Escape" && typed !== "";
    const isKept = isLetter || isTooEarly || (withLines && (key === "Enter" || key === "Backspace"));
    const isInField =
      target instanceof Element && target.closest("input, textarea, select, [contenteditable]");
    if (!isKept || event.ctrlKey || event.metaKey || event.altKey || isInField) return;
    if (isLetter) typed += key;
    else if (key === "Backspace") typed = typed.slice(0, -1);
    // the key that asked for the editor may still be down
    else if (key === "Enter" && !repeat) typed += "\n";
    event.preventDefault();
    event.stopPropagation();
  };
  const own = () => {
    if (end !== own) return;
    clearTimeout(timer);
    window.removeEventListener("keydown", keep, true);
    typed = "";
    end = undefined;
  };
  const timer = setTimeout(own, LONGEST_MS);
  window.addEventListener("keydown", keep, true);
  end = own;
  return own;
}

/** Adds the letter that asked for the editor, unless none is on its way. */
export function addTyped(letter: string): void {
  if (end && letter.length === 1) typed += letter;
}

/** What somebody has typed before the editor was there. */
export function takeTypedAhead(): string {
  const taken = typed;
  end?.();
  return taken;
}
