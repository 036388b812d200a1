/*
 * Turns one input event into a method of the DevTools protocol and its parameters, and sends
 * nothing itself. The kind decides the method; a key going down also gets the text that it writes
 * and, on a Mac, the editor command that it means. Modifiers are a sum of bits: 1 for Alt, 2 for
 * Ctrl, 4 for Meta and 8 for Shift.
 */
import type { WebPageInput } from "#protocol/host/browserView.ts";

const CTRL = 2;
const META = 4;

/** What the browser is told of a key, a press or a word. */
export function toBrowserInput(input: WebPageInput, platform = process.platform): [string, object] {
  switch (input.kind) {
    case "mouse": {
      const { type, clicks, kind: _, ...rest } = input;
      return ["Input.dispatchMouseEvent", { ...rest, type: MOUSE_EVENTS[type], clickCount: clicks }];
    }
    case "wheel": {
      const { kind: _, ...rest } = input;
      return ["Input.dispatchMouseEvent", { ...rest, type: "mouseWheel" }];
    }
    case "text":
      return ["Input.insertText", { text: input.text }];
    case "composition": {
      // Start and end are the same, which puts the caret behind the composed text with nothing
      // marked.
      const end = input.text.length;
      return ["Input.imeSetComposition", { text: input.text, selectionStart: end, selectionEnd: end }];
    }
    case "key": {
      const { key, code, keyCode, location, isRepeat, modifiers } = input;
      const text = input.type === "down" ? textOf(key, modifiers) : undefined;
      const command = platform === "darwin" && input.type === "down" ? commandOf(key, modifiers) : undefined;
      return [
        "Input.dispatchKeyEvent",
        {
          // without its text a key writes nothing
          type: input.type === "up" ? "keyUp" : text ? "keyDown" : "rawKeyDown",
          key,
          code,
          windowsVirtualKeyCode: keyCode,
          location,
          autoRepeat: isRepeat,
          modifiers,
          ...(text && { text }),
          ...(command && { commands: [command] }),
        },
      ];
    }
  }
}

const MOUSE_EVENTS = { move: "mouseMoved", down: "mousePressed", up: "mouseReleased" };

/**
 * Named keys such as Tab have several characters and so write nothing, except Enter, which gives a
 * carriage return whatever is held. With Ctrl or Meta a letter is a shortcut and has no text; Alt
 * and Shift leave it its text.
 */
function textOf(key: string, modifiers: number): string | undefined {
  if (key === "Enter") return "\r";
  // a letter of another script may have two parts
  return [...key].length === 1 && !(modifiers & (CTRL | META)) ? key : undefined;
}

/** The command of an editor that a key means. On a Mac the system turns keys into these, and none has turned ours. */
function commandOf(key: string, modifiers: number): string | undefined {
  // The order of the prefixes is fixed and must match the keys of the table: modifiers 12 with
  // ArrowLeft give Meta+Shift+ArrowLeft. Ctrl adds nothing to the name.
  const name = `${modifiers & META ? "Meta+" : ""}${modifiers & 1 ? "Alt+" : ""}${modifiers & 8 ? "Shift+" : ""}${key}`;
  return MAC_COMMANDS[name];
}

/**
 * A combination that isn't listed gives undefined, and its key goes out without a command.
 */
const MAC_COMMANDS: Record<string, string> = {
  "Meta+a": "selectAll",
  "Meta+x": "cut",
  "Meta+z": "undo",
  "Meta+Shift+z": "redo",
  "Meta+ArrowLeft": "moveToBeginningOfLine",
  "Meta+ArrowRight": "moveToEndOfLine",
  "Meta+ArrowUp": "moveToBeginningOfDocument",
  "Meta+ArrowDown": "moveToEndOfDocument",
  "Meta+Shift+ArrowLeft": "moveToBeginningOfLineAndModifySelection",
  "Meta+Shift+ArrowRight": "moveToEndOfLineAndModifySelection",
  "Alt+ArrowLeft": "moveWordLeft",
  "Alt+ArrowRight": "moveWordRight",
  "Alt+Shift+ArrowLeft": "moveWordLeftAndModifySelection",
  "Alt+Shift+ArrowRight": "moveWordRightAndModifySelection",
  "Alt+Backspace": "deleteWordBackward",
  "Meta+Backspace": "deleteToBeginningOfLine",
};
