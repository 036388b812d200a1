/*
 * Draws the page of the automations in one of two forms: a single automation with its runs, or all
 * of them in the view the person has chosen. Which one it is follows from `openId` in the tracker
 * store, so opening and going back are changes of that store and not of local state. The
 * automations and the deleted ones come from two queries for the current organisation. Views,
 * details and actions are components of their own that receive the records from here.
 */
import { ArrowLeft, Columns3, LayoutList, List, ListTodo, Plus, Timer } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { DeletedAutomations, DeleteHistoryButton } from "./deletedAutomations.tsx";
import { TrackerDetail } from "./trackerDetail.tsx";
import { isDeleted, useDeletedTrackers, useTrackerTaskList } from "../trackers.ts";
import { TrackerStatusBadge } from "./trackerStatusBadge.tsx";
import { TrackerTaskRowActions } from "../views/trackerTaskRowActions.tsx";
import { createAutomation, openAutomations, setViewMode, useTrackerStore } from "../model/useTrackerStore.ts";
import { TrackerAgenda } from "../views/trackerAgenda.tsx";
import { TrackerKanban } from "../views/trackerKanban.tsx";
import { TrackerOverview } from "../views/trackerOverview.tsx";
import { TrackerTaskList } from "../views/trackerTaskList.tsx";

/**
 * The keys are the view modes of the store, so a new mode needs an entry here and an option in
 * `views` below.
 */
const VIEWS = {
  overview: TrackerOverview,
  list: TrackerTaskList,
  agenda: TrackerAgenda,
  kanban: TrackerKanban,
};

/** What agents do by themselves in this organisation, for the person who looks. */
export default function AutomationsPage() {
  const { t } = useTranslation("kivtracker");
  // Selects just the id, so that other changes to the organisation don't draw the page again.
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  // `trackers` is undefined until the first load succeeds. The code below relies on telling that
  // apart from an empty list.
  const { data: trackers, isError, refetch } = useTrackerTaskList(organizationId);
  // Until the deleted ones are loaded, or if that fails, they count as none, and their section
  // stays away without holding up the rest.
  const { data: deleted = [] } = useDeletedTrackers(organizationId);
  const { viewMode, openId } = useTrackerStore();
  // Deleted automations are searched too, since their history can still be opened. An id found in
  // neither list, for instance while both are loading or after its history was deleted, falls
  // through to the view of all.
  const opened = [...(trackers ?? []), ...deleted].find(({ id }) => id === openId);
  // A deleted automation has no status badge and no row actions here, only the button that deletes
  // its history. The `key` on the detail gives every automation a fresh component, so no state
  // carries over from the one opened before.
  if (opened)
    return (
      <>
        <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-3">
          <IconButton label={t("detail.back", "返回自动化列表")} onClick={() => openAutomations()}>
            <ArrowLeft size={16} />
          </IconButton>
          <h1 className="sr-only">{t("panel.header", "自动化")}</h1>
          <h2 className="min-w-0 truncate text-lg font-semibold">{opened.name}</h2>
          {!isDeleted(opened) && <TrackerStatusBadge status={opened.status} />}
          <span className="flex-1" />
          {isDeleted(opened) ? (
            <DeleteHistoryButton tracker={opened} />
          ) : (
            <TrackerTaskRowActions task={opened} onDeleted={openAutomations} />
          )}
        </header>
        <div className="min-h-0 flex-1 overflow-y-auto">
          <TrackerDetail key={opened.id} tracker={opened} />
        </div>
      </>
    );

  const View = VIEWS[viewMode];
  // Built while rendering because the labels depend on the language. `as const` keeps the values
  // as literal modes, which `setViewMode` asks for, instead of plain strings.
  const views = [
    { value: "overview", label: t("panel.overview", "概览"), icon: <LayoutList size={14} aria-hidden /> },
    { value: "list", label: t("panel.viewList", "列表"), icon: <List size={14} aria-hidden /> },
    { value: "agenda", label: t("panel.viewAgenda", "时间线"), icon: <ListTodo size={14} aria-hidden /> },
    { value: "kanban", label: t("panel.viewKanban", "看板"), icon: <Columns3 size={14} aria-hidden /> },
  ] as const;
  // Automations that are there come first: they stay on the page even if a later load fails.
  // Without them the middle shows the error with a retry, or the invitation to create one if the
  // list is truly empty, or nothing while it loads. The switch of views and the small create
  // button appear only beside a list that has entries. The deleted ones are listed in both cases,
  // so their history can be reached when no automation is left.
  return (
    <>
      <header className="flex h-10 shrink-0 items-center gap-4 border-b border-line pr-2 pl-5">
        <h1 className="truncate text-lg font-semibold">{t("panel.header", "自动化")}</h1>
        <span className="flex-1" />
        {Boolean(trackers?.length) && (
          <>
            <SegmentedControl
              aria-label={t("panel.view", "视图")}
              value={viewMode}
              onValueChange={setViewMode}
              options={views}
            />
            <Button
              variant="primary"
              size="small"
              icon={<Plus size={14} aria-hidden />}
              onClick={() => createAutomation()}
            >
              {t("panel.createAction", "新建")}
            </Button>
          </>
        )}
      </header>
      {trackers?.length ? (
        <div className="min-h-0 flex-1 overflow-auto">
          <div className="mx-auto flex max-w-[1120px] flex-col gap-5 px-5 py-6">
            <h2 className="sr-only">{views.find(({ value }) => value === viewMode)?.label}</h2>
            <View trackers={trackers} />
            <DeletedAutomations trackers={deleted} />
          </div>
        </div>
      ) : (
        <div className="flex min-h-0 flex-1 flex-col overflow-auto px-5 py-6">
          <div className="m-auto">
            {isError ? (
              <EmptyState
                title={t("home.loadFailed", "加载失败")}
                action={<Button onClick={() => void refetch()}>{t("chatSidebar.runsRetry", "重试")}</Button>}
              />
            ) : (
              trackers && (
                <EmptyState
                  icon={<Timer size={28} strokeWidth={1.5} aria-hidden />}
                  title={t("panel.emptyTitle", "还没有自动化任务")}
                  description={t(
                    "panel.emptyDescription",
                    "告诉 Agent「每天早上检查合并请求」，或自己填写任务",
                  )}
                  action={
                    <Button variant="primary" onClick={() => createAutomation()}>
                      {t("panel.createFirst", "创建第一个自动化任务")}
                    </Button>
                  }
                />
              )
            )}
          </div>
          <DeletedAutomations trackers={deleted} />
        </div>
      )}
    </>
  );
}
