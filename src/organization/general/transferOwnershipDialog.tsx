/*
 * Shows a dialog that lists the members who aren't owners, lets the user choose one and hands the
 * organisation to them through the organisation store. The choice is kept as a user id and looked
 * up among the candidates at each render, so the confirm button follows the current list. Success
 * brings a toast and closes the dialog; a failure leaves it open with a notice and the choice
 * intact. While the transfer runs, choosing, closing and both buttons are blocked.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText, errorCodeOf } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { nameOfMember } from "../members/memberRow.tsx";

export interface TransferOwnershipDialogProps {
  organization: Organization;
  members: readonly OrganizationMember[];
  onClose: () => void;
}

/** Makes another member the owner. */
export function TransferOwnershipDialog({ organization, members, onClose }: TransferOwnershipDialogProps) {
  const { t } = useTranslation(["organization", "settings"]);
  const kitTexts = useKitTexts();
  // Only chooses the words for an empty list: still loading, or really nobody to choose.
  const isLoadingMembers = useOrganizationStore((state) => state.isLoadingMembers);
  const [heirId, setHeirId] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const candidates = members.filter(({ role }) => role !== "owner");
  // Undefined until the chosen id belongs to a candidate, and again if that member leaves the list
  // or becomes the owner while the dialog is open. The confirm button is disabled then.
  const heir = candidates.find(({ user_id }) => user_id === heirId);

  const transfer = async () => {
    setIsBusy(true);
    setFailure("");
    try {
      // Awaited, so that the toast and the closing come only after the transfer went through; a
      // rejection skips both.
      await useOrganizationStore.getState().transferOwnership(organization.id, heirId);
      toast.success(t("settings:organization.transferSuccess", "所有权已成功转让"));
      onClose();
    } catch (error) {
      // This one code gets a sentence that names the heir. All other failures go through
      // failureText, with a general sentence to fall back on.
      const isFull = errorCodeOf(error) === "ORGANIZATION_LIMIT_EXCEEDED";
      setFailure(
        isFull && heir
          ? t("settings.danger.transferOrganizationLimitExceeded", { name: nameOfMember(heir) })
          : failureText(error, t("settings:organization.transferFailed", "转让失败")),
      );
    }
    // Reached after success and failure alike, since the catch doesn't throw again. Without it a
    // failed transfer would leave the dialog locked.
    setIsBusy(false);
  };

  // The dialog is open for as long as it is mounted, so closing means that the parent stops
  // rendering it. Requests to close it, such as the Escape key, are ignored while busy.
  return (
    <Dialog open onOpenChange={() => !isBusy && onClose()}>
      <DialogContent className="max-w-[440px]">
        <DialogHeader>
          <DialogTitle>{t("settings.danger.transferTitle")}</DialogTitle>
          <DialogDescription>
            {t("settings.danger.transferDialogDesc", { name: organization.name })}
          </DialogDescription>
        </DialogHeader>
        {candidates.length === 0 ? (
          <StatusNotice
            description={
              isLoadingMembers
                ? t("settings.danger.transferLoadingMembers")
                : t("settings.danger.transferNoCandidates")
            }
          />
        ) : (
          <DialogScrollBody className="max-h-64">
            <RadioGroup
              aria-label={t("settings.danger.transferTitle")}
              value={heirId}
              onValueChange={setHeirId}
              disabled={isBusy}
              options={candidates.map((member) => ({
                value: member.user_id,
                label: nameOfMember(member),
                description: member.user.email || member.user.phone,
              }))}
            />
          </DialogScrollBody>
        )}
        {failure && <StatusNotice tone="danger" description={failure} />}
        <DialogFooter>
          <Button disabled={isBusy} onClick={onClose}>
            {kitTexts("common.cancel")}
          </Button>
          <Button variant="danger" disabled={!heir || isBusy} onClick={() => void transfer()}>
            {isBusy
              ? t("settings.danger.transferring")
              : t("settings:organization.confirmTransfer", "确认转让")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
