import { type MouseEvent, useEffect, useEffectEvent } from "react";

export type ShowCommand = "next" | "prev" | "first" | "last" | "end";

const COMMANDS: Readonly<Record<string, ShowCommand>> = {
  ArrowRight: "next",
  ArrowDown: "next",
  PageDown: "next",
  " ": "next",
  Enter: "next",
  ArrowLeft: "prev",
  ArrowUp: "prev",
  PageUp: "prev",
  Backspace: "prev",
  Home: "first",
  End: "last",
  Escape: "end",
};

/** Gives all keys to the show while it covers the window: nothing happens unseen below it. */
export function useShowKeys(run: (command: ShowCommand) => void, speaker: Window | undefined): void {
  const hear = useEffectEvent((event: KeyboardEvent) => {
    const control = (event.target as Partial<Element> | null)?.closest?.("button, a, video, audio");
    const isPress = event.key === " " || event.key === "Enter";
    // a button that has the focus is pressed, a film is stopped
    if (isPress && control?.closest(".kivslide-show, .kivslide-speaker")) return;
    event.stopImmediatePropagation();
    const command = COMMANDS[event.key];
    if (!command || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    run(command);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => hear(event);
    const windows = [window, ...(speaker ? [speaker] : [])];
    for (const each of windows) each.addEventListener("keydown", listener, true);
    return () => {
      for (const each of windows) each.removeEventListener("keydown", listener, true);
    };
  }, [speaker]);
}

/**
 * Keeps the keyboard with the show: whoever has pressed "back" by the mouse goes on by Space, which a focused button
 * would take.
 */
export function keepFocus(event: MouseEvent): void {
  if ((event.target as Partial<Element>).closest?.("button")) event.preventDefault();
}
