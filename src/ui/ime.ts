/**
 * Typing with an input method (Chinese, Japanese, Korean): while it composes, Enter picks a word and Escape
 * drops one. Neither may send a form, close a dialog or lose the text, so every control reads its keys here.
 */

type KeyPress = Pick<KeyboardEvent, "key" | "keyCode"> & {
  isComposing?: boolean;
  nativeEvent?: KeyboardEvent;
};

/** Safari ends the composition before it reports the key that ended it; the key code still gives it away. */
const KEY_CODE_OF_INPUT_METHOD = 229;

export function isComposing(event: KeyPress): boolean {
  const { isComposing, keyCode } = event.nativeEvent ?? event;
  return isComposing === true || keyCode === KEY_CODE_OF_INPUT_METHOD;
}

/** The key that the person meant for the page; nothing while the input method takes it. */
export function typedKey(event: KeyPress): string | undefined {
  return isComposing(event) ? undefined : event.key;
}

/** In a field for numbers, figures as wide as an input method's letters become plain ones: "１２" is 12 there. */
function narrowFigures({ target }: Event): void {
  if (!(target instanceof HTMLInputElement) || !/numeric|decimal/.test(target.inputMode)) return;
  const plain = target.value.normalize("NFKC");
  if (plain === target.value) return;
  // past React's own setter, which would take the change for its own
  Reflect.set(HTMLInputElement.prototype, "value", plain, target);
  target.dispatchEvent(new Event("input", { bubbles: true }));
}

if ("addEventListener" in globalThis) globalThis.addEventListener("compositionend", narrowFigures);
