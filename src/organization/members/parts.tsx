/*
 * Supplies the building blocks for the rows of people and invitations. They hold no state: what is
 * shown and what a click does come in through props, and only the wording and the date format are
 * looked up here.
 */
import { Clock, type LucideIcon, X } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { formatDay } from "#src/ui/times.ts";

export interface RowProps {
  picture: ReactNode;
  title: ReactNode;
  badges?: ReactNode;
  detail: ReactNode;
  actions?: ReactNode;
}

/** One line of every list here: who or what, in which state, and what can be done. */
export function Row({ picture, title, badges, detail, actions }: RowProps) {
  // min-w-0 lets the middle column shrink below the width of its content. Without it a long title
  // would push the actions aside and not be cut off.
  return (
    <div className="flex items-center gap-3 px-4 py-2.5">
      {picture}
      <div className="min-w-0 flex-1">
        <div className="flex min-w-0 items-center gap-1.5">
          <span className="truncate font-semibold">{title}</span>
          {badges}
        </div>
        <div className="flex min-w-0 flex-wrap items-center gap-x-1 text-sm text-muted">{detail}</div>
      </div>
      {actions && <div className="flex shrink-0 items-center gap-1">{actions}</div>}
    </div>
  );
}

/**
 * size-8 is 32 px at the usual root size, the same as a member's avatar, so titles line up across
 * the lists.
 */
export function RowIcon({ Icon }: { Icon: LucideIcon }) {
  return (
    <span className="flex size-8 shrink-0 items-center justify-center rounded-full bg-hover text-muted">
      <Icon size={15} aria-hidden />
    </span>
  );
}

/**
 * The date follows the language of the interface, as the one in a member's row does.
 */
export function Expiry({ at }: { at: string }) {
  const { t, i18n } = useTranslation("organization");
  return (
    <span className="inline-flex items-center gap-1">
      <Clock size={12} aria-hidden />
      {t("members.expiresAt", { date: formatDay(at, i18n.language) })}
    </span>
  );
}

export interface CancelInvitationButtonProps {
  /**
   * Concerns this one invitation, so the caller compares ids and other rows stay usable.
   */
  isCancelling: boolean;
  onCancel: () => void;
}

export function CancelInvitationButton({ isCancelling, onCancel }: CancelInvitationButtonProps) {
  const { t } = useTranslation("organization");
  return (
    <IconButton
      label={t("members.actions.cancelInvitation")}
      loading={isCancelling}
      onClick={onCancel}
      className="hover:text-danger"
    >
      <X size={15} />
    </IconButton>
  );
}
