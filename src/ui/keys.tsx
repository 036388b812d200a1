import { typedKey } from "./ime.ts";
import { type KitTextKey, smartsheetUiT, useKitTexts } from "./kitTexts.ts";

/**
 * Keys are written "Mod+Shift+K" everywhere in the code: "Mod" is ⌘ on a Mac and Ctrl elsewhere, the last part is the
 * key's own name (`KeyboardEvent.key`).
 */

/** A combination of keys as this system and language write it: "⌘K", "Ctrl K", "Strg K". */
export function Keys({ children }: { children: string }) {
  useKitTexts();
  return <kbd className="font-sans whitespace-nowrap">{formatKeys(children)}</kbd>;
}

/** The same as a text, for a tooltip. What is no such combination stays as it is. */
export function formatKeys(keys: string, isMac = isOnMac()): string {
  const { modifiers, key } = parseKeys(keys);
  const names = isMac ? MAC_NAMES : OTHER_NAMES;
  const parts = [...modifiers, key].map((part) => {
    const name = names[part];
    if (!name) return part.length === 1 ? part.toUpperCase() : part;
    return name.startsWith("keys.") ? smartsheetUiT(name as KitTextKey) : name;
  });
  return parts.join(isMac ? "" : " ");
}

/** Whether exactly this combination is pressed. Never while an input method composes. */
export function matchesKeys(event: KeyboardEvent, keys: string, isMac = isOnMac()): boolean {
  const { modifiers, key } = parseKeys(keys);
  const typed = typedKey(event);
  if (typed === undefined || !isSameKey(event, typed, key)) return false;
  const wants = (modifier: string) => modifiers.includes(modifier);
  return (
    event.metaKey === (isMac && wants("Mod")) &&
    event.ctrlKey === (wants("Ctrl") || (!isMac && wants("Mod"))) &&
    event.altKey === wants("Alt") &&
    // "?" and "+" need Shift on most keyboards, and on some they don't
    (event.shiftKey === wants("Shift") || (!wants("Shift") && isSign(key)))
  );
}

/**
 * What was pressed, as `matchesKeys` finds it again. Nothing for a key that a text would get, or that is only the begin
 * of a combination.
 */
export function pressedKeys(event: KeyboardEvent, isMac = isOnMac()): string | undefined {
  const typed = typedKey(event);
  if (typed === undefined || MODIFIERS.includes(typed) || event.getModifierState?.("AltGraph"))
    return undefined;
  const isForText = !event.ctrlKey && !event.metaKey && !/^F\d+$/.test(typed);
  // on many keyboards Ctrl and Alt together write a third sign
  const isForSign = !isMac && event.ctrlKey && event.altKey;
  if (isForText || isForSign || (event.metaKey && !isMac)) return undefined;
  const key = /^Key[A-Z]$/.test(event.code) && !/^[a-z]$/i.test(typed) ? event.code.slice(3) : typed;
  return [
    ...(event.metaKey || (event.ctrlKey && !isMac) ? ["Mod"] : []),
    ...(event.ctrlKey && isMac ? ["Ctrl"] : []),
    ...(event.altKey ? ["Alt"] : []),
    ...(event.shiftKey && !isSign(key) ? ["Shift"] : []),
    key.length === 1 ? key.toUpperCase() : key,
  ].join("+");
}

const MODIFIERS = ["Control", "Meta", "Alt", "Shift", "AltGraph", "CapsLock", "Dead", "Unidentified"];

export function isOnMac(): boolean {
  return /mac|iphone|ipad/i.test(globalThis.navigator?.platform ?? "");
}

interface KeyCombination {
  modifiers: string[];
  key: string;
}

function parseKeys(keys: string): KeyCombination {
  const written = keys.replace("CmdOrCtrl", "Mod");
  // the plus sign is a key too: "Mod++"
  const parts = written.endsWith("+") ? [...written.slice(0, -1).split("+"), "+"] : written.split("+");
  return { modifiers: parts.slice(0, -1).filter(Boolean), key: parts.at(-1)! };
}

/** Where the keyboard writes other letters, Cyrillic for example, the place of the key counts. */
function isSameKey(event: KeyboardEvent, typed: string, key: string): boolean {
  if (typed.toLowerCase() === key.toLowerCase()) return true;
  const isLatin = /^[\x20-\x7e]$/.test(typed);
  return !isLatin && /^[a-z]$/i.test(key) && event.code === `Key${key.toUpperCase()}`;
}

const isSign = (key: string) => key.length === 1 && !/[\p{L}\d]/u.test(key);

const ARROWS = { ArrowUp: "↑", ArrowDown: "↓", ArrowLeft: "←", ArrowRight: "→" };

const MAC_NAMES: Record<string, string> = {
  ...ARROWS,
  Mod: "⌘",
  Ctrl: "⌃",
  Alt: "⌥",
  Shift: "⇧",
  Enter: "↩",
  Escape: "esc",
  Backspace: "⌫",
  Delete: "⌦",
  Tab: "⇥",
  " ": "␣",
};

const OTHER_NAMES: Record<string, string> = {
  ...ARROWS,
  Mod: "keys.ctrl",
  Ctrl: "keys.ctrl",
  Shift: "keys.shift",
  Enter: "keys.enter",
  Escape: "keys.escape",
  Delete: "keys.delete",
  " ": "keys.space",
};
