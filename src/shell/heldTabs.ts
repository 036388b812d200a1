/** Tabs that only their person closes at this moment, such as the one whose deck is on the big screen. */
const held = new Set<string>();
const ended = new Map<string, () => void>();

/** Holds a tab until the answered function is called. */
export function holdTab(tabKey: string): () => void {
  held.add(tabKey);
  return () => {
    held.delete(tabKey);
    const close = ended.get(tabKey);
    ended.delete(tabKey);
    close?.();
  };
}

/** Closes a tab now, or as soon as nobody holds it. */
export function closeUnheld(tabKey: string, close: () => void): void {
  if (held.has(tabKey)) ended.set(tabKey, close);
  else close();
}
