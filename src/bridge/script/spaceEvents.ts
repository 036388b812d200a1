type Listener = (payload: unknown) => void;
type Listen = (listener: Listener) => () => void;

/** A subscription that may be limited to one space: `(listener)` or `(spaceId, listener)`. */
export function bySpace(listen: Listen) {
  return (first: unknown, second?: unknown): (() => void) => {
    const spaceId = typeof first === "string" ? first.trim() : undefined;
    const listener = (typeof first === "function" ? first : second) as Listener | undefined;
    if (typeof listener !== "function") return () => {};
    return listen((payload) => {
      const isOther = spaceId !== undefined && (payload as { spaceId?: string })?.spaceId !== spaceId;
      if (!isOther) listener(payload);
    });
  };
}
