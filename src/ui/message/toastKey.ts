import { type RefObject, useEffect, useRef } from "react";
import { isFocusLost, rememberFocus, tabStopsIn } from "../focus.ts";

/**
 * F8 leads the keyboard to the newest message, from wherever it is. Once that is closed, it goes back to where the
 * person was, however they came. For the element that draws the messages.
 */
export function useToastKey(hostRef: RefObject<HTMLElement | null>): void {
  const goBack = useRef<() => boolean>(null);

  useEffect(() => {
    const host = hostRef.current!;
    const enter = (event: KeyboardEvent) => {
      const [newest] = tabStopsIn(host);
      // an editor or a terminal may have a use of its own for the key
      if (event.key !== "F8" || event.defaultPrevented || !newest) return;
      event.preventDefault();
      newest.focus();
    };
    const comeIn = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget instanceof Element && !host.contains(relatedTarget))
        goBack.current = rememberFocus(relatedTarget);
    };
    const leave = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget && !host.contains(relatedTarget as Node)) goBack.current = null;
    };
    window.addEventListener("keydown", enter);
    host.addEventListener("focusin", comeIn);
    host.addEventListener("focusout", leave);
    return () => {
      window.removeEventListener("keydown", enter);
      host.removeEventListener("focusin", comeIn);
      host.removeEventListener("focusout", leave);
    };
  }, [hostRef]);

  useEffect(() => {
    // only in the next turn: on its way from one button to the next, the focus is nowhere for a moment
    const timer = setTimeout(() => {
      if (!isFocusLost()) return;
      goBack.current?.();
      goBack.current = null;
    });
    return () => clearTimeout(timer);
  });
}
