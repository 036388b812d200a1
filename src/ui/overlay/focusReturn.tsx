import { type RefObject, useLayoutEffect, useRef } from "react";
import { isFocusLost, rememberFocus } from "../focus.ts";

type GoBack = () => boolean;

/**
 * Brings the focus back when an overlay closes. The primitive alone returns it only to its own trigger, and most
 * overlays are opened by a state. Draw `<FocusMemory>` inside the overlay, before all else.
 */
export function useFocusReturn(onCloseAutoFocus?: (event: Event) => void) {
  const goBackRef = useRef<GoBack>(null);
  return {
    goBackRef,
    onCloseAutoFocus: (event: Event) => {
      onCloseAutoFocus?.(event);
      if (event.defaultPrevented) return;
      if (!isFocusLost() || goBackRef.current?.()) event.preventDefault();
    },
  };
}

/** The overlays that the page has lost in this very moment. */
const justGone = new Set<RefObject<GoBack | null>>();

/** Looks where the focus is before anything else in the overlay can take it. */
export function FocusMemory({ goBackRef }: { goBackRef: RefObject<GoBack | null> }) {
  useLayoutEffect(() => {
    // opened again before it had closed, it took the focus along, and still knows the place before
    if (!justGone.has(goBackRef) || !isFocusLost()) goBackRef.current = rememberFocus();
    return () => {
      justGone.add(goBackRef);
      queueMicrotask(() => justGone.delete(goBackRef));
    };
  }, [goBackRef]);
  return null;
}
