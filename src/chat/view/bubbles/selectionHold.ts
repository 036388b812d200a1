import { useState, useSyncExternalStore } from "react";
import { SELECTION_HOLD_MS } from "../constants.ts";

/**
 * Keeps a value as it is while somebody marks words: an answer that is being written would else take the selection with
 * it. It doesn't wait for ever, since people also leave things marked.
 */
export function useHeldWhileSelecting<Value>(value: Value): Value {
  const isHeld = useIsSelecting();
  const [held, setHeld] = useState(value);
  if (isHeld) return held;
  if (held !== value) setHeld(() => value);
  return value;
}

export const useIsSelecting = (): boolean => useSyncExternalStore(followSelection, () => isSelecting);

let isSelecting = false;
let timer: ReturnType<typeof setTimeout> | undefined;
const listeners = new Set<() => void>();

function followSelection(onChange: () => void): () => void {
  if (listeners.size === 0) document.addEventListener("selectionchange", readSelection);
  listeners.add(onChange);
  return () => {
    listeners.delete(onChange);
    if (listeners.size > 0) return;
    document.removeEventListener("selectionchange", readSelection);
    tell(false);
  };
}

function readSelection(): void {
  const selects = document.getSelection()?.isCollapsed === false;
  if (selects !== isSelecting) tell(selects);
}

function tell(selects: boolean): void {
  clearTimeout(timer);
  isSelecting = selects;
  // whoever goes on marking begins anew
  if (selects) timer = setTimeout(tell, SELECTION_HOLD_MS, false);
  for (const listener of listeners) listener();
}
