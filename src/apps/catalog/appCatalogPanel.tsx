/*
 * Shows an organisation's apps as cards, and lets those who may manage them install and uninstall.
 * One query brings both the apps and that right; search and category only narrow what is loaded
 * already. Both changes run through `attempt`, which reports the outcome in a toast and then has
 * the queries load again, so a card changes with the server's answer and not ahead of it.
 * Installing starts at once, while uninstalling waits for the dialog.
 */
import { useQuery } from "@tanstack/react-query";
import { FileText, type LucideIcon, Presentation, Search, Table2, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { APP, type AppCatalogEntry } from "#protocol/api/app.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { toast } from "#src/ui/toast.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { buildAppCategories, EVERY_CATEGORY, filterApps } from "./categories.ts";

/**
 * The card falls back to `Table2` for an icon name that isn't listed, hence the `undefined` in the
 * type.
 */
const ICONS: Record<string, LucideIcon | undefined> = { document: FileText, slides: Presentation };
/** The place in the order from which on an app isn't there yet. */
const COMING_SOON_ORDER = 100;
/**
 * Search and categories appear only above this number: six apps stand without them, seven get
 * both.
 */
const FEW = 6;

/** Norvane's own apps, of which an organisation uses some. */
export function AppCatalogPanel({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("settings");
  const [search, setSearch] = useState("");
  const [category, setCategory] = useState(EVERY_CATEGORY);
  // The app whose removal waits for confirmation. Null keeps the dialog closed.
  const [leaving, setLeaving] = useState<AppCatalogEntry | null>(null);
  const [busyId, setBusyId] = useState<string | null>(null);
  const {
    data: catalog,
    error,
    refetch,
  } = useQuery({
    queryKey: ["organization-apps", organizationId],
    // The organisation is part of the key, so each one has its own cached list and a switch never
    // shows the apps of the one before.
    queryFn: () => apiService.call(APP.OF_ORGANIZATION(organizationId)),
  });
  // Checked before the data: when a later reload fails, this notice replaces the cards that were
  // there, until a load succeeds. All hooks have to stay above this return and the next, since
  // React needs the same ones in every render.
  if (error)
    return (
      <LoadFailure
        title={failureText(error, t("appCatalog.loadFailed", "加载应用目录失败"))}
        onRetry={() => void refetch()}
      />
    );
  if (!catalog) return <Spinner late />;
  const { apps, can_manage: canManage } = catalog;
  // The order here is the order of the filter's options. A category that isn't listed still
  // appears, behind these and under its bare id.
  const names = (["all", "data", "creation", "development", "intelligence", "tools"] as const).map((id) => ({
    id,
    name: t(`appCatalog.categories.${id}`),
  }));
  const shown = filterApps(apps, { category, search });

  // Runs one change and resolves only after the affected queries have been refreshed. `work`
  // returns the text for the success toast; `failed` is the fallback text for a failure.
  const attempt = async (work: () => Promise<string>, failed: string) => {
    try {
      toast.success(await work());
    } catch (failure) {
      toast.error(failureText(failure, failed));
      // Thrown on so that the caller can tell failure from success: the dialog receives a rejected
      // promise from `onConfirm`, while `install` drops it.
      throw failure;
    } finally {
      // Runs after a failure as well, because the server may have changed something before the
      // error. Each key is only a first part, so it matches the entries of all organisations.
      // Waiting here keeps the install button busy until the new list has arrived.
      await Promise.all(
        ["organization-apps", "space-app-settings"].map((key) =>
          queryClient.invalidateQueries({ queryKey: [key] }),
        ),
      );
    }
  };
  const install = async ({ id }: AppCatalogEntry) => {
    setBusyId(id);
    // The toast has already told of the failure. Without the catch the rejection would skip the
    // next step and leave the card busy.
    await attempt(
      async () => {
        await apiService.call(APP.INSTALL(organizationId, id), { method: "POST" });
        return t("appCatalog.installSuccess", "应用安装成功");
      },
      t("appCatalog.installFailed", "应用安装失败"),
    ).catch(() => undefined);
    setBusyId(null);
  };
  const uninstall = ({ id }: AppCatalogEntry) =>
    attempt(
      async () => {
        // The server answers with the number of spaces that lose the app, and the success text
        // names it.
        const { affected_spaces: count } = await apiService.call(APP.UNINSTALL(organizationId, id), {
          method: "DELETE",
        });
        return t("appCatalog.uninstallSuccess", { count });
      },
      t("appCatalog.uninstallFailed", "应用卸载失败"),
    );

  return (
    <div className="flex flex-col gap-3">
      {apps.length > FEW && (
        <div className="flex flex-wrap items-center gap-2">
          <Input
            className="w-60"
            value={search}
            type="search"
            icon={<Search size={14} />}
            placeholder={t("appCatalog.searchPlaceholder", "搜索应用...")}
            aria-label={t("appCatalog.searchPlaceholder", "搜索应用...")}
            onChange={({ target }) => setSearch(target.value)}
          />
          <SegmentedControl
            look="flat"
            aria-label={t("appCatalog.title", "应用市场")}
            value={category}
            onValueChange={setCategory}
            options={buildAppCategories(apps, names).map(({ id, name, count }) => ({
              value: id,
              label: `${name} ${count}`,
            }))}
          />
        </div>
      )}
      {shown.length === 0 && (
        <EmptyState
          title={t("appCatalog.noResults", "没有找到匹配的应用")}
          description={t("appCatalog.noResultsHint", "尝试调整搜索词或切换分类")}
        />
      )}
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(200px,100%),1fr))] gap-3">
        {shown.map((app) => (
          <AppCatalogCard
            key={app.id}
            app={app}
            canManage={canManage}
            isBusy={busyId === app.id}
            onInstall={() => void install(app)}
            onUninstall={() => setLeaving(app)}
          />
        ))}
      </ul>
      <ConfirmDialog
        open={leaving !== null}
        onOpenChange={(isOpen) => isOpen || setLeaving(null)}
        title={t("appCatalog.uninstallConfirmTitle", "确认卸载应用")}
        description={t("appCatalog.uninstallConfirmDesc")}
        confirmText={t("appCatalog.uninstallConfirm", "确认卸载")}
        cancelText={t("appCatalog.cancel", "取消")}
        variant="destructive"
        onConfirm={() => uninstall(leaving!)}
      />
    </div>
  );
}

interface AppCatalogCardProps {
  app: AppCatalogEntry;
  canManage: boolean;
  isBusy: boolean;
  onInstall: () => void;
  /**
   * Only asks for the removal: the panel opens the dialog, and the request goes out once that is
   * confirmed.
   */
  onUninstall: () => void;
}

/**
 * Draws one app and holds no state of its own. For an app that can be changed, `installed` decides
 * between the badge with the bin and the install button.
 */
function AppCatalogCard({ app, canManage, isBusy, onInstall, onUninstall }: AppCatalogCardProps) {
  const { t } = useTranslation("settings");
  const Icon = ICONS[app.icon] ?? Table2;
  // An order of 99 is an app that can be had, 100 one that is only announced.
  const isComing = app.order >= COMING_SOON_ORDER;
  // All three must hold. Otherwise the card has neither buttons nor the "installed" badge, even if
  // the app is in use.
  const canChange = !isComing && app.source === "marketplace" && app.installable;
  // whoever may not says why
  const explained = (button: React.ReactElement) =>
    canManage ? (
      button
    ) : (
      <Tooltip content={t("appCatalog.requiresAdmin", "需要管理员权限")}>
        <span>{button}</span>
      </Tooltip>
    );
  return (
    <li className={cx("flex flex-col gap-2 rounded-card border border-line p-3", isComing && "opacity-60")}>
      <div className="flex min-h-7 items-center gap-1">
        <Icon size={20} aria-hidden className="mr-auto text-muted" />
        {isComing && <Badge>{t("appCatalog.comingSoon", "即将推出")}</Badge>}
        {canChange && app.installed && (
          <>
            <Badge tone="success">{t("appCatalog.installed", "已安装")}</Badge>
            {explained(
              <IconButton
                size="small"
                label={t("appCatalog.uninstall", "卸载")}
                aria-description={app.name}
                disabled={!canManage}
                onClick={onUninstall}
              >
                <Trash2 size={14} />
              </IconButton>,
            )}
          </>
        )}
        {canChange &&
          !app.installed &&
          explained(
            <Button
              size="small"
              aria-description={app.name}
              disabled={!canManage}
              loading={isBusy}
              onClick={onInstall}
            >
              {isBusy ? t("appCatalog.installing", "安装中...") : t("appCatalog.install", "安装")}
            </Button>,
          )}
      </div>
      <div>
        <p className="truncate font-semibold">
          {app.name}
          {app.version && <span className="ml-1 text-sm font-normal text-faint">v{app.version}</span>}
        </p>
        <p className="line-clamp-3 text-sm text-muted">{app.description}</p>
      </div>
    </li>
  );
}
