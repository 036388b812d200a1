import { focusInPlace, tabStopsIn } from "#src/ui/focus.ts";

/** Finds what people go on with in an area where they haven't been yet. */
const WORK = "[role=tree], [role=grid], .cm-content, textarea, [contenteditable=true], [data-app-entry]";

/** Where the person was in each area. */
const lastPlaces = new WeakMap<Element, HTMLElement>();

/** What lay around the person's last place in an area, from the inside outwards. Some of it may be gone since. */
let lastAround: readonly HTMLElement[] = [];

export const aroundLastPlace = () => lastAround;

/** Notes where somebody is, and answers the area in which that lies, if it is one. */
export function noteArea(place: HTMLElement): HTMLElement | undefined {
  const area = areaAround(place, areasInSight());
  if (!area) return undefined;
  lastPlaces.set(area, place);
  lastAround = ancestorsOf(place);
  return area;
}

export function ancestorsOf(element: HTMLElement): HTMLElement[] {
  const around: HTMLElement[] = [];
  for (let at = element.parentElement; at; at = at.parentElement) around.push(at);
  return around;
}

/** The innermost: a pane may have a panel of its own at its side. */
export const areaAround = (place: Element | null, areas: readonly HTMLElement[]): HTMLElement | undefined =>
  areas.findLast((one) => one.contains(place));

/** The list, the conversation, and each pane beside it; in the settings their list and the page. */
export function areasInSight(): HTMLElement[] {
  const found = [...document.querySelectorAll<HTMLElement>("aside, main > section, [data-area]")].filter(
    isInSight,
  );
  return found.flatMap((area) => {
    const panes = [...area.querySelectorAll<HTMLElement>("[role=tabpanel][id^=tab-panel-]")].filter(
      isInSight,
    );
    return panes.length > 0 ? panes : [area];
  });
}

export const isInSight = (element: Element) =>
  element.isConnected &&
  element.closest("[inert], [data-behind]") === null &&
  element.checkVisibility({ visibilityProperty: true });

/**
 * Goes to where the person was in it, or where one works there, which may still be loading when the buttons above it
 * are there. False while there is nothing to go to.
 */
export function enterArea(area: HTMLElement, { orAnywhere = true } = {}): boolean {
  const stops = tabStopsIn(area);
  const last = lastPlaces.get(area);
  const known =
    last && stops.includes(last)
      ? last
      : (stops.find((stop) => stop.closest("[data-work]")) ?? stops.find((stop) => stop.matches(WORK)));
  const place = known ?? (orAnywhere ? stops[0] : undefined);
  if (place) focusInPlace(place);
  // a row of tabs hands it on to the one that is chosen
  return place?.contains(document.activeElement) ?? false;
}
