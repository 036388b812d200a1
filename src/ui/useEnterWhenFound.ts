import { useEffect, useEffectEvent, useRef } from "react";

/**
 * Enter in a field whose list still looks for the words in it: it counts once they are answered, unless the person goes on
 * meanwhile. `isLate` says that they haven't seen yet what they take.
 */
export function useEnterWhenFound(
  words: string,
  isLooking: boolean,
  take: (isLate: boolean) => void,
): () => void {
  const pressed = useRef<{ words: string; field: Element | null }>(undefined);
  const takeLate = useEffectEvent(() => {
    const { current: before } = pressed;
    pressed.current = undefined;
    if (before?.words === words && before.field === document.activeElement) take(true);
  });
  useEffect(() => void (!isLooking && takeLate()), [isLooking]);
  return () => {
    if (isLooking) pressed.current = { words, field: document.activeElement };
    else take(false);
  };
}
