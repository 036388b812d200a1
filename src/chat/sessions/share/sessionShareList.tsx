/*
 * Lists the people a task is shared with, with a badge for the state of their share and one button
 * to change it. It holds no state: the parent passes the shares and the id of the one being
 * changed, and carries out what the buttons ask for.
 */
import { useTranslation } from "react-i18next";
import type { SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ShareTierBadge } from "../shareTiers.tsx";

export interface SessionShareListProps {
  /** The task's shares, one for each colleague. */
  shares: readonly SessionShareDetail[];
  /** The share that is being changed. */
  busyId: string | null;
  /**
   * Called for active and pending shares alike; just the button's word differs, "stop" or
   * "cancel".
   */
  onRevoke: (share: SessionShareDetail) => void;
  /**
   * Called for shares that were revoked. They stay in the list, muted, so that they can be taken
   * up again.
   */
  onResume: (share: SessionShareDetail) => void;
}

/** Who has a task, and what they may do in it. */
export function SessionShareList({ shares, busyId, onRevoke, onResume }: SessionShareListProps) {
  const { t } = useTranslation("kivchat");
  return (
    <ul aria-label={t("sessionSharePickerSharedWith", "已共享给")} className="-mx-2 max-h-40 overflow-y-auto">
      {shares.map((share) => {
        const { id, status, grantee_user_id: userId } = share;
        // `||` makes an empty display name fall back to the user id as well, so the row and its
        // tooltip have a text. The avatar is seeded with the id and so doesn't depend on the name.
        const name = share.grantee_display_name || userId;
        // Decides which of the two callbacks the button gets. A status other than "revoked" leads
        // to `onRevoke`.
        const isRevoked = status === "revoked";
        return (
          <li key={id} className="flex min-h-9 items-center gap-2 px-2">
            <UserAvatar name={name} seed={userId} avatarUrl={share.grantee_avatar} decorative />
            <span className={cx("min-w-0 flex-1 truncate", isRevoked && "text-muted")} title={name}>
              {name}
            </span>
            {status === "active" && <ShareTierBadge canFork={share.can_fork} canChat={share.can_chat} />}
            {status === "pending" && <Badge>{t("sessionCollab.pendingBadge", "待确认")}</Badge>}
            {isRevoked && <Badge>{t("sessionCollab.revokedBadge", "已停止")}</Badge>}
            <Button
              size="small"
              variant="ghost"
              loading={busyId === id}
              onClick={() => (isRevoked ? onResume : onRevoke)(share)}
            >
              {isRevoked
                ? t("sessionCollab.resume", "恢复")
                : status === "pending"
                  ? t("sessionCollab.cancelPending", "取消")
                  : t("sessionCollab.stop", "停止")}
            </Button>
          </li>
        );
      })}
    </ul>
  );
}
