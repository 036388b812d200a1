import { useEffect, useEffectEvent } from "react";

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

/** While the show covers the window, all keys are its own: nothing happens unseen below it. */
export function useShowKeys(run: (command: ShowCommand) => void, speaker: Window | undefined): void {
  const hear = useEffectEvent((event: KeyboardEvent) => {
    event.stopImmediatePropagation();
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const command = COMMANDS[event.key];
    const isPress = event.key === " " || event.key === "Enter";
    const isOnControl = (event.target as Partial<Element> | null)?.closest?.("button, a, video, audio");
    // a button that has the focus is pressed, a film is stopped
    if (!command || (isPress && isOnControl?.closest(".kivslide-show, .kivslide-speaker"))) return;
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
