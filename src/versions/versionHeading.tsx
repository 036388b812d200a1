/*
 * Draws one row for a version: its name, then the moment it was made and its editors, then its
 * expiry where it has one, and at the end whatever the caller passes as children. The name and the
 * editors come from versionNames, which gets its words for nameless editors from the labels read
 * here.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { VersionRecord } from "#protocol/api/version.ts";
import { formatDay, formatMoment } from "#src/ui/times.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { useVersionPanelLabels } from "./versionLabels.ts";
import { editorsOf, nameOfVersion } from "./versionNames.ts";

/** Which version it is, when it was made and by whom, and how long it stays; behind it what can be done with the view. */
export function VersionHeading({ version, children }: { version: VersionRecord; children?: ReactNode }) {
  const { t, i18n } = useTranslation("collab");
  const labels = useVersionPanelLabels();
  // The header is the container that the 480px rule measures, not the window. Up to that width the
  // details move behind the children, onto a row of their own.
  return (
    <header className="@container">
      <div className="flex min-h-8 flex-wrap items-center gap-x-2">
        <h3 className="max-w-full truncate font-semibold">{nameOfVersion(version)}</h3>
        <span className="min-w-0 truncate text-muted @max-[480px]:order-last @max-[480px]:basis-full">
          {formatMoment(version.created_at, i18n.language)} · {editorsOf(version, labels)}
          {version.expires_at && (
            <>
              {" · "}
              <Tooltip
                content={t("version.expiresAtTooltip", "到期后系统将自动清理该版本；命名或置顶版本不过期。")}
              >
                <span>
                  {labels.expiresAt} {formatDay(version.expires_at, i18n.language)}
                </span>
              </Tooltip>
            </>
          )}
        </span>
        <span className="flex-1" />
        {children}
      </div>
    </header>
  );
}
