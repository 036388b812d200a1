import { accounts } from "#src/services/accountsPort.ts";
import { PROJECTS, useMainNavStore } from "#src/shell/navigation.ts";
import { useProjectStore } from "./useProjectStore.ts";
import { entryWorkspace, parseSpaceSelectionId, useSpaceListStore } from "./useSpaceListStore.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

/** The space in which something happens that names none: the project's, the selected one, or the one to enter. */
export function resolveActiveSpaceTarget(): { spaceId: string | null; isProjectNavActive: boolean } {
  const isProjectNavActive = isInProjects();
  const spaceId = (isProjectNavActive && selectedProjectSpaceId()) || selectedSpaceId() || fallbackId();
  return { spaceId, isProjectNavActive };
}

/** The same for what only workspaces can do: a project stands back behind the workspace selected before it. */
export function resolveWorkspaceSpaceId(): string | null {
  return isInProjects() ? (selectedWorkspaceId() ?? fallbackId()) : resolveActiveSpaceTarget().spaceId;
}

const isInProjects = () => useMainNavStore.getState().currentTab === PROJECTS;

/** The selected project, as far as one is: a project is a space of its own kind. */
function selectedProjectSpaceId(): string | null {
  const { selectedProjectId } = useProjectStore.getState();
  const project = spacesHere().find(({ id, type }) => id === selectedProjectId && type === "team_space");
  return project?.id ?? null;
}

function selectedSpaceId(): string | null {
  const { selectedSpace } = useSpaceStore.getState();
  if (selectedSpace) return selectedSpace.id;
  const selection = readSelection();
  return selection?.kind === "workspace" || selection?.kind === "team" ? selection.rawId : null;
}

function selectedWorkspaceId(): string | null {
  const selection = readSelection();
  if (selection?.kind !== "workspace") return null;
  const workspace = spacesHere().find(({ id }) => id === selection.rawId);
  return workspace && !workspace.is_archived && workspace.type !== "team_space" ? workspace.id : null;
}

function readSelection() {
  const { selectedSpaceId } = useSpaceListStore.getState();
  return selectedSpaceId ? parseSpaceSelectionId(selectedSpaceId) : null;
}

function fallbackId(): string | null {
  const organizationId = accounts().organizationId();
  return (organizationId && entryWorkspace(useSpaceStore.getState().spaces, organizationId)?.id) || null;
}

/** The spaces of the selected organisation; all of them while none is selected. */
function spacesHere() {
  const organizationId = accounts().organizationId();
  return useSpaceStore
    .getState()
    .spaces.filter((space) => !organizationId || space.organization_id === organizationId);
}
