import { type ReactNode, useEffect, useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { isOnMac, matchesKeys } from "./keys.tsx";

/**
 * What the window can do by a key, all in one place: the menus show these keys, the palette lists these commands.
 * Keys are written as keys.tsx says.
 */

export interface Shortcut {
  /** The command's id: the room, then the command, as in "tabs.close". */
  id: string;
  /** The shortcut's keys; none for a command that only the palette offers. */
  keys?: string | readonly string[];
  /** The shortcut's name in the palette, in the current language; without one it isn't listed. */
  label?: () => string;
  icon?: ReactNode;
  run: (event?: KeyboardEvent) => void;
  /**
   * Whether the command can be used now; when false, the key goes on to others, and the palette leaves the command out.
   */
  isEnabled?: () => boolean;
  /** Whether the shortcut works also while a dialog or a menu has the focus. */
  evenInDialogs?: boolean;
  /**
   * Whether the shortcut concerns no single pane, and so works from a panel that covers only one
   * (`aria-modal="false"`), too.
   */
  ofWindow?: boolean;
  /** Whether the shortcut knows that the person means it, while others with the same keys only guess. */
  isSure?: boolean;
}

let shortcuts: readonly Shortcut[] = [];
const listeners = new Set<() => void>();

/**
 * Registers shortcuts. Of two with the same keys the one that came last answers. The function it returns takes them
 * back.
 */
export function registerShortcuts(added: readonly Shortcut[]): () => void {
  if (shortcuts.length === 0) window.addEventListener("keydown", runShortcut);
  change([...shortcuts, ...added]);
  return () => {
    change(shortcuts.filter((shortcut) => !added.includes(shortcut)));
    if (shortcuts.length === 0) window.removeEventListener("keydown", runShortcut);
  };
}

/** The same for as long as a component is shown; what it runs is always that of the last drawing. */
export function useShortcut(shortcut: Shortcut): void {
  const latest = useRef(shortcut);
  useLayoutEffect(() => {
    latest.current = shortcut;
  });
  const { id, evenInDialogs, ofWindow, isSure } = shortcut;
  const isListed = shortcut.label !== undefined;
  // the list may be written anew at every drawing
  const keys = [shortcut.keys ?? []].flat().join("\n");
  useEffect(() => {
    return registerShortcuts([
      {
        id,
        evenInDialogs,
        ofWindow,
        isSure,
        keys: keys ? keys.split("\n") : [],
        icon: latest.current.icon,
        label: isListed ? () => latest.current.label?.() ?? "" : undefined,
        run: (event) => latest.current.run(event),
        isEnabled: () => latest.current.isEnabled?.() ?? true,
      },
    ]);
  }, [id, keys, isListed, evenInDialogs, ofWindow, isSure]);
}

/** All shortcuts that are registered now. */
export function useShortcuts(): readonly Shortcut[] {
  return useSyncExternalStore(subscribe, getShortcuts);
}

export const getShortcuts = (): readonly Shortcut[] => shortcuts;

/** The keys to show beside a command, in a menu for example. */
export function keysOf(id: string): string | undefined {
  return [shortcuts.findLast((shortcut) => shortcut.id === id)?.keys ?? []].flat()[0];
}

function runShortcut(event: KeyboardEvent): void {
  // an editor or a menu may have taken the key
  if (event.defaultPrevented || writesText(event)) return;
  const found = findShortcut(event, event.target, shortcuts);
  if (!found) return;
  event.preventDefault();
  found.run(event);
}

/**
 * Runs a shortcut for keys that a frame tells of, in which they were pressed. Anybody may have written its page: it
 * reaches only what concerns no single pane.
 */
export function runFromFrame(frame: HTMLIFrameElement, keys: KeyboardEventInit): void {
  const event = new KeyboardEvent("keydown", keys);
  const ofWindow = shortcuts.filter((shortcut) => shortcut.ofWindow);
  findShortcut(event, frame, ofWindow)?.run(event);
}

function findShortcut(event: KeyboardEvent, target: EventTarget | null, among: readonly Shortcut[]) {
  const dialog = target instanceof Element && target.closest(DIALOGS);
  const isOverPane = dialog && dialog.getAttribute("aria-modal") === "false";
  const possible = among.filter(
    ({ keys = [], isEnabled, evenInDialogs, ofWindow }) =>
      [keys].flat().some((combination) => matchesKeys(event, combination)) &&
      (evenInDialogs || !dialog || (ofWindow && isOverPane)) &&
      (isEnabled?.() ?? true),
  );
  return possible.findLast(({ isSure }) => isSure) ?? possible.at(-1);
}

/** What fades away takes no more keys. */
const DIALOGS = ":is([role=dialog], [role=alertdialog], [role=menu]):not([data-state=closed])";

/**
 * Whether a key belongs to the text while somebody types: all do but those with Ctrl or ⌘ and F1 to F24. Alt with an
 * arrow moves through the text on a Mac only.
 */
function writesText(event: KeyboardEvent): boolean {
  if (event.ctrlKey || event.metaKey || /^F\d+$/.test(event.key)) return false;
  if (event.altKey && event.key.startsWith("Arrow") && !isOnMac()) return false;
  return event.target instanceof Element && event.target.closest(TEXT_FIELDS) !== null;
}

const TEXT_FIELDS = "input, textarea, select, [contenteditable]:not([contenteditable=false])";

function change(next: readonly Shortcut[]): void {
  shortcuts = next;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
