/*
 * Asks the server for one organisation's storage statistics and draws them as a stack of cards. A
 * single query feeds everything: the total with its free space comes first, then the shares by
 * module, file type and member, then the largest files. The three breakdowns are mapped to one row
 * shape and drawn by the same component, with the used total as their common whole. Symbols and
 * labels for modules and file kinds come from two lookup tables at the end. Nothing below the page
 * heading appears until an organisation is selected.
 */
import { useQuery } from "@tanstack/react-query";
import { HardDrive } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import {
  type FileKind,
  type LargeFile,
  STORAGE,
  type StorageModule,
  type StorageShare,
  type StorageStatistics,
} from "#protocol/api/storage.ts";
import { useOrganizationServiceSwitch } from "#src/accounts/organizationServiceSwitch.ts";
import {
  type Organization,
  useOrganizationStore,
  useSelectedOrganizationId,
} from "#src/accounts/organizationStore.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { openInDrive } from "#src/resources/driveScope.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { labelled } from "#src/services/phrases.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { MeterBar } from "#src/ui/meter.tsx";
import { LoadFailure, StatusNotice } from "#src/ui/notices.tsx";
import { Card, ListCard, Page, TitledCard } from "#src/ui/page.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";

/** The settings section that says what fills the organisation's storage. */
export default function OrganizationStorageDashboard() {
  const { t } = useTranslation("settings");
  // Without a selected organisation the page shows only its heading. The id serves as key below,
  // so a switch to another organisation mounts the content anew instead of carrying state over.
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  return (
    <Page title={t("storage.title")} subtitle={t("storage.whatCounts", "图片、视频和其他上传的文件")}>
      {organization && <Storage key={organization.id} organization={organization} />}
    </Page>
  );
}

/**
 * Passes through three states: a loading placeholder, a failure with a retry, or the cards. Once
 * there is data, a file count of zero replaces all the breakdowns with one empty state, while the
 * overview with the free space stays.
 */
function Storage({ organization: { id, type } }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  // The id is part of the key, so each organisation has its own cache entry. Figures already in
  // the cache are shown at once, and "always" still fetches new ones on mount, even if the cached
  // ones count as fresh.
  const { data, error, refetch } = useQuery({
    queryKey: ["storage", id],
    queryFn: () => apiService.call(STORAGE.STATISTICS(id)),
    refetchOnMount: "always",
  });
  // Data is tested before the error on purpose: when a later fetch fails, the figures from the
  // earlier one stay on screen. The failure replaces the content only if there has never been
  // anything to show.
  if (!data)
    return error ? (
      <LoadFailure description={failureText(error, t("storage.errorState"))} onRetry={refetch} />
    ) : (
      <PanelLoadingState variant="card" rows={3} showHeader={false} />
    );
  // Each breakdown below takes its identifying fields out of the entry and passes the rest on as
  // the share. Members are listed only in an organisation of type "team", and only if the list has
  // entries.
  const { by_module, by_type, by_member, large_files } = data;
  return (
    <>
      <Overview storage={data} />
      {data.file_count === 0 ? (
        <EmptyState
          className="py-8"
          icon={<HardDrive size={28} strokeWidth={1.5} aria-hidden />}
          description={t("storage.emptyState")}
        />
      ) : (
        <>
          <Shares
            title={t("storage.byModule")}
            total={data.used}
            rows={by_module.map(({ module, ...share }) => ({
              key: module,
              symbol: MODULES[module].symbol,
              label: t(MODULES[module].label),
              share,
            }))}
          />
          <Shares
            title={t("storage.byFileType")}
            total={data.used}
            rows={by_type.map(({ type: kind, ...share }) => ({
              key: kind,
              symbol: FILE_KINDS[kind].symbol,
              label: t(FILE_KINDS[kind].label),
              share,
            }))}
          />
          {type === "team" && by_member.length > 0 && (
            <Shares
              title={t("storage.byMember")}
              total={data.used}
              rows={by_member.map(({ user_id, display_name, avatar, ...share }) => ({
                key: user_id,
                symbol: (
                  <UserAvatar name={display_name} avatarUrl={avatar} seed={user_id} size={16} decorative />
                ),
                label: display_name,
                share,
              }))}
            />
          )}
          {large_files.length > 0 && <LargeFiles organizationId={id} files={large_files} />}
        </>
      )}
    </>
  );
}

/** The shares of the room from which on people are told; the second is urgent. */
const [TIGHT, NEARLY_FULL] = [0.8, 0.95];

/**
 * Shows how much is used, how many files that is and what is still free. The bar runs to used plus
 * free, so it measures the room there is, unlike the breakdowns, which measure against what is
 * used.
 */
function Overview({ storage: { used, disk_free, file_count } }: { storage: StorageStatistics }) {
  const { t } = useTranslation("settings");
  // The lower bound of 1 avoids dividing zero by zero when both figures are 0; the share is then 0
  // and no notice appears. With 850 used and 150 free it is 0.85, which gives the warning; with
  // 960 and 40 it is 0.96, which gives the urgent one.
  const share = used / Math.max(1, used + disk_free);
  return (
    <Card className="flex flex-col gap-3 p-4">
      {share >= TIGHT && <NarrowNotice isUrgent={share >= NEARLY_FULL} />}
      <div className="flex items-baseline gap-2">
        <span className="text-xl font-semibold tabular-nums">{formatFileSize(used)}</span>
        <span className="text-sm text-muted">{t("storage.fileCount", { count: file_count })}</span>
        <span className="ml-auto text-sm text-muted tabular-nums">
          {t("storage.free", "还可存放 {{size}}", { size: formatFileSize(disk_free) })}
        </span>
      </div>
      <MeterBar aria-label={t("storage.overview")} value={used} max={used + disk_free} />
    </Card>
  );
}

/**
 * The notice appears whether or not anything can be bought; only its button depends on the
 * payments switch.
 */
function NarrowNotice({ isUrgent }: { isUrgent: boolean }) {
  const { t } = useTranslation("settings");
  const organizationId = useSelectedOrganizationId();
  // Decides whether the button leads to the membership section. Where the switch is off, the
  // notice stands without an action.
  const isForSale = useOrganizationServiceSwitch("payments", organizationId).enabled;
  const setRoute = useSettingsSpaceStore((state) => state.setRoute);
  return (
    <StatusNotice
      tone={isUrgent ? "danger" : "warning"}
      description={isUrgent ? t("storage.criticalBanner") : t("storage.warningBanner")}
      actions={
        isForSale && (
          <Button size="small" onClick={() => setRoute({ category: "organization", section: "membership" })}>
            {t("storage.upgradePlan")}
          </Button>
        )
      }
    />
  );
}

/**
 * The shape that modules, file kinds and members are all brought into, so that one component can
 * draw them.
 */
interface SharesProps {
  title: string;
  /** The whole of which each row is a part. */
  total: number;
  /**
   * The key has to be unique within its list, since React tells the rows apart by it. The label is
   * ready to show, either translated already or a person's name. The symbol is hidden from screen
   * readers, so the label must say everything by itself.
   */
  rows: { key: string; symbol: ReactNode; label: string; share: StorageShare }[];
}

/**
 * Draws one bar per row in the order given, without sorting. A row with 250 used in a total of
 * 1000 gets the value 250 and the maximum 1000. Fixed widths for label and figures keep the bars
 * of all rows in line.
 */
function Shares({ title, total, rows }: SharesProps) {
  const { t } = useTranslation("settings");
  return (
    <TitledCard title={title}>
      <div className="flex flex-col gap-2.5 px-4 py-3">
        {rows.map(({ key, symbol, label, share }) => (
          <MeterBar
            key={key}
            icon={
              <span aria-hidden className="flex w-5 justify-center">
                {symbol}
              </span>
            }
            label={label}
            labelClassName="w-32"
            value={share.used}
            max={total}
            valueLabel={
              <>
                <span className="text-foreground">{formatFileSize(share.used)}</span>
                <span className="inline-block w-24">
                  {t("storage.fileCount", { count: share.file_count })}
                </span>
              </>
            }
            valueClassName="w-44"
          />
        ))}
      </div>
    </TitledCard>
  );
}

/**
 * Lists files with their sizes, including those whose name is withheld. These get a muted
 * placeholder instead of a name, and no button. The button needs both a resource to open and a
 * name, because the name is part of its accessible label.
 */
function LargeFiles({ organizationId, files }: { organizationId: string; files: LargeFile[] }) {
  const { t } = useTranslation("settings");
  return (
    <ListCard title={t("storage.largeFiles")} aside={t("storage.largeFilesDesc")}>
      {files.map(({ id, type, bytes, name, resource }) => (
        <li key={id} className="flex min-h-10 items-center gap-2 px-4 py-1.5">
          <span aria-hidden className="w-5 text-center">
            {FILE_KINDS[type].symbol}
          </span>
          <span
            title={name}
            className={name ? "min-w-0 flex-1 truncate" : "min-w-0 flex-1 truncate text-muted"}
          >
            {name ?? t("storage.privateFile", "其他成员的私有文件")}
          </span>
          <span className="text-sm text-muted tabular-nums">{formatFileSize(bytes)}</span>
          {resource && name && (
            <Button
              size="small"
              aria-label={labelled(t("storage.show", "打开"), name)}
              onClick={() => void openInDrive(organizationId, resource)}
            >
              {t("storage.show")}
            </Button>
          )}
        </li>
      ))}
    </ListCard>
  );
}

/**
 * How a module or a file kind is presented.
 */
interface Sign {
  symbol: string;
  /**
   * A full key with its namespace in front. That lets the translator of the settings namespace
   * also resolve a label kept elsewhere, as the one for "files" is in "sidebar".
   */
  label: TextKey;
}

/**
 * The Record type demands an entry for every StorageModule, so a module added to the protocol
 * fails to compile until it has a sign here. The lookup above reads the symbol without a fallback
 * and relies on that.
 */
const MODULES: Record<StorageModule, Sign> = {
  chat: { symbol: "💬", label: "settings:storage.modules.chat" },
  kivdata: { symbol: "📊", label: "settings:storage.modules.kivdata" },
  kivdoc: { symbol: "📄", label: "settings:storage.modules.kivdoc" },
  kivslide: { symbol: "📑", label: "settings:storage.modules.kivslide" },
  kivsite: { symbol: "🌐", label: "settings:storage.modules.kivsite" },
  files: { symbol: "🗂️", label: "sidebar:rail.domains.cloud-docs" },
  other: { symbol: "📁", label: "settings:storage.modules.other" },
};

/**
 * Complete for every FileKind in the same way. Both the breakdown by file type and the list of
 * large files read from it.
 */
const FILE_KINDS: Record<FileKind, Sign> = {
  image: { symbol: "🖼️", label: "settings:storage.fileTypes.image" },
  video: { symbol: "🎥", label: "settings:storage.fileTypes.video" },
  audio: { symbol: "🎵", label: "settings:storage.fileTypes.audio" },
  document: { symbol: "📎", label: "settings:storage.fileTypes.document" },
  archive: { symbol: "📦", label: "settings:storage.fileTypes.archive" },
  other: { symbol: "📄", label: "settings:storage.fileTypes.other" },
};
