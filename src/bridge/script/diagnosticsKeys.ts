import { createListeners } from "./listeners.ts";

/**
 * Hears two key combinations that ask for the diagnostics where there is no native menu: Ctrl+Alt+Shift (or
 * Cmd+Alt+Shift) with E exports them, with C copies them. They work on every screen that listens, also when a pane is
 * broken.
 */
export function listenForDiagnosticsKeys(window: Window) {
  const onExport = createListeners("diagnostics");
  const onCopy = createListeners("diagnostics");
  window.addEventListener(
    "keydown",
    (event) => {
      if (!(event.ctrlKey || event.metaKey) || !event.altKey || !event.shiftKey || event.repeat) return;
      // by key position: with Alt held, the letter depends on the keyboard
      const asked = { KeyE: onExport, KeyC: onCopy }[event.code];
      if (!asked) return;
      event.preventDefault();
      asked.tell();
    },
    { capture: true },
  );
  return { onTriggerExport: onExport.add, onTriggerCopy: onCopy.add };
}
