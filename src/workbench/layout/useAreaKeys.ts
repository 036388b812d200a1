import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { tabStopsIn } from "#src/ui/focus.ts";
import { useShortcut } from "#src/ui/shortcuts.ts";

/** What people go on with in an area where they haven't been yet. */
const WORK = "[role=tree], .cm-content, textarea, [contenteditable=true]";

/** Where the person was in each area, and in which of them last. */
const lastPlaces = new WeakMap<Element, HTMLElement>();
let lastArea: HTMLElement | undefined;

/** F6 leads from the list to the conversation and on to what is open beside it, also out of a terminal. */
export function useAreaKeys(): void {
  const { t } = useTranslation("sidebar");
  useShortcut({
    id: "window.nextArea",
    keys: "F6",
    label: () => t("areas.next", "转到下一个区域"),
    run: () => step(1),
  });
  useShortcut({
    id: "window.previousArea",
    keys: "Shift+F6",
    label: () => t("areas.previous", "转到上一个区域"),
    run: () => step(-1),
  });
  useEffect(() => {
    document.addEventListener("focusin", notePlace);
    return () => document.removeEventListener("focusin", notePlace);
  }, []);
}

function notePlace({ target }: FocusEvent): void {
  const area = areasInSight().find((one) => one.contains(target as Node));
  if (!area) return;
  lastArea = area;
  lastPlaces.set(area, target as HTMLElement);
}

function step(by: 1 | -1): void {
  const areas = areasInSight();
  const at = areas.findIndex((area) => area.contains(document.activeElement));
  // a dialog has taken the focus along
  if (at < 0 && lastArea && areas.includes(lastArea) && enter(lastArea)) return;
  const start = at < 0 && by < 0 ? 0 : at;
  for (let count = 1; count <= areas.length; count++)
    if (enter(areas[(start + by * count + areas.length * 2) % areas.length]!)) return;
}

/** Each pane beside the conversation is one of its own. */
function areasInSight(): HTMLElement[] {
  const isInSight = (element: Element) =>
    element.closest("[inert]") === null && element.checkVisibility({ visibilityProperty: true });
  const found = [...document.querySelectorAll<HTMLElement>("aside, main > section")].filter(isInSight);
  return found.flatMap((area) => {
    const panes = [...area.querySelectorAll<HTMLElement>("[role=tabpanel][id^=tab-panel-]")].filter(
      isInSight,
    );
    return panes.length > 0 ? panes : [area];
  });
}

function enter(area: HTMLElement): boolean {
  const stops = tabStopsIn(area);
  const last = lastPlaces.get(area);
  const place = last && stops.includes(last) ? last : (stops.find((stop) => stop.matches(WORK)) ?? stops[0]);
  place?.focus();
  return place !== undefined && document.activeElement === place;
}
