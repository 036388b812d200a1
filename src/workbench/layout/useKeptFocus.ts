import { useEffect } from "react";
import { focusInPlace, hideRing, isFocusLost, tabStopsIn } from "#src/ui/focus.ts";
import { isWriting, wasPointerUsedLast } from "#src/ui/lastInput.ts";
import { ancestorsOf, areaAround, areasInSight, aroundLastPlace, enterArea, isInSight } from "./areas.ts";

/** What opens or closes takes the focus by itself before that, and a new pane has something to go to. */
const LOOK_MS = 250;
/** How often the focus is looked for: later than that people have gone on with something else. */
const LOOKS = 60;
/** How many looks wait for the work itself to load, before a button beside it will do. */
const PATIENT_LOOKS = 2;

/**
 * Whoever works by keyboard goes on beside the place that has gone, as with the tab that they closed: else their next
 * keys reach nobody, and a screen reader begins at the top of the window.
 */
export function useKeptFocus(): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    function leave({ target, relatedTarget }: FocusEvent) {
      clearTimeout(timer);
      if (relatedTarget || wasPointerUsedLast()) return;
      const place = target as HTMLElement;
      // an overlay that fades away lay over the place where they go on
      const isOver = place.closest("[data-state=closed]") !== null && !areaAround(place, areasInSight());
      const around = isOver ? aroundLastPlace() : ancestorsOf(place);
      const hasGone = isOver || !isInSight(place);
      const look = (left: number) => {
        // they are in another window, or have left it on purpose
        if (!document.hasFocus() || !isFocusLost() || (isInSight(place) && !hasGone)) return;
        if (wasPointerUsedLast()) return;
        // they haven't sent it away, and the rest of their sentence belongs nowhere else
        if (isWriting()) return void (timer = setTimeout(look, LOOK_MS, left));
        const moved = isOver ? undefined : findMoved(place);
        const orAnywhere = left <= LOOKS - PATIENT_LOOKS;
        if (!goOn(moved, around, orAnywhere) && left > 0) timer = setTimeout(look, LOOK_MS, left - 1);
      };
      // it takes no keys while it works on what they chose
      const wait = (left: number) => {
        if (!document.hasFocus() || !isFocusLost()) return;
        if (!isInSight(place)) look(LOOKS);
        else if (!place.matches(":disabled")) focusInPlace(place);
        else if (left > 0) timer = setTimeout(wait, LOOK_MS, left - 1);
      };
      if (!hasGone && place.matches(":disabled")) timer = setTimeout(wait, LOOK_MS, LOOKS);
      else timer = setTimeout(look, LOOK_MS, LOOKS);
    }
    // whoever has opened or reloaded the window goes on in what it shows
    const begin = (left: number) => {
      if (!isFocusLost()) return;
      const work = areasInSight().find((area) => area.closest("main") && !area.matches("nav"));
      if (work && enterArea(work, { orAnywhere: left <= LOOKS - PATIENT_LOOKS }))
        hideRing(document.activeElement!);
      else if (left > 0) timer = setTimeout(begin, LOOK_MS, left - 1);
    };
    timer = setTimeout(begin, LOOK_MS, LOOKS);
    const stay = () => clearTimeout(timer);
    document.addEventListener("pointerdown", stay, { once: true });
    document.addEventListener("focusout", leave);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("pointerdown", stay);
      document.removeEventListener("focusout", leave);
    };
  }, []);
}

function goOn(moved: HTMLElement | undefined, around: readonly HTMLElement[], orAnywhere: boolean): boolean {
  if (moved) focusInPlace(moved);
  if (moved && document.activeElement === moved) return true;
  const areas = areasInSight();
  // an overlay that is still there keeps them: what lies behind it is no place to go to
  const isThere = (one: HTMLElement) => !one.matches("html, body") && isInSight(one);
  const stays = around.filter(isThere);
  const overlay = stays.findIndex((one) => one.matches("[role=dialog]"));
  const inOverlay = stays.slice(0, overlay + 1).flatMap((one) => tabStopsIn(one).slice(0, 1));
  if (inOverlay[0]) {
    focusInPlace(inOverlay[0]);
    return true;
  }
  // one that went at once, as with its table's settings, leaves only the layer in which it stood
  const near = overlay >= 0 ? stays : [...stays, ...aroundLastPlace().filter(isThere)];
  for (const element of near) {
    const within = areas.filter((one) => element.contains(one));
    const area = areaAround(element, areas) ?? within.find((one) => one.closest("main")) ?? within[0];
    if (area) return enterArea(area, { orAnywhere });
  }
  return false;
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
