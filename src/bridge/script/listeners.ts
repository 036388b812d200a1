/** Listeners of something that happens on the page itself. */
export function createListeners<Payload = void>(onCountChange?: (count: number) => void) {
  const listeners = new Map<symbol, (payload: Payload) => void>();
  return {
    add(listener: (payload: Payload) => void): () => void {
      const key = Symbol("listener");
      listeners.set(key, listener);
      onCountChange?.(listeners.size);
      return () => {
        if (listeners.delete(key)) onCountChange?.(listeners.size);
      };
    },
    /** One that fails is named in a warning; the others still hear it. */
    tell(payload: Payload, about: string) {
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
