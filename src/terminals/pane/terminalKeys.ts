import { isOnMac } from "#src/ui/keys.tsx";

type TerminalCommand = "copy" | "paste" | "search" | "clear" | "splitRight" | "splitDown" | "close";

const ON_MAC: Record<TerminalCommand, string> = {
  copy: "Mod+C",
  paste: "Mod+V",
  search: "Mod+F",
  clear: "Mod+K",
  splitRight: "Mod+D",
  splitDown: "Mod+Shift+D",
  close: "Mod+Shift+W",
};

/** Elsewhere what goes with Ctrl alone belongs to the shell, which ends programs and input by it. */
const ELSEWHERE: Record<TerminalCommand, string> = {
  copy: "Ctrl+Shift+C",
  paste: "Ctrl+Shift+V",
  search: "Ctrl+Shift+F",
  clear: "Ctrl+Shift+K",
  splitRight: "Ctrl+Shift+D",
  splitDown: "Ctrl+Shift+E",
  close: "Ctrl+Shift+W",
};

export const terminalKeys = () => (isOnMac() ? ON_MAC : ELSEWHERE);

/** Keys with which people leave the terminal or command the window: no program gets them. */
export function isForWindow(event: KeyboardEvent): boolean {
  if (event.key === "F6" || event.metaKey) return true;
  return event.ctrlKey && (event.shiftKey || ["Tab", "PageUp", "PageDown"].includes(event.key));
}
