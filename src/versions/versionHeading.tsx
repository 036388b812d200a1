import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { VersionRecord } from "#protocol/api/version.ts";
import { formatMoment } from "#src/ui/times.ts";
import { useVersionPanelLabels } from "./versionLabels.ts";
import { editorsOf, nameOfVersion } from "./versionNames.ts";

/** Which version it is, when it was made and by whom; behind it what can be done with the view. */
export function VersionHeading({ version, children }: { version: VersionRecord; children?: ReactNode }) {
  const { i18n } = useTranslation("collab");
  const labels = useVersionPanelLabels();
  return (
    <header className="@container">
      <div className="flex min-h-8 flex-wrap items-center gap-x-2">
        <h3 className="max-w-full truncate font-semibold">{nameOfVersion(version)}</h3>
        <span className="min-w-0 truncate text-muted @max-[480px]:order-last @max-[480px]:basis-full">
          {formatMoment(version.created_at, i18n.language)} · {editorsOf(version, labels)}
        </span>
        <span className="flex-1" />
        {children}
      </div>
    </header>
  );
}
