import i18n from "#src/services/i18n.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import type { InvitationAnswer } from "../invitationApi.ts";
import { openOrganization } from "../openOrganization.ts";
import { useOrganizationStore } from "../organizationStore.ts";

/** Organisations that the user is joining in this window, until the server announces the new membership. */
const joinedHere = new Set<string>();

/** Whether a new membership is the work of this window, which then has said so. Answers once for each. */
export const isJoinedHere = (organizationId: string): boolean => joinedHere.delete(organizationId);

/** Accepts an invitation, and offers the way into the organisation. */
export async function joinOrganization(
  organizationId: string,
  accept: () => Promise<InvitationAnswer>,
): Promise<void> {
  // before the request: the announcement may overtake its answer
  joinedHere.add(organizationId);
  try {
    tellJoined(await accept());
  } catch (error) {
    joinedHere.delete(organizationId);
    throw error;
  }
}

function tellJoined({ organization_id: id, organization_name: organization }: InvitationAnswer): void {
  const notice = toast({
    id: `organization-joined-${id}`,
    variant: "success",
    title: i18n.t("workspace:invitation.accept.success"),
    description: organization,
    // it waits until they have finished what they are doing
    duration: 0,
    action: {
      label: i18n.t("workspace:invitation.accept.goToOrganization"),
      onClick: () => void openOrganization(id),
    },
  });
  const stop = useOrganizationStore.subscribe(({ selectedOrganization }) => {
    if (selectedOrganization?.id !== id) return;
    stop();
    notice.destroy();
  });
}

registerResetAction("joined-organizations", "reset", () => joinedHere.clear());
