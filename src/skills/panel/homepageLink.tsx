/*
 * Shows a small icon link to a skill's homepage and opens it through openOutside instead of the
 * browser's own navigation.
 */
import { ExternalLink } from "lucide-react";
import { useTranslation } from "react-i18next";
import { openOutside } from "#src/ui/linkContext.ts";

/** A link to where a skill's author tells more of it. */
export function HomepageLink({ address }: { address: string }) {
  const { t } = useTranslation("context");
  const label = t("skills.homepage", "主页");
  return (
    <a
      href={address}
      title={address}
      aria-label={label}
      onClick={(event) => {
        // Without this the browser would follow href as well. The address stays in href so that it
        // remains a real link.
        event.preventDefault();
        openOutside(address);
      }}
      className="relative flex size-6 shrink-0 items-center justify-center rounded-control text-muted hover:bg-hover hover:text-foreground"
    >
      <ExternalLink size={14} aria-hidden />
    </a>
  );
}
