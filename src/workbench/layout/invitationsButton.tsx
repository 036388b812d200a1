import { Mail } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useInvitationInboxStore } from "#src/accounts/invitationInbox.tsx";
import { IconButton } from "#src/ui/button.tsx";

/** Stands in the bar while invitations wait for an answer. */
export function InvitationsButton() {
  const { t } = useTranslation("workspace");
  const { pending, selectInvitation } = useInvitationInboxStore();
  const [first, ...others] = pending;
  if (!first) return null;
  const open = () => {
    if (others.length === 0) selectInvitation(first);
    else useInvitationInboxStore.setState({ listOpen: true });
  };
  return (
    <IconButton
      label={t("invitationList.description", { count: pending.length })}
      onClick={open}
      className="relative"
    >
      <Mail size={16} />
      <span
        aria-hidden
        className="absolute -top-0.5 -right-0.5 min-w-3.5 rounded-full bg-primary px-1 text-2xs font-semibold text-on-primary tabular-nums"
      >
        {pending.length}
      </span>
    </IconButton>
  );
}
