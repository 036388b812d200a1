import { ChevronDown, RotateCw } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useSessionShares } from "#src/chat/sessions/useSessionShares.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { cx } from "#src/ui/className.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { openSharedTaskInIMWorkbench } from "./shares/openSharedTask.ts";

const COLLAPSED = "shared-tasks-collapsed";

/** The tasks that colleagues share with the person. Nothing while nobody does. */
export function SharedTasksSection({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("kivchat");
  const { data, isError, refetch } = useSessionShares({ received: true, organization_id: organizationId });
  const [isOpen, setOpen] = useState(() => readFromWindow(COLLAPSED) !== true);
  const shares = data?.filter(({ actions }) => actions.can_open) ?? [];
  if (shares.length === 0 && !isError) return null;
  return (
    <section
      aria-label={t("sidebarSharedTasks.title", "协作任务")}
      data-testid="chat-sidebar-shared-tasks-section"
      className="flex max-h-[35%] shrink-0 flex-col px-2 pt-1 pb-2"
    >
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => {
          setOpen(!isOpen);
          keepInWindow(COLLAPSED, isOpen);
        }}
        className="flex h-7 shrink-0 items-center gap-1 rounded-control px-2 text-left text-xs font-semibold text-muted hover:bg-hover"
      >
        {t("sidebarSharedTasks.title", "协作任务")}
        <span className="flex-1 tabular-nums">{shares.length > 0 && shares.length}</span>
        <ChevronDown
          size={14}
          aria-hidden
          className={cx("transition-[rotate] duration-(--motion-fast)", !isOpen && "rotate-180")}
        />
      </button>
      {isOpen && (
        <div className="min-h-0 overflow-y-auto">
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
                  if (!isThere) toast.error(t("sessionShareLoadFailed", "加载共享任务失败"));
                })
              }
            />
          ))}
        </div>
      )}
    </section>
  );
}
