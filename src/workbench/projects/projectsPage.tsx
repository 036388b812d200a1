/*
 * Shows the projects of the current organisation in two places at once, a sidebar column and the
 * stage, and both follow the same selected id. Without a matching project they show the section of
 * all projects and the gallery; with one, its conversations and its page. While the spaces aren't
 * loaded yet, the stage shows a spinner. The project's page is keyed by its id, so changing
 * projects unmounts the old one, and that is when it is checked whether the project still exists.
 */
import { Layers } from "lucide-react";
import { Activity, useEffect, useEffectEvent } from "react";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { ProjectGallery } from "#src/projects/projectGallery.tsx";
import { ProjectConversations, ProjectSidebarSection } from "#src/projects/projectsSidebar.tsx";
import { ProjectWorkspacePanel } from "#src/projects/projectWorkspacePanel.tsx";
import { projectScopeKey } from "#src/projects/scope.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { leaveProject, tellProjectGone, useProjectStore } from "#src/spaces/useProjectStore.ts";
import { isProject, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { CanvasSheet } from "../canvas/canvasSheet.tsx";
import { useTabKeys } from "../canvas/useTabKeys.tsx";
import { SidebarColumn } from "../layout/sidebarColumn.tsx";
import { Stage } from "../layout/stage.tsx";
import { SHEET } from "../tasks/sheets.tsx";

/** What people work on together: all projects of the organisation, or one of them. */
export default function ProjectsPage({ isInSight }: { isInSight: boolean }) {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const selectedId = useProjectStore((state) => state.selectedProjectId);
  // Undefined as well when the selected id isn't among the spaces, which leads to the gallery. The
  // selector returns the record itself, which stays the same between store changes; the filtered
  // array would be a new value each time.
  const project = useSpaceStore((state) =>
    state.spaces.filter(isProject).find(({ id }) => id === selectedId),
  );
  // after a reload the projects come a moment later
  const isKnown = useSpaceStore(
    ({ loadedOrganizationIds, loadErrorByOrganizationId }) =>
      organizationId !== null &&
      (loadedOrganizationIds.includes(organizationId) || organizationId in loadErrorByOrganizationId),
  );
  // Stands after the hooks, which have to run in the same order on every render.
  if (!organizationId) return null;
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>
        <SidebarColumn>
          {project ? (
            <ProjectConversations key={project.id} project={project} onLeave={leaveProject} />
          ) : (
            isKnown && <ProjectSidebarSection organizationId={organizationId} />
          )}
        </SidebarColumn>
      </Activity>
      <Stage isInSight={isInSight}>
        <section className={cx(SHEET, "flex-1")}>
          {!isKnown ? (
            <Spinner late className="m-auto" />
          ) : project ? (
            <Project key={project.id} project={project} isInSight={isInSight} />
          ) : (
            <ProjectGallery organizationId={organizationId} />
          )}
        </section>
      </Stage>
    </>
  );
}

/** A project's page, and in tabs beside it what was opened from there. */
function Project({ project, isInSight }: { project: ProjectRecord; isInSight: boolean }) {
  const tabScopeKey = projectScopeKey(project.id);
  // Null while the home tab is in front; only then does the workspace panel count as in sight.
  const { activeKey } = useTabScope(tabScopeKey);
  // As an effect event it sees the latest project, though the effect that calls it runs only once.
  // The organisation must still count as loaded: otherwise a list of spaces that was emptied as a
  // whole would look like a deleted project.
  const tellIfGone = useEffectEvent(() => {
    const { spaces, loadedOrganizationIds } = useSpaceStore.getState();
    const isSignedIn = loadedOrganizationIds.includes(project.organization_id);
    if (isSignedIn && !spaces.some(({ id }) => id === project.id)) tellProjectGone(project);
  });
  // Does its work in the cleanup alone, so when this project's page is unmounted, whether the
  // person left or the project vanished from the spaces.
  useEffect(() => () => tellIfGone(), []);
  useTabKeys({ spaceId: project.id, tabScopeKey }, { isActive: isInSight, isInSight, hasHome: true });
  return (
    <CanvasSheet
      spaceId={project.id}
      tabScopeKey={tabScopeKey}
      isInSight={isInSight}
      home={{
        label: project.name,
        icon: <Layers aria-hidden />,
        isWholeAlone: true,
        content: <ProjectWorkspacePanel project={project} isInSight={isInSight && activeKey === null} />,
      }}
    />
  );
}
