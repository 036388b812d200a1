import { typedKey } from "#src/ui/ime.ts";

/** Answers true when it has handled the key. */
type KeyHandler = (event: KeyboardEvent) => boolean;

interface Registration {
  priority: number;
  handler: KeyHandler;
}

/** The place of overlays above all that the canvas does by a key. */
const OVERLAY = 100;

let registrations: readonly Registration[] = [];

/**
 * Gives keys to what is open over the canvas, or goes on there, and shall see them first: Escape ends a movement before
 * it ends the selection. Everything else is a shortcut of the window (`ui/shortcuts.ts`).
 */
const KeyboardShortcutManager = {
  OVERLAY,
  /** Adds a handler of keys; the function it returns takes the handler back. */
  register(priority: number, handler: KeyHandler): () => void {
    const added = { priority, handler };
    if (registrations.length === 0) window.addEventListener("keydown", tellHandlers, true);
    // those that came earlier stay before others of the same priority
    registrations = [...registrations, added].sort((a, b) => b.priority - a.priority);
    return () => {
      registrations = registrations.filter((each) => each !== added);
      if (registrations.length === 0) window.removeEventListener("keydown", tellHandlers, true);
    };
  },
};

function tellHandlers(event: KeyboardEvent): void {
  for (const { handler } of registrations) if (event.defaultPrevented || handler(event)) return;
}

/** Has Escape do this and nothing else, until the function that it returns is called. */
export const onEscape = (run: () => void): (() => void) =>
  KeyboardShortcutManager.register(OVERLAY, (event) => {
    if (typedKey(event) !== "Escape") return false;
    event.preventDefault();
    event.stopPropagation();
    run();
    return true;
  });
