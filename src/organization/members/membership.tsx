/*
 * Offers an owner to transfer the organisation, and anybody else with a role to leave it. One open
 * flag serves both dialogs, and the role decides which of them it opens. Leaving is confirmed and
 * carried out here through the store, while the transfer is left to its own dialog.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Card } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { TransferOwnershipDialog } from "./transferOwnershipDialog.tsx";

export interface MembershipProps {
  organization: Organization;
  members: readonly OrganizationMember[];
  ownRole: OrganizationRole | null;
}

/** What the user can do about their own place here: hand the organisation on, or go. */
export function Membership({ organization, members, ownRole }: MembershipProps) {
  const { t } = useTranslation("organization");
  const [isOpen, setIsOpen] = useState(false);
  const isOwner = ownRole === "owner";
  // Counts the viewer too, so fewer than two members means there is nobody to hand the
  // organisation to.
  const isAlone = members.length < 2;
  // An owner on their own can neither transfer nor leave from here, so the card is dropped. The
  // return stands after the hooks because React needs them called in the same order on every
  // render.
  if (!ownRole || (isOwner && isAlone)) return null;
  const leave = async () => {
    try {
      // Reads the action at the moment of the click, so the card needn't subscribe to the store.
      await useOrganizationStore.getState().leaveOrganization(organization.id);
      toast.success(t("settings.actions.leaveSuccess"));
    } catch (error) {
      toast.error(failureText(error, t("settings.errors.leaveFailed")));
      // Passed on after the toast so that the confirm dialog sees a rejected promise and not a
      // finished leave.
      throw error;
    }
  };
  return (
    <Card className="flex items-center gap-4 px-4 py-3">
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">
          {isOwner ? t("settings.danger.transferTitle") : t("settings.danger.leaveTitle")}
        </h3>
        <p className="text-sm text-muted">
          {isOwner ? t("settings.danger.transferDesc") : t("settings.danger.leaveDesc")}
        </p>
      </div>
      <Button variant={isOwner ? "secondary" : "danger"} onClick={() => setIsOpen(true)}>
        {isOwner ? t("settings.actions.transfer") : t("settings.actions.leave")}
      </Button>
      {isOwner && isOpen && (
        <TransferOwnershipDialog
          organization={organization}
          members={members}
          onClose={() => setIsOpen(false)}
        />
      )}
      <ConfirmDialog
        open={!isOwner && isOpen}
        onOpenChange={setIsOpen}
        variant="destructive"
        title={t("members.leaveTitle", "退出「{{name}}」？", { name: organization.name })}
        description={`${t("settings.danger.leaveDesc")} ${t("settings.danger.leaveDescConfirm")}`}
        confirmText={t("settings.actions.leave")}
        onConfirm={leave}
      />
    </Card>
  );
}
