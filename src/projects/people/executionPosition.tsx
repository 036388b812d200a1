/*
 * Shows which workspace the person's agents use for a project, or offers to prepare one. Whether a
 * workspace exists is read from the space store, and that decides between the folder line with a
 * settings button and the hint with a prepare button. Preparing reports its outcome by toast; the
 * card itself changes when the store yields a workspace.
 */
import { Folder } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { ensureProjectWorkspace } from "#src/spaces/projectWorkspaces.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { useSpaceStore, workplaceOf } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { TitledCard } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";

/** Where the person's own agents work for the project. */
export function DefaultExecutionPosition({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation("project");
  const workspace = useSpaceStore(({ spaces }) => workplaceOf(spaces, project.id));
  const { isRemoteViewer, controlDeviceName: device } = useRemoteViewerState(project.id);
  // Parts of the line below the name, joined with a dot. A remote viewer with a known device name
  // gets the device text and then the folder; otherwise the first part is false or empty and
  // filter drops it, so no stray separator appears. An empty working_dir falls back to the text
  // for a missing folder, as undefined does.
  const place = [
    isRemoteViewer && device && t("space:profilePane.previewHints.workingDirRemoteWithDevice", { device }),
    workspace?.working_dir || t("execution.noFolder", "尚未设置 Agent 工作目录"),
  ].filter(Boolean);
  const [isPreparing, setIsPreparing] = useState(false);
  // The workspace isn't taken from the call's result; workspace above comes from the store
  // subscription.
  const prepare = async () => {
    setIsPreparing(true);
    try {
      await ensureProjectWorkspace(project);
      toast.success(t("execution.ready", "默认执行位置已就绪"));
    } catch (error) {
      toast({
        title: t("execution.failed", "执行位置准备失败"),
        description: (error as Error).message,
        variant: "destructive",
      });
    }
    // Reached after success and failure alike, since the catch doesn't throw on. A failed attempt
    // can therefore be repeated.
    setIsPreparing(false);
  };
  return (
    <TitledCard title={t("execution.title", "我的默认执行位置")}>
      <div className="flex items-center gap-3 px-4 py-3">
        <Folder size={16} aria-hidden className="shrink-0 text-muted" />
        <div className="min-w-0 flex-1">
          <div className="truncate font-semibold">
            {workspace ? workspace.name : t("execution.none", "尚未准备默认执行位置")}
          </div>
          <div className={cx("text-sm text-muted", workspace && "truncate")} title={workspace?.working_dir}>
            {workspace
              ? place.join(" · ")
              : t(
                  "execution.noneHint",
                  "这只为你准备个人执行现场，不会创建项目专属 Agent，也不会共享本地目录。",
                )}
          </div>
        </div>
        {workspace ? (
          <Button onClick={() => useAgentSettingsSheetStore.getState().open("working-dir", workspace.id)}>
            {t("execution.settings", "设置…")}
          </Button>
        ) : (
          <Button loading={isPreparing} onClick={() => void prepare()}>
            {t("execution.prepare", "准备默认执行位置")}
          </Button>
        )}
      </div>
      <p className="border-t border-line px-4 py-2 text-sm text-muted">
        {t(
          "execution.hint",
          "任务由你接住后，再选择自己可控的 Agent 执行；其他成员只能看到与任务相关的状态和记录。",
        )}
      </p>
    </TitledCard>
  );
}
