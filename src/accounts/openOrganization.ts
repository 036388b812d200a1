import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { guardAgentContextSwitch } from "./contextSwitchGuard.ts";
import { tellSwitchFailed } from "./membership/notices.ts";
import { findOrganization } from "./organization/rules.ts";
import { useOrganizationStore } from "./organizationStore.ts";

/**
 * Leads the workbench into an organisation, unless agents are at work that the user does not want to stop, and says
 * so when there is no way in. True when the workbench is there.
 */
export async function openOrganization(organizationId: string): Promise<boolean> {
  const store = () => useOrganizationStore.getState();
  if (store().selectedOrganization?.id === organizationId && !store().isSelecting) return true;
  const find = () => findOrganization(store().organizations, organizationId);
  if (!find()) await store().loadOrganizations();
  const target = find();
  if (!target) {
    toast.error(i18n.t("organization:membership.switchFailedTitle", "切换组织失败"));
    return false;
  }

  let hasStarted = false;
  const isAllowed = await guardAgentContextSwitch("organization", () => {
    hasStarted = true;
    return store().selectOrganization(target);
  });
  if (!isAllowed) return false;
  // another switch was under way, whose answer this one got
  if (!hasStarted) return openOrganization(organizationId);

  const { selectedOrganization, isSelecting, error } = store();
  const isThere = selectedOrganization?.id === organizationId;
  if (!isThere && !isSelecting && error) tellSwitchFailed(target);
  return isThere;
}
