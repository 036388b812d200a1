/*
 * Keeps the person whose card is open and the element it hangs on. The caller passes showUser down
 * to whatever can be pressed, such as mentions, and renders card, which is null while nobody is
 * shown. Showing somebody else replaces the person in the same card.
 */
import { X } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";
import type { MentionCandidate } from "../mentionCandidate.ts";

/** Who somebody is, beside the name or picture that was pressed. */
export type ShowUser = (user: MentionCandidate, anchor: HTMLElement) => void;

export function useUserCard() {
  const [user, setUser] = useState<MentionCandidate | null>(null);
  const anchor = useRef<HTMLElement>(null);
  const showUser: ShowUser = (next, element) => {
    // Set before the state, so that the render which follows finds the new element to stand
    // beside.
    anchor.current = element;
    setUser(next);
  };
  // The popover is there only while there is a user, and is then open throughout; closing it means
  // clearing the user, whether that comes from the popover or from the button in the card.
  const card = user && (
    <Popover open onOpenChange={() => setUser(null)}>
      <PopoverAnchor virtualRef={anchor as React.RefObject<HTMLElement>} />
      <UserCard user={user} onClose={() => setUser(null)} />
    </Popover>
  );
  return { showUser, card };
}

/**
 * The account name is optional and its line is left out without one; a missing avatar is passed on
 * as null.
 */
function UserCard({ user, onClose }: { user: MentionCandidate; onClose: () => void }) {
  const { t } = useTranslation("record");
  const { userId, displayName, accountName, avatar } = user;
  return (
    <PopoverContent
      aria-label={t("comments.userCard", "{{name}} 的用户信息", { name: displayName })}
      className="flex items-center gap-3"
    >
      <UserAvatar name={displayName} seed={userId} avatarUrl={avatar ?? null} size={56} decorative />
      <div className="min-w-0 flex-1">
        <div className="font-semibold [overflow-wrap:anywhere]">{displayName}</div>
        {accountName && <div className="truncate text-muted">@{accountName}</div>}
      </div>
      <IconButton
        size="small"
        label={t("comments.closeUserCard", "关闭用户信息卡")}
        onClick={onClose}
        className="self-start"
      >
        <X size={14} />
      </IconButton>
    </PopoverContent>
  );
}
