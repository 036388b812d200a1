type Listener = (folder: string, paths: readonly string[]) => void;

const listeners = new Set<Listener>();

/**
 * What lies at these paths below `folder` changed by the person's own doing: nobody may take that for an agent's work. A
 * folder stands for all in it, and "" for everything.
 */
export function written(folder: string, paths: readonly string[]) {
  for (const listener of listeners) listener(folder, paths);
}

export function onWritten(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
