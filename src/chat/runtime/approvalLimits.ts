import type { ApprovalMode } from "#protocol/agent/operations.ts";
import { invalidateAgentConfigCache } from "#src/bridge/agentEngine.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { WorkspaceApiService } from "#src/spaces/workspaceApi.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { chooseNewTaskMode, setConversationApprovalMode, stricter } from "./useApprovalModeStore.ts";

const log = createLogger("ApprovalMode");

/** How far agents may go in a workspace. The host holds the same limits by itself; the pages only show them. */
export interface ApprovalLimits {
  /** The freest mode that the workspace's owner allows. */
  grant: ApprovalMode;
  /** Whether the organisation lets its members choose more than "always ask". */
  isFree: boolean;
}

export const effectiveMode = (chosen: ApprovalMode, { grant, isFree }: ApprovalLimits): ApprovalMode =>
  isFree ? stricter(chosen, grant) : "always_ask";

export function useApprovalLimits(workspaceId: string | null | undefined): ApprovalLimits {
  const workspace = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === workspaceId));
  const organization = useOrganizationStore(({ organizations }) =>
    organizations.find(({ id }) => id === workspace?.organization_id),
  );
  return limitsOf(workspace, organization);
}

const limitsOf = (
  workspace: Pick<SpaceRecord, "approval_grant"> | undefined,
  organization: { settings?: Record<string, unknown> } | undefined,
): ApprovalLimits => ({
  grant: workspace?.approval_grant ?? "always_ask",
  isFree: organization?.settings?.["allow_member_yolo"] === true,
});

/** The freest mode in a workspace now. */
export function approvalLimitOf(workspaceId: string): ApprovalMode {
  const workspace = useSpaceStore.getState().spaces.find(({ id }) => id === workspaceId);
  const { organizations } = useOrganizationStore.getState();
  const organization = organizations.find(({ id }) => id === workspace?.organization_id);
  return effectiveMode("full_access", limitsOf(workspace, organization));
}

interface ModePlace {
  workspaceId: string;
  /** The conversation whose mode it is; null for a new task. */
  sessionId: string | null;
}

/** The same at a person's press: whoever chose is told when `current` goes on, and this answers false. */
export async function chooseApprovalMode(
  mode: ApprovalMode,
  place: ModePlace,
  current: ApprovalMode,
): Promise<boolean> {
  const { t } = i18n;
  try {
    const isApplied = await allowMode(mode, place);
    if (!isApplied)
      toast.error(
        t("chat:permissionMode.notApplied", "权限没有更改，仍按「{{mode}}」执行", {
          mode: t(`chat:permissionMode.${current}.name`),
        }),
      );
    return isApplied;
  } catch (error) {
    log.error("the workspace keeps its limit:", error);
    toast.error(failureText(error, t("chat:permissionMode.changeFailed", "更改权限失败，请稍后重试")));
    return false;
  }
}

/**
 * Lets the conversation's agent, or that of the next new task, do as much without asking. The workspace allows as much
 * from then on. False when the host did not take it; fails when the server refuses.
 */
async function allowMode(mode: ApprovalMode, { workspaceId, sessionId }: ModePlace): Promise<boolean> {
  const workspace = useSpaceStore.getState().spaces.find(({ id }) => id === workspaceId);
  if (stricter(mode, workspace?.approval_grant ?? "always_ask") !== mode)
    await setWorkspaceGrant(workspaceId, mode);
  if (sessionId) return setConversationApprovalMode(sessionId, mode);
  chooseNewTaskMode(mode);
  return true;
}

export async function setWorkspaceGrant(workspaceId: string, grant: ApprovalMode): Promise<void> {
  const fresh = await WorkspaceApiService.updateApprovalGrant(workspaceId, grant);
  // agents at work there go by it from their next step
  await invalidateAgentConfigCache();
  const renewed = (space: SpaceRecord) => (space.id === fresh.id ? fresh : space);
  useSpaceStore.setState(({ spaces, selectedSpace }) => ({
    spaces: spaces.map(renewed),
    selectedSpace: selectedSpace && renewed(selectedSpace),
  }));
}
