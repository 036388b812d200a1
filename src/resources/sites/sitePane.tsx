import { useQuery } from "@tanstack/react-query";
import { ExternalLink, FolderOpen, Globe, Settings2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { SITE, SITE_INDEX, type SiteRecord } from "#protocol/api/site.ts";
import { norvane } from "#src/bridge/host.ts";
import { openFolderTab } from "#src/code/folderTabs.ts";
import { ForeignFrame } from "#src/files/foreignFrame.tsx";
import { apiService } from "#src/services/api.ts";
import { IS_BACKEND_HERE } from "#src/services/apiConfig.ts";
import { failureText } from "#src/services/failureText.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { UnopenedResource } from "#src/sharing/unopenedResource.tsx";
import { type TabContext } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toastFailureWithReason } from "#src/ui/failureToast.ts";
import { toast } from "#src/ui/toast.tsx";
import { publishSite } from "./publishSite.ts";
import { SiteAccessPassword } from "./siteAccessPassword.tsx";
import { useSitePreview } from "./useSitePreview.ts";

/** A site as it is in its folder, and what others see of it. */
export function KivSitePaneHost({ siteId, context }: { siteId: string; context: TabContext }) {
  const { t } = useTranslation("kivsite");
  const {
    data: site,
    error,
    refetch,
  } = useQuery({
    queryKey: ["site", siteId],
    queryFn: () => apiService.call(SITE.DETAIL(siteId)),
  });
  if (error)
    return (
      <UnopenedResource
        type="kivsite"
        id={siteId}
        title={failureText(error, t("pane.unavailable", "无法打开站点"))}
        onRetry={() => void refetch()}
      />
    );
  if (!site) return <Spinner late className="m-auto" />;
  return <SitePane site={site} context={context} />;
}

function SitePane({ site, context }: { site: SiteRecord; context: TabContext }) {
  const { t } = useTranslation("kivsite");
  const { id, name, folder, space_id, organization_id, url, is_archived } = site;
  const workFolder = useSpaceStore(() => resolveSpaceWorkingDir(space_id));
  const root = workFolder && `${workFolder}/${folder}`;
  const preview = useSitePreview(root, organization_id);
  const [isPublishing, setPublishing] = useState(false);
  const rename = useInlineEdit();
  const saveName = async (next: string) => {
    try {
      const renamed = await apiService.call(SITE.UPDATE(id), { method: "PATCH", body: { name: next } });
      queryClient.setQueryData(["site", id], renamed);
      void queryClient.invalidateQueries({ queryKey: ["sites"] });
      useSpaceContextTabsStore.getState().syncOpenResourceTabTitle({ type: "kivsite", id, title: next });
    } catch (error) {
      toastFailureWithReason(error, t("settings.updateFailed", "设置失败"));
      throw error;
    }
  };
  const publish = async () => {
    setPublishing(true);
    try {
      queryClient.setQueryData(["site", id], await publishSite(site, root!));
      toast.success(t("pane.published", "站点已发布"));
    } catch (error) {
      toastFailureWithReason(error, t("pane.publishFailed", "发布失败"));
    }
    setPublishing(false);
  };
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div className="flex h-10 shrink-0 items-center gap-1 border-b border-line px-2">
        {rename.isActive ? (
          <input
            {...rename.getInputProps(saveName)}
            aria-label={t("dialog.siteName", "站点名称")}
            maxLength={200}
            className="h-7 w-48 rounded-control border border-line bg-surface px-1.5 font-semibold"
          />
        ) : (
          <button
            type="button"
            title={name}
            disabled={is_archived}
            className="min-w-0 truncate px-1 font-semibold"
            onClick={() => rename.start(name, id)}
          >
            {name}
          </button>
        )}
        <span className="flex-1" />
        {url && (
          <>
            <CopyButton text={url} label={t("pane.copyLink", "复制链接")} />
            <IconButton
              label={t("pane.openPublished", "打开已发布的站点")}
              onClick={() => void norvane()?.openExternal?.(url)}
            >
              <ExternalLink size={16} />
            </IconButton>
          </>
        )}
        {root && (
          <IconButton
            label={t("pane.openFolder", "打开文件夹")}
            onClick={() => openFolderTab(root, context, `${root}/${SITE_INDEX}`)}
          >
            <FolderOpen size={16} />
          </IconButton>
        )}
        <SiteSettings site={site} />
        <Button
          variant="primary"
          loading={isPublishing}
          disabled={!root || is_archived}
          onClick={() => void publish()}
        >
          {url ? t("pane.publishAgain", "更新发布") : t("pane.publish", "发布")}
        </Button>
      </div>
      {!root ? (
        <EmptyState
          className="m-auto"
          icon={<Globe />}
          title={t("pane.elsewhere", "站点文件在另一台设备上")}
        />
      ) : preview ? (
        <ForeignFrame
          key={preview.revision}
          kind="web"
          html={preview.html}
          title={name}
          site={{ key: preview.key, path: SITE_INDEX }}
          className="flex-1"
        />
      ) : (
        preview === null && (
          <EmptyState
            className="m-auto"
            icon={<Globe />}
            title={t("pane.noPage", "站点文件夹中没有 index.html")}
            description={root}
          />
        )
      )}
    </div>
  );
}

function SiteSettings({ site }: { site: SiteRecord }) {
  const { t } = useTranslation("kivsite");
  const { id, name, url, is_archived, password_protected } = site;
  const [isAsking, setAsking] = useState(false);
  const refresh = () => void queryClient.invalidateQueries({ queryKey: ["site", id] });
  const attempt = async (change: Promise<unknown>) => {
    try {
      await change;
      refresh();
    } catch (error) {
      toastFailureWithReason(error, t("settings.updateFailed", "设置失败"));
    }
  };
  const archive = (next: boolean) =>
    attempt(apiService.call(SITE.UPDATE(id), { method: "PATCH", body: { is_archived: next } }));
  const remove = async () => {
    try {
      await apiService.call(SITE.DELETE(id), { method: "DELETE" });
    } catch (error) {
      toastFailureWithReason(error, t("settings.deleteFailed", "删除失败"));
      throw error;
    }
    void queryClient.invalidateQueries({ queryKey: ["sites"] });
    useSpaceContextTabsStore.getState().closeResourceTabEverywhere("kivsite", id);
  };
  return (
    <>
      <Popover>
        <PopoverTrigger>
          <IconButton label={t("settings.title", "站点设置")}>
            <Settings2 size={16} />
          </IconButton>
        </PopoverTrigger>
        <PopoverContent align="end" className="flex w-80 flex-col gap-4 p-3">
          <SiteAccessPassword
            siteId={id}
            passwordProtected={password_protected}
            isArchived={is_archived}
            onUpdate={refresh}
          />
          {url && IS_BACKEND_HERE && (
            <p className="text-sm text-muted">
              {t("settings.onlyHere", "Norvane 只在这台电脑上运行，已发布的站点在其他电脑上无法打开。")}
            </p>
          )}
          <div className="flex flex-wrap gap-2">
            {url && (
              <Button
                size="small"
                disabled={is_archived}
                onClick={() => void attempt(apiService.call(SITE.UNPUBLISH(id), { method: "POST" }))}
              >
                {t("settings.unpublish", "取消发布")}
              </Button>
            )}
            <Button size="small" onClick={() => void archive(!is_archived)}>
              {is_archived ? t("settings.unarchive", "取消归档") : t("settings.archive", "归档")}
            </Button>
            <Button size="small" variant="danger" onClick={() => setAsking(true)}>
              {t("settings.delete", "删除")}
            </Button>
          </div>
        </PopoverContent>
      </Popover>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={t("settings.deleteTitle", "删除站点「{{name}}」？", { name })}
        description={t("settings.deleteHint", "已发布的站点将无法打开，文件夹中的文件会保留。")}
        confirmText={t("settings.delete", "删除")}
        variant="destructive"
        onConfirm={remove}
      />
    </>
  );
}
