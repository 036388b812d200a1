/*
 * Supplies two pieces of the sidebar: the list of an organisation's projects, and the
 * conversations within one project. Choosing a project goes through openProject in both, so what
 * is selected lives in the shared store and not here. The second piece also begins new
 * conversations, for which the project's workspace has to be ready first.
 */
import { Layers, LogOut, Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { openDraftConversation } from "#src/chat/sessions/newTask.ts";
import { ProjectSessionList } from "#src/chat/sessions/sessionList.tsx";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { ensureProjectWorkspace } from "#src/spaces/projectWorkspaces.ts";
import { openProject } from "#src/spaces/useProjectStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { SidebarHeading, SidebarNote, SidebarRow } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { CreateProjectDialog } from "./createProjectDialog.tsx";
import { useProjects } from "./projectGallery.tsx";
import { useProjectTaskStore } from "./tasks/useProjectTaskStore.ts";

/** All projects of the organisation, by name. */
export function ProjectSidebarSection({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("project");
  const projects = useProjects(organizationId);
  // The dialog is mounted only while this is true, so what was typed into it and dropped doesn't
  // come back at the next opening.
  const [isCreating, setIsCreating] = useState(false);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
      <SidebarHeading
        actions={
          <IconButton
            size="small"
            label={t("createProjectDialog.title", "新建 Project")}
            onClick={() => setIsCreating(true)}
          >
            <Plus size={14} />
          </IconButton>
        }
      >
        {t("sidebar:rail.domains.projects", "协作")}
      </SidebarHeading>
      {projects.length === 0 && <SidebarNote>{t("gallery.empty", "还没有 Project")}</SidebarNote>}
      {projects.map(({ id, name }) => (
        <SidebarRow key={id} label={name} leading={<Layers />} onClick={() => openProject(id)} />
      ))}
      {isCreating && <CreateProjectDialog onClose={() => setIsCreating(false)} />}
    </div>
  );
}

/**
 * The caller decides where leaving leads; the component just calls onLeave and changes no
 * selection itself.
 */
interface ProjectConversationsProps {
  project: ProjectRecord;
  /** Leads to the other projects, or to the person's own tasks. */
  onLeave: () => void;
}

/** The person's conversations with agents in one project, by the tasks on which these work. */
export function ProjectConversations({ project, onLeave }: ProjectConversationsProps) {
  const { t } = useTranslation("project");
  const tasks = useProjectTaskStore((state) => state.getTasks(project.id));
  // The project's row is marked as active whenever the main area shows something other than the
  // agent tab.
  const isOnPage = useMainNavStore((state) => state.currentTab !== "agent");
  const leave = t("session.leave", "关闭 {{name}}", { name: project.name });
  // The order matters: the workspace is awaited before the tab changes and the draft opens. If it
  // fails, the person stays where they were and sees the message. The catch also keeps the
  // rejection from going unhandled, as the button drops the promise with void.
  const begin = async () => {
    try {
      await ensureProjectWorkspace(project);
      // getState reads the store at the moment of the click, without subscribing the component to
      // the action.
      useMainNavStore.getState().setCurrentTab("agent");
      openDraftConversation(project.id);
    } catch (error) {
      toast.error((error as Error).message);
    }
  };
  return (
    <>
      <div className="flex items-center gap-1 px-2 pt-1">
        <div className="min-w-0 flex-1">
          <SidebarRow
            heading
            active={isOnPage}
            label={project.name}
            leading={<Layers />}
            onClick={() => openProject(project.id)}
          />
        </div>
        <IconButton size="small" label={leave} onClick={onLeave}>
          <LogOut size={14} />
        </IconButton>
      </div>
      <ProjectSessionList
        project={project}
        tasks={tasks}
        className="flex-1"
        actions={
          <IconButton size="small" label={t("session.new", "新建对话")} onClick={() => void begin()}>
            <Plus size={14} />
          </IconButton>
        }
      />
    </>
  );
}
