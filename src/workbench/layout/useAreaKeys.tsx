import { ArrowLeftToLine, ArrowRightToLine } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { areaAround, areasInSight, enterArea, noteArea } from "./areas.ts";

/** Where the person was last. */
let lastArea: HTMLElement | undefined;

/** F6 leads from the list to the conversation and on to what is open beside it, also out of a terminal. */
export function useAreaKeys(): void {
  const { t } = useTranslation("sidebar");
  useShortcut({
    id: "window.nextArea",
    keys: "F6",
    ofWindow: true,
    label: () => t("areas.next", "转到下一个区域"),
    icon: <ArrowRightToLine />,
    run: () => step(1),
  });
  useShortcut({
    id: "window.previousArea",
    keys: "Shift+F6",
    ofWindow: true,
    label: () => t("areas.previous", "转到上一个区域"),
    icon: <ArrowLeftToLine />,
    run: () => step(-1),
  });
  useEffect(() => {
    document.addEventListener("focusin", notePlace);
    return () => document.removeEventListener("focusin", notePlace);
  }, []);
}

function notePlace({ target }: FocusEvent): void {
  lastArea = noteArea(target as HTMLElement) ?? lastArea;
}

function step(by: 1 | -1): void {
  const areas = areasInSight();
  const at = areas.indexOf(areaAround(document.activeElement, areas)!);
  // a dialog has taken the focus along
  if (at < 0 && lastArea && areas.includes(lastArea) && enterArea(lastArea)) return;
  const start = at < 0 && by < 0 ? 0 : at;
  for (let count = 1; count <= areas.length; count++)
    if (enterArea(areas[(start + by * count + areas.length * 2) % areas.length]!)) return;
}
