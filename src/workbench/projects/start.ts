/*
 * Registers the projects as a domain of the window, with its page, its counts and the way to note
 * and restore where the person was in it. The navigation history takes a snapshot from here,
 * compares it as JSON with the last one, and later hands it back to check it and go there.
 */
import { Layers } from "lucide-react";
import { isRecord, text } from "#src/bridge/values.ts";
import { scopeProjectId } from "#src/projects/scope.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { registerDomain } from "#src/shell/domains.ts";
import { PROJECTS } from "#src/shell/navigation.ts";
import { PROJECT_OVERVIEW, useProjectStore } from "#src/spaces/useProjectStore.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useProjectInvitationsStore } from "#src/spaces/projectInvitations.ts";
import { useWaitingInProjects } from "./projectConversations.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerDomain({
    id: PROJECTS,
    order: 40,
    icon: Layers,
    label: "sidebar:rail.domains.projects",
    Page: preloadable(() => import("./projectsPage.tsx")),
    useInvited: useInvitationsHere,
    useWaiting: useWaitingInProjects,
    holdsScope: (scopeKey) => scopeProjectId(scopeKey) !== null,
    place: {
      // Spreads the whole store, so a change to any field that JSON keeps makes a new step in the
      // history. The organisation is added because the check below needs it.
      current: () => ({ organizationId: accounts().organizationId(), ...useProjectStore.getState() }),
      subscribe: (listener) => useProjectStore.subscribe(listener),
      isThere: (place) => isRecord(place) && place["organizationId"] === accounts().organizationId(),
      // The snapshot arrives as unknown, so each field is read anew. One that is no record counts
      // as empty: no project, the overview tab, no task.
      goTo(place) {
        const record = isRecord(place) ? place : {};
        useProjectStore.setState({
          selectedProjectId: text(record["selectedProjectId"]) ?? null,
          tab: text(record["tab"]) ?? PROJECT_OVERVIEW,
          taskId: text(record["taskId"]) ?? null,
        });
      },
    },
  });
}

/** The number of invitations to projects of this organisation: the others' stand there. */
function useInvitationsHere(): number {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  return useProjectInvitationsStore(
    ({ pending }) => pending.filter(({ organization_id }) => organization_id === organizationId).length,
  );
}
