/*
 * Turns keyboard, mouse and wheel events into the WebPageInput records a page receives, and
 * decides which keys are the page's at all. Pointer positions are counted from the corner of the
 * given box, and held modifiers are packed into one number.
 */
import type { WebPageInput } from "#protocol/host/browserView.ts";
import { isOnMac } from "#src/ui/keys.tsx";

type Modifiers = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;

/**
 * One bit for each key, so no two combinations share a number: Ctrl with Shift gives 2 + 8 = 10.
 */
const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number =>
  Number(altKey) + Number(ctrlKey) * 2 + Number(metaKey) * 4 + Number(shiftKey) * 8;

/** The keys with Ctrl or ⌘ that belong to the page, as they edit or move in a text: all else are our window's own. */
const EDITING = /^([abiuyz]|Backspace|Delete|Enter|Home|End|Arrow(Left|Right|Up|Down))$/i;

/**
 * On a Mac only ⌘ makes a command, so Ctrl combinations go to the page there. Elsewhere Ctrl+Z
 * passes through EDITING to the page, while Ctrl+L stays with the window.
 */
export function belongsToPage(event: KeyboardEvent): boolean {
  if (/^F\d+$/.test(event.key)) return false;
  const isLetterOfAltGr = event.getModifierState("AltGraph");
  const isCommand = isOnMac() ? event.metaKey : event.ctrlKey && !isLetterOfAltGr;
  return !isCommand || EDITING.test(event.key);
}

export function toKeyInput(event: KeyboardEvent): WebPageInput {
  // "@" is one letter, however many keys it takes
  const modifiers = event.getModifierState("AltGraph") ? 0 : modifiersOf(event);
  return {
    kind: "key",
    type: event.type === "keyup" ? "up" : "down",
    key: event.key,
    code: event.code,
    keyCode: event.keyCode,
    location: event.location,
    isRepeat: event.repeat,
    modifiers,
  };
}

/**
 * Follows the numbering of event.button, where 1 is the middle. The mask in event.buttons differs,
 * with 2 for right and 4 for middle, so heldButton can't use this list.
 */
const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;

export function toMouseInput(event: MouseEvent, type: "move" | "down" | "up", box: DOMRect): WebPageInput {
  return {
    kind: "mouse",
    type,
    x: event.clientX - box.left,
    y: event.clientY - box.top,
    button: type === "move" ? heldButton(event.buttons) : (BUTTONS[event.button] ?? "none"),
    buttons: event.buttons,
    clicks: type === "move" ? 0 : Math.max(event.detail, 1),
    modifiers: modifiersOf(event),
  };
}

/**
 * With several buttons held the left one wins: a mask of 3 gives "left".
 */
const heldButton = (buttons: number) =>
  buttons & 1 ? "left" : buttons & 2 ? "right" : buttons & 4 ? "middle" : "none";

const PX_OF_LINE = 40;

/**
 * Wheels may count in pixels, lines (mode 1) or pages (mode 2), and all become pixels here: 3
 * lines give 120, one page the height of the box.
 */
export function toWheelInput(event: WheelEvent, box: DOMRect): WebPageInput {
  const unit = event.deltaMode === 1 ? PX_OF_LINE : event.deltaMode === 2 ? box.height : 1;
  return {
    kind: "wheel",
    x: event.clientX - box.left,
    y: event.clientY - box.top,
    deltaX: event.deltaX * unit,
    deltaY: event.deltaY * unit,
    modifiers: modifiersOf(event),
  };
}
