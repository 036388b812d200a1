import type { LocalNotice } from "#protocol/api/notice.ts";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { notify } from "#src/ui/notify.ts";
import { toast } from "#src/ui/toast.tsx";
import { openInDrive } from "./sharedNotices.ts";

/**
 * A link that somebody has pressed in a browser. Anybody may have written it, so that it takes nobody to another
 * organisation by itself.
 */
export async function openResourceLinkFromDeepLink({
  type,
  id,
  organizationId,
}: NonNullable<LocalNotice["resource"]>): Promise<void> {
  // a window that has just started may not know yet where it is
  if (!accounts().organizationId()) await useOrganizationStore.getState().loadOrganizations();
  if (organizationId !== accounts().organizationId() && !(await wantsToGo(organizationId))) return;
  await openInDrive(organizationId, { type: contextRegistry.normalizeBackendType(type), id });
}

async function wantsToGo(organizationId: string): Promise<boolean> {
  const find = () => useOrganizationStore.getState().organizations.find(({ id }) => id === organizationId);
  if (!find()) await useOrganizationStore.getState().loadOrganizations();
  const organization = find();
  if (!organization) {
    toast.error(i18n.t("organization:membership.notMember", "你不是这个组织的成员"));
    return false;
  }
  const name = shownNameOf(i18n.t, organization);
  return notify.confirm({
    title: i18n.t("organization:membership.openLinkTitle", "切换到「{{name}}」？", { name }),
    description: i18n.t("organization:membership.openLinkHint", "链接中的内容属于这个组织。"),
    confirmLabel: i18n.t("organization:membership.openLink", "切换并打开"),
  });
}
