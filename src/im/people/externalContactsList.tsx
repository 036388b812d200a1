/*
 * Draws the external contacts as rows with their actions, or an invitation to add somebody when
 * there are none. It keeps no state: the parent passes the contacts and the id being worked on,
 * and the handlers report back which contact was acted on. ExternalRow is the bare layout of
 * picture, name, second line and actions, exported for use by other lists.
 */
import { Ban, UserMinus } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { ExternalContactRecord } from "#protocol/api/im.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { IMAvatar } from "./avatar.tsx";

interface ExternalContactsListProps {
  contacts: readonly ExternalContactRecord[];
  /**
   * The id of the contact that is being worked on, or an empty string when there is none. Any id
   * set here disables the buttons and menus of every row, but the spinner shows only in the row
   * whose id matches.
   */
  busyId: string;
  onInvite: () => void;
  onOpenDM: (contact: ExternalContactRecord) => void;
  onBlock: (contact: ExternalContactRecord) => void;
  onUnblock: (contact: ExternalContactRecord) => void;
  onRemove: (contact: ExternalContactRecord) => void;
}

/**
 * The handlers are gathered into one object by the rest pattern, so a new handler in the props is
 * available under it without further changes here.
 */
export function ExternalContactsList({ contacts, busyId, ...on }: ExternalContactsListProps) {
  const { t } = useTranslation("kivchat");
  if (contacts.length === 0)
    return (
      <EmptyState
        className="mt-8"
        title={t("externalContacts.empty", "还没有外部联系人")}
        description={t("externalContacts.emptyHint", "用手机号邀请其他组织的人，对方接受后就能互相发消息。")}
        action={
          <Button variant="primary" onClick={on.onInvite}>
            {t("externalContacts.add", "添加外部联系人")}
          </Button>
        }
      />
    );
  // The rows are returned as a bare array, so spacing and scrolling are up to the parent's
  // container.
  return contacts.map((contact) => {
    const { contact_id: id, display_name: name, is_blocked: isBlocked } = contact;
    return (
      <ExternalRow
        key={id}
        seed={contact.peer_user_id}
        name={name}
        avatar={contact.avatar_url}
        mark={<Badge>{t("externalContacts.external", "外部")}</Badge>}
        line={contact.peer_organization_name}
      >
        {busyId === id && <Spinner size={14} />}
        {isBlocked ? (
          <Button disabled={Boolean(busyId)} onClick={() => on.onUnblock(contact)}>
            {t("externalContacts.unblock", "取消屏蔽")}
          </Button>
        ) : (
          <Button disabled={Boolean(busyId)} onClick={() => on.onOpenDM(contact)}>
            {t("externalContacts.message", "发消息")}
          </Button>
        )}
        <MoreMenu
          label={t("externalContacts.more", "更多操作")}
          disabled={Boolean(busyId)}
          entries={[
            !isBlocked && {
              label: t("externalContacts.block", "屏蔽"),
              icon: <Ban />,
              // Offered only while the contact isn't blocked. For a blocked one the entry is
              // false, and the button in the row unblocks where it would otherwise open a message.
              onSelect: () => on.onBlock(contact),
            },
            {
              label: t("externalContacts.remove", "移除联系人"),
              icon: <UserMinus />,
              danger: true,
              // Stays available for blocked contacts, too.
              onSelect: () => on.onRemove(contact),
            },
          ]}
        />
      </ExternalRow>
    );
  });
}

interface ExternalRowProps {
  seed: string;
  name: string;
  avatar: string;
  mark?: ReactNode;
  /**
   * Cut off when too long; the title attribute carries the whole text.
   */
  line: string;
  /** What can be done. */
  children: ReactNode;
}

/**
 * The group role with the name as its label ties the buttons, whose texts repeat from row to row,
 * to their person for screen readers.
 */
export function ExternalRow({ seed, name, avatar, mark, line, children }: ExternalRowProps) {
  return (
    <div role="group" aria-label={name} className="flex min-h-12 items-center gap-3">
      <IMAvatar name={name} seed={seed} imageUrl={avatar} className="self-center" />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-1.5">
          <span className="truncate">{name}</span>
          {mark}
        </p>
        <p className="truncate text-muted" title={line}>
          {line}
        </p>
      </div>
      {children}
    </div>
  );
}
