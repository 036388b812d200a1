/*
 * Shows one project as a header, a strip of tabs and a single panel beneath them. The shared
 * project store holds the chosen tab and the open task: clicks in the header and the strip write
 * there, and the panel renders from it. Settings are a further value of the same tab field,
 * reached by the gear and kept out of the tab list, so the strip then has no active tab. The error
 * boundary is keyed by project and tab, so a change of either mounts the content afresh and clears
 * an earlier failure.
 */
import { ArrowLeft, Settings2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { registeredProjectTabs } from "#src/shell/projectTabs.ts";
import {
  leaveProject,
  PROJECT_OVERVIEW,
  PROJECT_TASKS,
  useProjectStore,
} from "#src/spaces/useProjectStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { FLAT_TAB } from "#src/ui/tabLooks.ts";
import { Tag } from "#src/ui/tag.tsx";
import { ProjectActivityTab } from "./activity/activityTab.tsx";
import { ProjectAssetsTab } from "./assets/assetsTab.tsx";
import { ProjectOverviewTab } from "./overviewTab.tsx";
import { ProjectMembersTab } from "./people/membersTab.tsx";
import { useSpaceOnlineMembers } from "./people/useSpaceOnlineMembers.ts";
import { ProjectSettings } from "./settings/projectSettings.tsx";
import { ProjectTaskBoard } from "./tasks/taskBoard.tsx";
import { TaskPage } from "./tasks/taskPage.tsx";
import { useProjectTaskTracking } from "./tasks/useProjectTaskTracking.ts";

/** The name of the settings, which aren't among the tabs: the button at the end of the line above leads there. */
const SETTINGS = "settings";
/**
 * The tabs share one panel element, so their aria-controls carry this same id, and the content
 * inside it changes instead.
 */
const PANEL_ID = "project-workspace-panel";
/**
 * Ties a tab button to the panel's aria-labelledby; both must build the id here, or the panel
 * loses its accessible name.
 */
const tabIdOf = (id: string) => `project-tab-${id}`;

interface ProjectWorkspacePanelProps {
  project: ProjectRecord;
  isInSight: boolean;
}

/**
 * What the strip needs of a tab: the label is already translated, and order serves the sorting
 * alone. A registered tab's Page is left out, and Content looks it up again by id.
 */
interface ShownTab {
  id: string;
  order: number;
  label: string;
}

/** One project: what waits for the person in it, its tasks, what is said, made and done, and who belongs to it. */
export function ProjectWorkspacePanel({ project, isInSight }: ProjectWorkspacePanelProps) {
  const { t, i18n } = useTranslation("project");
  // Hooks must run on each render, so being out of sight is told by passing null rather than by
  // skipping the call.
  useProjectTaskTracking(isInSight ? project.id : null);
  const { onlineUserIds } = useSpaceOnlineMembers(project.id, isInSight);
  // The selector picks just the name, so other changes to the organisation don't render the panel
  // again. Until the organisation is found the name is undefined, and the empty span still pushes
  // the buttons to the right.
  const organizationName = useOrganizationStore(
    (state) => state.organizations.find(({ id }) => id === project.organization_id)?.name,
  );
  const tab = useProjectStore((state) => state.tab);
  // Registered tabs are mixed in by order, not appended: one with order 30 would stand between
  // tasks (20) and assets (40). The built-in labels use this component's namespace, the registered
  // ones are keys resolved through the general i18n.t.
  const tabs: ShownTab[] = [
    { id: PROJECT_OVERVIEW, order: 10, label: t("navigation.overview", "概况") },
    { id: PROJECT_TASKS, order: 20, label: t("navigation.tasks", "任务") },
    { id: "assets", order: 40, label: t("navigation.assets", "资产") },
    { id: "activity", order: 50, label: t("navigation.activity", "动态") },
    { id: "members", order: 60, label: t("navigation.members", "成员与执行") },
    ...registeredProjectTabs().map(({ id, order, label }) => ({ id, order, label: i18n.t(label) })),
  ].sort((one, other) => one.order - other.order);
  const isInSettings = tab === SETTINGS;
  // An id that matches no tab falls back to the first in order, so the panel has something to
  // show. The settings id falls back too, which is why isInSettings is asked before active is
  // used.
  const active = tabs.find(({ id }) => id === tab) ?? tabs[0]!;
  // Clearing taskId along with the tab means that pressing the tasks tab while a task is open
  // leads back to the board.
  const show = (id: string) => useProjectStore.setState({ tab: id, taskId: null });
  return (
    <>
      <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-2">
        <IconButton label={t("gallery.all", "全部 Project")} onClick={leaveProject}>
          <ArrowLeft size={16} />
        </IconButton>
        <h2 className="truncate text-lg font-semibold">{project.name}</h2>
        <span className="min-w-0 flex-1 truncate text-muted">{organizationName}</span>
        {project.is_archived && <Tag>{t("others.archived", "已归档")}</Tag>}
        {onlineUserIds.length > 0 && (
          <span className="flex shrink-0 items-center gap-2 text-muted">
            <span aria-hidden className="size-2 rounded-full bg-success" />
            {t("members.here", "{{count}} 人在线", { count: onlineUserIds.length })}
          </span>
        )}
        <IconButton
          label={t("settings.title", "Project 设置")}
          pressed={isInSettings}
          onClick={() => show(isInSettings ? PROJECT_OVERVIEW : SETTINGS)}
        >
          <Settings2 size={16} />
        </IconButton>
      </header>
      <ProjectTabStrip tabs={tabs} activeId={isInSettings ? null : active.id} onShow={show} />
      <div
        id={PANEL_ID}
        role="tabpanel"
        aria-labelledby={isInSettings ? undefined : tabIdOf(active.id)}
        aria-label={isInSettings ? t("settings.title", "Project 设置") : undefined}
        className="flex min-h-0 flex-1 flex-col"
      >
        <ErrorBoundary key={`${project.id}/${tab}`} variant="region">
          <LateParts>
            <Content id={isInSettings ? SETTINGS : active.id} project={project} isInSight={isInSight} />
          </LateParts>
        </ErrorBoundary>
      </div>
    </>
  );
}

/**
 * Chooses the page for an id that the panel has already resolved: the settings, or a tab that was
 * in the list. Built-in ids are matched first, so a registered tab with the same id would not get
 * its own Page shown.
 */
function Content({ id, project, isInSight }: ProjectWorkspacePanelProps & { id: string }) {
  // Read here and not in the panel, so opening or closing a task renders the content without the
  // header and the strip.
  const taskId = useProjectStore((state) => state.taskId);
  switch (id) {
    case PROJECT_OVERVIEW:
      return <ProjectOverviewTab project={project} />;
    case PROJECT_TASKS:
      // The task page and the board share one tab. Since taskId isn't part of the boundary's key,
      // moving between them doesn't reset the boundary.
      return taskId ? <TaskPage project={project} taskId={taskId} /> : <ProjectTaskBoard project={project} />;
    case "assets":
      return <ProjectAssetsTab project={project} isInSight={isInSight} />;
    case "activity":
      return <ProjectActivityTab project={project} />;
    case "members":
      return <ProjectMembersTab project={project} />;
    case SETTINGS:
      return <ProjectSettings project={project} />;
  }
  // The capital letter matters: JSX takes a lowercase name for an HTML element. If the tab is no
  // longer registered, Page is undefined and nothing is rendered. A registered page gets the
  // project's id, not its record.
  const Page = registeredProjectTabs().find((tab) => tab.id === id)?.Page;
  return Page && <Page projectId={project.id} isInSight={isInSight} />;
}

/**
 * activeId is null while the settings are open. Focus alone then shows nothing, so tabbing through
 * the strip doesn't throw the person out of the settings; a click still does.
 */
interface ProjectTabStripProps {
  tabs: readonly ShownTab[];
  activeId: string | null;
  onShow: (id: string) => void;
}

/** The arrow keys show the next one at once. */
function ProjectTabStrip({ tabs, activeId, onShow }: ProjectTabStripProps) {
  const { t } = useTranslation("project");
  return (
    <div
      role="tablist"
      tabIndex={-1}
      aria-label={t("navigation.label", "Project 功能导航")}
      onKeyDown={(event) => moveFocusByArrows(event, "[role=tab]")}
      className="flex h-10 shrink-0 items-center gap-0.5 overflow-x-auto border-b border-line px-3 outline-none [scrollbar-width:none]"
    >
      {tabs.map(({ id, label }) => {
        const isActive = id === activeId;
        // Keeps one tab within reach of the Tab key, and the arrows move on from there. With
        // activeId "assets" that is the assets tab; with null it is the first one, as otherwise
        // the keyboard couldn't enter the strip.
        const isStop = isActive || (activeId === null && id === tabs[0]!.id);
        return (
          <button
            key={id}
            id={tabIdOf(id)}
            type="button"
            role="tab"
            aria-selected={isActive}
            aria-controls={PANEL_ID}
            tabIndex={isStop ? 0 : -1}
            onFocus={() => !isActive && activeId !== null && onShow(id)}
            onClick={() => onShow(id)}
            data-state={isActive ? "active" : undefined}
            className={FLAT_TAB}
          >
            {label}
          </button>
        );
      })}
    </div>
  );
}
