import { useEffect } from "react";
import { isFocusLost } from "#src/ui/focus.ts";
import { wasPointerUsedLast } from "#src/ui/lastInput.ts";
import { areaAround, areasInSight, enterArea, isInSight } from "./areas.ts";

/** What opens or closes takes the focus by itself before that, and a new pane has something to go to. */
const LOOK_MS = 250;
const LOOKS = 12;

/**
 * Whoever works by keyboard goes on beside the place that has gone, as with the tab that they closed: else their next keys
 * reach nobody, and a screen reader begins at the top of the window.
 */
export function useKeptFocus(): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    function leave({ target, relatedTarget }: FocusEvent) {
      clearTimeout(timer);
      if (relatedTarget || wasPointerUsedLast()) return;
      const place = target as HTMLElement;
      const around = ancestorsOf(place);
      const hasGone = !isInSight(place);
      const look = (left: number) => {
        // they are in another window, or have left it on purpose
        if (!document.hasFocus() || !isFocusLost() || (isInSight(place) && !hasGone)) return;
        if (!goOn(place, around) && left > 0) timer = setTimeout(look, LOOK_MS, left - 1);
      };
      timer = setTimeout(look, LOOK_MS, LOOKS);
    }
    document.addEventListener("focusout", leave);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("focusout", leave);
    };
  }, []);
}

function ancestorsOf(element: HTMLElement): HTMLElement[] {
  const around: HTMLElement[] = [];
  for (let at = element.parentElement; at; at = at.parentElement) around.push(at);
  return around;
}

function goOn(place: HTMLElement, around: HTMLElement[]): boolean {
  const moved = findMoved(place);
  moved?.focus();
  if (moved && document.activeElement === moved) return true;
  const nearest = around.find(isInSight);
  const areas = areasInSight();
  const area = areaAround(nearest ?? null, areas) ?? areas.find((one) => nearest?.contains(one));
  return area !== undefined && enterArea(area);
}

/** The same control, which now stands elsewhere. */
function findMoved(place: HTMLElement): HTMLElement | undefined {
  const alike = [...document.querySelectorAll<HTMLElement>(place.localName)].filter(
    (one) => nameOf(one) === nameOf(place) && isInSight(one),
  );
  return alike.length === 1 ? alike[0] : undefined;
}

const nameOf = (element: HTMLElement) =>
  [element.role, element.ariaLabel, element.localName === "button" && element.textContent].join("\n");
