/*
 * Lists the app center's snapshot, one row per app, with the actions that its status allows. The
 * panel connects to the store and asks for a refresh when it mounts. Each row looks up its running
 * action and its last error in the same store by the app's id. Rows send actions off through
 * `runAppAction` and keep no state themselves, so what they show follows the store.
 */
import { AppWindow, RefreshCw } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { AppCenterItem } from "#protocol/host/appCenter.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { tabScopeKeyOf } from "#src/shell/conversationScopes.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { openLocalApp } from "../openLocalApp.ts";
import { formatAppPackageSize } from "./packageSize.ts";
import {
  type AppCenterAction,
  connectAppCenter,
  markAppsSeen,
  refreshAppCenter,
  runAppAction,
  useAppCenterStore,
} from "./useAppCenterStore.ts";

/** Apps for this computer: what there is, what is new, and what can be opened. */
export function AppCenterPanel() {
  const { t } = useTranslation("settings");
  const { snapshot, loaded, loading, error, seenAppIds } = useAppCenterStore();
  useEffect(() => {
    // Connected before the refresh is asked for, so that the connection already stands when its
    // results come in.
    const release = connectAppCenter();
    void refreshAppCenter();
    // Apps are marked as seen on leaving, not on arrival: `isNew` reads `seenAppIds` in every
    // render, so marking them at the start would take the badges away before anybody could read
    // them.
    return () => {
      markAppsSeen();
      release();
    };
  }, []);
  const { items, refreshing, catalogError } = snapshot;
  // An installed app is never new, even if its id hasn't been seen, and neither is one that is
  // only announced.
  const isNew = ({ app, status, installedVersion }: AppCenterItem) =>
    status !== "coming-soon" && !installedVersion && !seenAppIds.includes(app.id);
  // Two sources: the store's own loading and the refresh that the snapshot reports. Either one
  // keeps the button spinning.
  const isBusy = loading || refreshing;
  // The store's own error goes before the catalogue's. The notice stands above the list and
  // doesn't replace it, so the items known so far stay usable.
  const problem = error ?? catalogError;
  const counts = [
    t("appCenter.count", "{{count}} 个应用", { count: items.length }),
    t("appCenter.updates", "{{count}} 个更新", {
      count: items.filter(({ status }) => status === "update-available").length,
    }),
    t("appCenter.newApps", "{{count}} 个新应用", { count: items.filter(isNew).length }),
  ];
  return (
    <div data-testid="app-center-panel" className="flex flex-col gap-3">
      {problem && (
        <StatusNotice
          tone="warning"
          title={t("appCenter.catalogFailed", "无法更新应用目录，显示上次可用的内容")}
          description={problem}
        />
      )}
      <ListCard
        title={t("appCenter.title", "应用中心")}
        aside={counts.join(" · ")}
        action={
          <Button
            size="small"
            variant="quiet"
            loading={isBusy}
            icon={<RefreshCw size={14} />}
            onClick={() => void refreshAppCenter()}
          >
            {isBusy ? t("appCenter.refreshing", "正在刷新") : t("appCenter.check", "检查更新")}
          </Button>
        }
      >
        {items.map((item) => (
          <AppRow key={item.app.id} item={item} isNew={isNew(item)} />
        ))}
        {items.length === 0 && (
          <li className="flex items-center gap-2 p-4 text-muted">
            {loaded ? t("appCenter.empty", "暂无可用应用。稍后点击“检查更新”重试。") : <Spinner />}
          </li>
        )}
      </ListCard>
    </div>
  );
}

/**
 * The buttons follow from the status and the installed version. An app with version 1.0 installed
 * and the status "error" gets both "uninstall" and the install action, which is then labelled as
 * an update. With nothing installed, the same action is labelled as an install.
 */
function AppRow({ item, isNew }: { item: AppCenterItem; isNew: boolean }) {
  const { t } = useTranslation("settings");
  const { app, status, installedVersion, canOpen } = item;
  const { id, name, description, version, size, source } = app;
  // Names the action that is running for this app, which decides whether the uninstall or the
  // install button spins.
  const pending = useAppCenterStore((state) => state.pending[id]);
  const error = useAppCenterStore((state) => state.actionErrors[id]);
  // Here the word means that the app is on its way to this computer, not that it is announced as
  // in the catalogue's cards. Meanwhile "cancel" takes the place of all other buttons.
  const isComing = status === "downloading" || status === "installing";
  // The rejection is dropped because the row shows its message from `actionErrors`. Without the
  // catch it would surface as an unhandled rejection.
  const act = (action: AppCenterAction) => void runAppAction(action, id).catch(() => undefined);
  // Reads the stores at the moment of the click, so the app opens in the space and session that
  // are current then, and the row needn't subscribe to them.
  const open = () => {
    const { selectedSpace } = useSpaceStore.getState();
    // The scope's key is made from the space's id, so without a space there is nowhere to open the
    // app.
    if (!selectedSpace) return;
    useMainNavStore.getState().setCurrentTab("agent");
    openLocalApp(tabScopeKeyOf(selectedSpace.id, useChatStore.getState().currentSessionId), app);
  };
  // The installed version goes before the offered one: with 1.0 installed and 1.1 on offer, the
  // row says 1.0. A size of zero has no text, so the label for an unpublished package stands in
  // its place.
  const facts = [
    installedVersion ?? version,
    formatAppPackageSize(size) ?? t("appCenter.noPackage", "待发布"),
    source,
  ];
  return (
    <li data-app-center-id={id} className="flex items-center gap-3 px-4 py-2.5">
      <AppWindow size={20} aria-hidden className="shrink-0 text-muted" />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2">
          <span className="truncate font-semibold">{name}</span>
          {isNew && <Badge tone="accent">{t("appCenter.isNew", "新")}</Badge>}
          {status !== "installed" && status !== "not-installed" && (
            <Badge tone={status === "error" ? "danger" : "muted"}>{t(`appCenter.status.${status}`)}</Badge>
          )}
        </p>
        {description && <p className="truncate text-muted">{description}</p>}
        <p className="truncate text-sm text-faint">{facts.join(" · ")}</p>
        {error && (
          <p role="alert" className="text-sm text-danger">
            {error}
          </p>
        )}
      </div>
      {isComing ? (
        <Button size="small" aria-description={name} onClick={() => act("cancel")}>
          {t("appCatalog.cancel", "取消")}
        </Button>
      ) : (
        <>
          {installedVersion && (
            <Button
              size="small"
              variant="quiet"
              aria-description={name}
              loading={pending === "uninstall"}
              onClick={() => act("uninstall")}
            >
              {t("appCatalog.uninstall", "卸载")}
            </Button>
          )}
          {(!installedVersion || status === "update-available" || status === "error") && (
            <Button
              size="small"
              aria-description={name}
              loading={pending === "install"}
              onClick={() => act("install")}
            >
              {installedVersion
                ? t("pluginMarketplace.updateAction", "更新")
                : t("appCatalog.install", "安装")}
            </Button>
          )}
          {canOpen && (
            <Button size="small" aria-description={name} onClick={open}>
              {t("appCenter.open", "打开")}
            </Button>
          )}
        </>
      )}
    </li>
  );
}
