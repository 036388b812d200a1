import { Globe } from "lucide-react";
import { useSiteIconsStore } from "./useSiteIcons.ts";

/** In a tab's strip. */
export function SiteIcon({ id }: { id: string }) {
  const icon = useSiteIconsStore((icons) => icons[id]);
  return icon ? <img src={icon} alt="" className="size-4 rounded-sm" /> : <Globe />;
}
