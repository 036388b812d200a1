/*
 * Offers the irreversible steps for an organization, depending on the person's role, and asks for
 * confirmation before each. A row sets which dialog is open, and that dialog is mounted until it
 * calls back to close. Leaving and deleting both pass the store's request through goForGood, which
 * first settles what happens to agents at work on this computer. Success is told in a toast; a
 * failure is told there too and then thrown on to the confirmation dialog.
 */
import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { formatCredits } from "#src/services/figures.ts";
import { inSentences } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { formatDay } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { useOrganizationMembership } from "../membership/overview.ts";
import { goForGood } from "./leaving.ts";
import { TransferOwnershipDialog } from "./transferOwnershipDialog.tsx";

interface DangerZoneProps {
  organization: Organization;
  /**
   * "owner" gets the rows for transferring and deleting, every other role the one for leaving. An
   * owner who wants out therefore has to hand the organization on first or delete it.
   */
  ownRole: OrganizationRole;
}

/** How somebody hands an organisation on, leaves it or ends it. */
export function DangerZone({ organization, ownRole }: DangerZoneProps) {
  const { t } = useTranslation("organization");
  const members = useOrganizationStore((state) => state.members);
  // One value for all three, so two dialogs can't be open together. Closing unmounts the dialog,
  // which also throws away a name typed to confirm a deletion.
  const [open, setOpen] = useState<"transfer" | "leave" | "delete" | null>(null);
  const close = () => setOpen(null);
  // The default organization keeps its delete row, but disabled and with a description of its own.
  return (
    <ListCard title={t("settings.danger.title")}>
      {ownRole === "owner" ? (
        <>
          <DangerZoneRow
            label={t("settings.danger.transferTitle")}
            description={t("settings.danger.transferDesc")}
            onClick={() => setOpen("transfer")}
          />
          <DangerZoneRow
            destructive
            label={t("settings.danger.deleteTitle")}
            description={
              organization.is_default ? t("settings.danger.deleteDefault") : t("settings.danger.deleteDesc")
            }
            disabled={organization.is_default}
            onClick={() => setOpen("delete")}
          />
        </>
      ) : (
        <DangerZoneRow
          destructive
          label={t("settings.danger.leaveTitle")}
          description={t("settings.danger.leaveDesc")}
          onClick={() => setOpen("leave")}
        />
      )}
      {open === "transfer" && (
        <TransferOwnershipDialog organization={organization} members={members} onClose={close} />
      )}
      {open === "leave" && <LeaveDialog organization={organization} onClose={close} />}
      {open === "delete" && <DeleteDialog organization={organization} onClose={close} />}
    </ListCard>
  );
}

interface DangerZoneRowProps {
  label: string;
  description: string;
  onClick: () => void;
  disabled?: boolean;
  /**
   * Colours the label and the arrow; asking for confirmation is up to what onClick opens.
   */
  destructive?: boolean;
}

function DangerZoneRow({
  label,
  description,
  onClick,
  disabled = false,
  destructive = false,
}: DangerZoneRowProps) {
  // The button inherits the corners of its list item, so the hover colour and the focus ring
  // follow the card's rounded end in the last row. The negative outline offset draws the ring
  // inside the row.
  return (
    <li className="last:rounded-b-sheet">
      <button
        type="button"
        disabled={disabled}
        onClick={onClick}
        className="flex w-full items-center gap-4 rounded-[inherit] px-4 py-3 text-left -outline-offset-2 not-disabled:hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring disabled:opacity-50"
      >
        <span className="min-w-0 flex-1">
          <span className={cx("block font-semibold", destructive && "text-danger")}>{label}</span>
          <span className="block text-sm text-muted">{description}</span>
        </span>
        <ChevronRight
          size={16}
          aria-hidden
          className={cx("shrink-0", destructive ? "text-danger" : "text-muted")}
        />
      </button>
    </li>
  );
}

interface DialogProps {
  organization: Organization;
  /**
   * Unmounts the dialog. The dialogs below are rendered with a fixed open, so this is what makes
   * them disappear.
   */
  onClose: () => void;
}

function LeaveDialog({ organization: { id, name }, onClose }: DialogProps) {
  const { t } = useTranslation("organization");
  const leave = async () => {
    try {
      // False means that the person chose to let the agents go on: nothing was left, so there is
      // no toast and no error either.
      if (await goForGood(() => useOrganizationStore.getState().leaveOrganization(id)))
        toast.success(t("settings.actions.leaveSuccess"));
    } catch (error) {
      toast.error(failureText(error, t("settings.errors.leaveFailed")));
      // Thrown on so that the promise given to onConfirm rejects. Swallowed here, a failure would
      // look to the dialog just like a success.
      throw error;
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      variant="destructive"
      title={t("members.leaveTitle", "退出「{{name}}」？", { name })}
      description={inSentences(t("settings.danger.leaveDesc"), t("settings.danger.leaveDescConfirm"))}
      confirmText={t("settings.actions.leave")}
      onConfirm={leave}
    />
  );
}

/** Asks before an organisation is deleted. Whoever types its name has read which one it is. */
function DeleteDialog({ organization: { id, name }, onClose }: DialogProps) {
  const { t, i18n } = useTranslation("organization");
  const [typed, setTyped] = useState("");
  // Outer spaces don't count, but upper and lower case do: for "Acme", " Acme " unlocks the button
  // and "acme" doesn't.
  const isSame = typed.trim() === name.trim();
  // Until the data is there, or if it can't be had, the fields are undefined and extensions is
  // empty. The lines about paid things are then missing, while deleting still depends on the typed
  // name alone.
  const { wallet, membership, extensions = [] } = useOrganizationMembership(id).data ?? {};
  // An expired membership, or one without an id, is not listed as something that would be lost.
  const plan = membership?.membership_id && !membership.is_expired ? membership : undefined;
  // A missing wallet counts as 0 and gives no line. An amount that isn't a number becomes NaN,
  // which fails the comparison with 0 and gives none either; 0.5 does give one.
  const credits = Number(wallet?.available_credits_precise ?? 0);
  const end = async () => {
    try {
      // The toast can still name the organization afterwards, because name was taken from the
      // props before the request.
      if (await goForGood(() => useOrganizationStore.getState().deleteOrganization(id)))
        toast.success(t("settings.actions.deleteSuccess", { name }));
    } catch (error) {
      toast.error(failureText(error, t("settings.errors.deleteFailed")));
      // Rejects for the dialog's sake, as in LeaveDialog.
      throw error;
    }
  };
  // The mismatch message waits until the text can no longer become the name: for "Acme", "Ac" is
  // still a beginning and shows nothing, while "Ax" shows the error. The extra test of isSame
  // keeps "Acme " from being called wrong because of its trailing space.
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      variant="destructive"
      title={t("settings.confirm.title")}
      description={t("settings.confirm.subtitle")}
      confirmText={t("settings.actions.confirmDelete")}
      canConfirm={isSame}
      onConfirm={end}
    >
      <ul className="list-disc pl-5">
        <li>{t("settings.confirm.items.organization", { name })}</li>
        <li>{t("settings.confirm.items.spaces")}</li>
        <li>{t("settings.confirm.items.records")}</li>
        <li>{t("settings.confirm.items.members")}</li>
        <li>{t("settings.confirm.items.userPortrait")}</li>
        {plan?.tier && plan.end_date && (
          <li>
            {t("settings.confirm.items.paid", "已付费至 {{date}} 的「{{name}}」", {
              name: plan.tier.name,
              date: formatDay(plan.end_date, i18n.language),
            })}
          </li>
        )}
        {extensions.map(({ id: extensionId, name: extension, end_date }) => (
          <li key={extensionId}>
            {t("settings.confirm.items.paid", {
              name: extension,
              date: formatDay(end_date, i18n.language),
            })}
          </li>
        ))}
        {credits > 0 && (
          <li>
            {t("settings.confirm.items.credits", "剩余的 credits：{{credits}}", {
              credits: formatCredits(credits),
            })}
          </li>
        )}
      </ul>
      <p className="font-semibold">{t("settings.confirm.warning")}</p>
      <Field
        label={t("settings.confirm.inputLabel")}
        error={
          typed && !name.startsWith(typed) && !isSame ? t("settings.validation.nameMismatch") : undefined
        }
      >
        <Input
          value={typed}
          placeholder={name}
          autoComplete="off"
          spellCheck={false}
          onChange={({ target }) => setTyped(target.value)}
        />
      </Field>
    </ConfirmDialog>
  );
}
