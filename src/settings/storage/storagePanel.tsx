/*
 * Asks the host how the disk is used and lays out the total, the host's buckets, the browser
 * sign-ins and the drafts. The panel holds the one pending clear request: a card sets it, the
 * dialog shows it, and closing sets it back to null. Each card also receives the function that
 * measures again, so that a clear made in one of them updates the sizes in the others.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { DiskUse } from "#protocol/host/storage.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { MeterBar } from "#src/ui/meter.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card, ListCard, Page } from "#src/ui/page.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { ClearDialog, type Clearing } from "./clearDialog.tsx";
import { diskHealth } from "./diskHealth.ts";
import { DraftsCard } from "./draftsCard.tsx";
import { SignInsCard } from "./signInsCard.tsx";
import { StorageRow } from "./storageRow.tsx";
import { useHostRows } from "./useHostRows.ts";

/** What Norvane keeps on this computer, what takes the most room, and what of it can go. */
export default function StoragePanel() {
  const { t } = useTranslation("storage-manager");
  // Part of the query key, so that another account gets its own measurement instead of the cached
  // one of the last.
  const userId = useAuthStore((state) => state.user?.id);
  const queries = useQueryClient();
  const [clearing, setClearing] = useState<Clearing | null>(null);
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ["disk-use", userId],
    // A missing bridge becomes null, because TanStack Query does not accept undefined as a result.
    // Below, undefined means still loading and shows the placeholder, while null shows neither the
    // placeholder nor the host's cards. The drafts do not depend on this answer and stay in any
    // case.
    queryFn: async () => (await norvane()?.storageManager?.measure?.()) ?? null,
    staleTime: 0,
  });
  // The host's sizes and the drafts live in two queries, and both have to be renewed. The results
  // are dropped to fit the Promise<void> that the cards expect.
  const measureAgain = () =>
    Promise.all([refetch(), queries.invalidateQueries({ queryKey: ["kept-drafts"] })]).then(() => undefined);
  const refreshLabel = t("panel.refresh", "重新计算");
  return (
    <Page
      title={t("settings:sections.storageManager", "本机存储")}
      subtitle={t("panel.subtitle")}
      actions={
        <IconButton
          label={refreshLabel}
          title={t("panel.refreshHint")}
          disabled={isFetching}
          onClick={() => void measureAgain()}
        >
          <RefreshCw size={14} aria-hidden className={cx(isFetching && "animate-spin")} />
        </IconButton>
      }
    >
      {error ? (
        <LoadFailure
          title={t("panel.loadErrorTitle", "加载失败")}
          description={failureText(error, t("errors.scanFailed", "扫描失败"))}
          isRetrying={isFetching}
          onRetry={refetch}
        />
      ) : data ? (
        <>
          <Overview use={data} />
          <HostRows use={data} onClear={setClearing} onCleared={measureAgain} />
          <SignInsCard use={data} onClear={setClearing} onCleared={measureAgain} />
        </>
      ) : (
        data === undefined && <PanelLoadingState variant="card" rows={4} showHeader={false} />
      )}
      <DraftsCard onClear={setClearing} onCleared={measureAgain} />
      {clearing && <ClearDialog clearing={clearing} onClose={() => setClearing(null)} />}
    </Page>
  );
}

/**
 * The disk may be missing from the measurement. Then the health is unknown, and the free space and
 * the bar are left out.
 */
function Overview({ use: { bytes, disk } }: { use: DiskUse }) {
  const { t } = useTranslation("storage-manager");
  // With 8 GB free of 500 GB, the limit of 2 GB does not apply but the one of 10 GB does, so this
  // is "heavy": the bar shows 492 of 500 and the line below takes the warning colour.
  const health = diskHealth(disk);
  return (
    <Card className="flex flex-col gap-3 p-4">
      <div className="flex flex-wrap items-baseline justify-between gap-x-4">
        <span className="text-lg font-semibold">{t("panel.totalLine", { size: formatFileSize(bytes) })}</span>
        {disk && (
          <span className="text-sm text-muted tabular-nums">
            {t("locations.free", {
              free: formatFileSize(disk.freeBytes),
              total: formatFileSize(disk.totalBytes),
            })}
          </span>
        )}
      </div>
      {/* of the whole disk: while there is room, it would look like Norvane's own share */}
      {disk && health !== "healthy" && (
        <MeterBar
          variant="threshold"
          aria-label={t(`health.${health}.label`)}
          value={disk.totalBytes - disk.freeBytes}
          max={disk.totalBytes}
        />
      )}
      <p className={cx("text-sm", HEALTH_COLORS[health])}>{t(`health.${health}.tagline`)}</p>
    </Card>
  );
}

/**
 * Needs a colour for each health value, as it is indexed with the result directly. At "attention"
 * the bar already appears while the text stays muted.
 */
const HEALTH_COLORS = {
  healthy: "text-muted",
  unknown: "text-muted",
  attention: "text-muted",
  heavy: "text-warning",
  critical: "text-danger",
};

interface HostRowsProps {
  use: DiskUse;
  onClear: (clearing: Clearing) => void;
  onCleared: () => Promise<void>;
}

/**
 * A component of its own because the hook needs a finished measurement, and a hook can't be called
 * inside the panel's condition.
 */
function HostRows({ use, onClear, onCleared }: HostRowsProps) {
  const { t } = useTranslation("storage-manager");
  // Each row is keyed by its translated name, so two buckets must not share one.
  const rows = useHostRows(use, onClear, onCleared);
  return (
    <ListCard title={t("section.topItemsTitle", "占空间最多的")}>
      {rows.map((row) => (
        <StorageRow key={row.name} {...row} />
      ))}
    </ListCard>
  );
}
