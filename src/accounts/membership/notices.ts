/*
 * Tells the user, in translated words with Chinese defaults, that their memberships have changed.
 * Losses are passed to recordNotice so that they can be looked up later, while an added
 * organisation or a failed switch shows a toast and leaves no notice. A lost organisation travels
 * as a small id-and-name pair from nameLost, since its entry in the store may be gone by the time
 * the message is built. Toast ids are made from the organisation's id, which lets a later message
 * take back an earlier one about the same organisation.
 */
import i18n from "#src/services/i18n.ts";
import { message, toast } from "#src/ui/toast.tsx";
import { recordNotice } from "../membershipNotices.ts";
import type { Organization } from "../organization/normalize.ts";
import { findOrganization } from "../organization/rules.ts";
import { shownNameOf } from "../organizationName.ts";
import { useOrganizationStore } from "../organizationStore.ts";
import type { LossKind } from "./readChange.ts";

const DURATION_MS = { signOut: 8_000, switched: 6_000, switchFailed: 10_000, added: 6_000 };

/** The sign-out follows. */
export function tellRemovedFromAll(): void {
  const title = i18n.t("organization:membership.removedFromAllTitle", "你已被移出所有组织");
  const description = i18n.t(
    "organization:membership.removedFromAllDesc",
    "账号已没有活跃组织，应用即将登出",
  );
  recordNotice({ kind: "removed_all", title, description });
  toast.warning(description, { id: "membership-removed-all", title, duration: DURATION_MS.signOut });
}

export function tellSwitch(kind: LossKind, lost: LostOrganization, fallback: Organization): void {
  // A loss that the user caused leaves neither a notice nor a toast. The return has to come before
  // recordNotice for that to hold.
  if (kind === "own") return;
  const title = lossTitle(kind, lost.name);
  const name = shownNameOf(i18n.t, fallback);
  // The texts differ in tense: for "access_denied" the switch is said to be under way, for the
  // other kinds it is said to be done already.
  const description =
    kind === "access_denied"
      ? i18n.t("organization:membership.accessDeniedAutoSwitch", "正在切换到「{{name}}」", { name })
      : i18n.t("organization:membership.autoSwitched", "已切换到「{{name}}」，可在左侧手动切换其他组织", {
          name,
        });
  recordNotice({
    kind,
    title,
    description,
    organizationId: lost.id,
  });
  // it may still say that the user can go there
  message.destroy(`membership-added-${lost.id}`);
  toast.warning(description, {
    id: `membership-removed-${lost.id}`,
    title,
    duration: DURATION_MS.switched,
  });
}

/** The workbench shows the rest itself: it stays on the blocked organisation. */
export function recordBlocked(kind: LossKind, lost: LostOrganization): void {
  const description = i18n.t(
    "organization:welcome.organizationBlockedDesc",
    "组织「{{name}}」已不存在或你已无访问权限，请在左侧选择其他组织",
    { name: lost.name },
  );
  recordNotice({
    kind,
    title: lossTitle(kind, lost.name),
    description,
    organizationId: lost.id,
  });
}

export function tellSwitchFailed(organization: Organization): void {
  const name = shownNameOf(i18n.t, organization);
  const title = i18n.t("organization:membership.switchFailedTitle", "切换组织失败");
  const description = i18n.t(
    "organization:membership.switchFailedDesc",
    "无法切换到「{{name}}」，请在左侧手动选择一个组织",
    { name },
  );
  toast.error(description, {
    id: `membership-switch-failed-${organization.id}`,
    title,
    duration: DURATION_MS.switchFailed,
  });
}

/**
 * The id has to keep the form that tellSwitch destroys: being added to "o1" shows
 * "membership-added-o1", and losing "o1" later removes that toast by the same string.
 */
export function tellAdded({ id, name }: Organization): void {
  const title = i18n.t("organization:membership.addedTitle", "你被邀请加入了新组织");
  const description = i18n.t("organization:membership.addedDesc", "现在可以在左侧切换到「{{name}}」", {
    name,
  });
  toast.success(description, { id: `membership-added-${id}`, title, duration: DURATION_MS.added });
}

export interface LostOrganization {
  id: string;
  name: string;
}

/**
 * Call it while the store still knows the organisation; after that only the general word for an
 * organisation is left as its name. The selected organisation is searched after the list, so one
 * that is selected but not listed still gets its name.
 */
export function nameLost(organizationId: string): LostOrganization {
  const { organizations, selectedOrganization } = useOrganizationStore.getState();
  const known = findOrganization(
    [...organizations, ...(selectedOrganization ? [selectedOrganization] : [])],
    organizationId,
  );
  return { id: organizationId, name: known?.name ?? i18n.t("organization:unnamed", "组织") };
}

/**
 * Every kind besides "access_denied" and "deleted" gets the title for a removal, so a new LossKind
 * would get it too until it has a branch here.
 */
function lossTitle(kind: LossKind, name: string): string {
  if (kind === "access_denied")
    return i18n.t("organization:membership.accessDeniedTitle", "无法访问「{{name}}」", { name });
  if (kind === "deleted")
    return i18n.t("organization:membership.deletedTitle", "「{{name}}」已被删除", { name });
  return i18n.t("organization:membership.removedTitle", "已被移出「{{name}}」", { name });
}
