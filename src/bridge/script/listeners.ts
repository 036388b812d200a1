/** Listeners of something that happens on the page itself; warnings name it. */
export function createListeners<Payload = void>(about: string) {
  const listeners = new Map<symbol, (payload: Payload) => void>();
  return {
    add(listener: (payload: Payload) => void): () => void {
      const key = Symbol("listener");
      listeners.set(key, listener);
      return () => void listeners.delete(key);
    },
    /** Tells all listeners. One that fails does not keep it from the others. */
    tell(payload: Payload) {
      for (const listener of Array.from(listeners.values())) {
        try {
          listener(payload);
        } catch (error) {
          console.warn(`[${about}] a listener failed:`, error);
        }
      }
    },
  };
}
