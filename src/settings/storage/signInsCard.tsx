/*
 * Lists the browser environments with the disk space each one takes, and offers to remove them.
 * The environments come from their own query while the sizes come from the measurement passed in,
 * and the two are joined by id. A press hands the parent a description for its dialog, and the
 * removal runs once the person has confirmed there.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { type BrowserEnvironment, SHARED_ENVIRONMENT } from "#protocol/host/browserView.ts";
import type { DiskUse } from "#protocol/host/storage.ts";
import { norvane } from "#src/bridge/host.ts";
import { browserEnvironments } from "#src/browser/environments.ts";
import { Badge } from "#src/ui/badge.tsx";
import { ListCard } from "#src/ui/page.tsx";
import type { Clearing } from "./clearDialog.tsx";
import { StorageRow } from "./storageRow.tsx";
import { tellCleared, tellFailure } from "./tell.ts";

interface SignInsCardProps {
  use: DiskUse;
  onClear: (clearing: Clearing) => void;
  onCleared: () => Promise<void>;
}

/** The websites that know the person, by the environments in which they signed in. */
export function SignInsCard({ use, onClear, onCleared }: SignInsCardProps) {
  const { t } = useTranslation(["storage-manager", "space"]);
  const { data: environments = [], refetch } = useQuery(browserEnvironments);
  // An environment the measurement does not know counts as 0 bytes. It still gets a row unless it
  // is the shared one.
  const bytesOf = ({ id }: BrowserEnvironment) => use.browserEnvironments[id]?.bytes ?? 0;
  // nobody has opened a page with the shared one yet
  const kept = environments.filter((one) => one.id !== SHARED_ENVIRONMENT || bytesOf(one) > 0);
  if (kept.length === 0) return null;

  async function remove(environment: BrowserEnvironment): Promise<void> {
    try {
      // Without the bridge or its delete method the answer is undefined, which the next line
      // treats like a refused deletion.
      const answer = await norvane()?.browserEnv?.delete?.({ id: environment.id });
      if (!answer?.success) throw new Error(answer?.error ?? "browserEnv is not available");
      // The freed size is the one measured before the deletion, as the answer is not asked for
      // one.
      tellCleared(bytesOf(environment));
      // Names and sizes come from different sources, so both are fetched again.
      await Promise.all([refetch(), onCleared()]);
    } catch (error) {
      tellFailure(error);
      // The dialog awaits this promise, so it has to reject after the toast as well.
      throw error;
    }
  }
  // The hard confirmation compares the typed text with this name, so it has to be the one shown in
  // the row, including the fallback for an unnamed environment.
  const ask = (environment: BrowserEnvironment, name: string) =>
    onClear({
      name,
      confirmation: "hard",
      isData: true,
      willFree: bytesOf(environment),
      warnings: [t("signIns.signedOut", "在其中所有网站的登录状态")],
      note:
        environment.using_space_count > 0
          ? t("signIns.rebound", "改用共享登录环境的工作空间：{{count}}", {
              count: environment.using_space_count,
            })
          : undefined,
      run: () => remove(environment),
    });
  return (
    <ListCard title={t("topItems.browserEnv.label", "浏览器登录环境")}>
      {kept.map((environment) => {
        // An empty name falls back too, which a check for null or undefined alone would not do.
        const name = environment.name || t("space:browserEnv.section.shared", "共享登录环境");
        return (
          <StorageRow
            key={environment.id}
            name={name}
            bytes={bytesOf(environment)}
            action={{
              // the shared one is always there, and begins anew
              label:
                environment.id === SHARED_ENVIRONMENT
                  ? t("actions.clear", "清理")
                  : t("signIns.remove", "删除"),
              run: () => ask(environment, name),
            }}
          >
            {environment.isOfAgents && <Badge>{t("collab:presence.agent", "Agent")}</Badge>}
          </StorageRow>
        );
      })}
    </ListCard>
  );
}
