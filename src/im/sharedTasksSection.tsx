/*
 * Shows the shares a person has received in a sidebar dock, where a press on a row opens the task.
 * The shares come from one query for the organization and are narrowed to those that may be
 * opened; a failed read adds a row that runs the query again.
 */
import { RotateCw } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useSessionShares } from "#src/chat/sessions/useSessionShares.ts";
import { SidebarDock } from "#src/ui/sidebarDock.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { openSharedTaskInIMWorkbench } from "./shares/openSharedTask.ts";

/** The tasks that colleagues share with the person. Nothing while nobody does. */
export function SharedTasksSection({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("kivchat");
  const { data, isError, refetch } = useSessionShares({ received: true, organization_id: organizationId });
  // Until the first answer there is no data, which counts as an empty list, so the dock stays away
  // while loading.
  const shares = data?.filter(({ actions }) => actions.can_open) ?? [];
  // An error keeps the dock even without shares, as the retry row needs a place. If older data is
  // still held, that row stands above the tasks.
  if (shares.length === 0 && !isError) return null;
  return (
    <SidebarDock
      label={t("sidebarSharedTasks.title", "协作任务")}
      count={shares.length > 0 && shares.length}
      foldedKey="shared-tasks-collapsed"
      data-testid="chat-sidebar-shared-tasks-section"
      className="max-h-[35%]"
    >
      {isError && (
        <SidebarRow
          label={t("sidebarSharedTasks.retry", "加载失败，点击重试")}
          leading={<RotateCw />}
          onClick={() => void refetch()}
        />
      )}
      {shares.map((share) => (
        <SidebarRow
          key={share.id}
          data-testid={`chat-sidebar-shared-task-${share.id}`}
          label={share.session_title || t("sessionShareTitleFallback", "未命名任务")}
          trailing={share.owner_display_name}
          onClick={() =>
            void openSharedTaskInIMWorkbench(share).then((isThere) => {
              // The opener's answer tells whether the task could be shown; only a failure needs
              // words.
              if (!isThere) toast.error(t("sessionShareLoadFailed", "加载共享任务失败"));
            })
          }
        />
      ))}
    </SidebarDock>
  );
}
