/*
 * Shows how many invitations are pending, and nothing at all when there are none. With a single
 * one the press selects it at once; with two or more it opens the list, so that the person
 * chooses.
 */
import { Mail } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useInvitationInboxStore } from "#src/accounts/invitationInbox.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";

/** Stands in the bar while invitations wait for an answer. */
export function InvitationsButton() {
  const { t } = useTranslation("workspace");
  const { pending, selectInvitation } = useInvitationInboxStore();
  const [first, ...others] = pending;
  // Has to stay below the hooks, which must run in the same order at every drawing.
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
      <span aria-hidden className="absolute -top-1 -right-1 flex">
        <Badge tone="count">{pending.length}</Badge>
      </span>
    </IconButton>
  );
}
