/*
 * Draws a tab's icon from two stores keyed by the tab's id: the site's picture, or a globe while
 * there is none, and for a sleeping page the same sign faded under a small moon.
 */
import { Globe, Moon } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useSleepingPages } from "./sleepingPages.ts";
import { useSiteIconsStore } from "./useSiteIcons.ts";

/** The sign of a site in a tab's strip. */
export function SiteIcon({ id }: { id: string }) {
  const { t } = useTranslation("context");
  // Selects one entry, so icons of other tabs cause no new render here.
  const icon = useSiteIconsStore((icons) => icons[id]);
  const isAsleep = useSleepingPages((pages) => pages[id] === true);
  const sign = icon ? <img src={icon} alt="" className="size-4 rounded-sm" /> : <Globe />;
  if (!isAsleep) return sign;
  return (
    <span
      title={t("tab.discarded.tooltip", "标签已休眠，点击恢复")}
      className="relative flex *:first:opacity-40"
    >
      {sign}
      <Moon aria-hidden className="absolute -right-1 -bottom-1 size-2.5! fill-current" />
    </span>
  );
}
