import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { VersionRecord } from "#protocol/api/version.ts";
import { formatMoment } from "#src/ui/times.ts";
import { useVersionPanelLabels } from "../versionLabels.ts";
import { editorsOf, nameOfVersion } from "../versionNames.ts";

/** Which version it is, when it was made and by whom; behind it what can be done with the view. */
export function VersionHeading({ version, children }: { version: VersionRecord; children?: ReactNode }) {
  const { i18n } = useTranslation("collab");
  const labels = useVersionPanelLabels();
  return (
    <header className="flex min-h-8 items-center gap-2">
      <h3 className="shrink-0 truncate font-semibold">{nameOfVersion(version)}</h3>
      <span className="min-w-0 truncate text-muted">
        {formatMoment(version.created_at, i18n.language)} · {editorsOf(version, labels)}
      </span>
      <span className="flex-1" />
      {children}
    </header>
  );
}
