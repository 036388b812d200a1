/*
 * Draws one member of a conversation as a list row: face and name, a tail of facts such as role or
 * workspace, and the actions that take the tail's place under pointer or focus. What somebody may
 * do comes from memberRights; the row itself changes nothing and reports each press through the
 * shared work object. Removal takes two steps: the icon sets pendingId through onPending, the row
 * with that id then shows a question, and its confirm button calls onRemove.
 */
import { Crown, FolderCog, UserMinus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { MEMBER_ROLE } from "#protocol/api/im.ts";
import { useAvatar, useDisplayName } from "#src/accounts/userProfileCache.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { listed } from "#src/services/phrases.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import type { IMConversation, IMConversationMember } from "../model/conversations.ts";
import { getAgentOwnerName, idOfMember, isAgentMember, isAgentOffline } from "../model/members.ts";
import { IMAvatar } from "./avatar.tsx";
import { memberRights } from "./memberRights.ts";
import { PersonCard } from "./personCard.tsx";

/** What the list around the rows does, and what it is doing. */
export interface MemberListWork {
  /** The member whose removal waits for a second press. */
  pendingId: string | null;
  /**
   * Null closes the question. The remove icon sends the row's id, or null if that row is already
   * pending, so a second press on the icon takes the question back rather than confirming it.
   */
  onPending: (memberId: string | null) => void;
  /**
   * Disables the name button in every row that shares this work object, so that no second
   * conversation is started from a neighbouring row meanwhile.
   */
  isMessaging: boolean;
  onMessage: (member: IMConversationMember) => void;
  /**
   * Called from the confirm button, never straight from the icon. The row doesn't clear pendingId
   * afterwards; that is left to whoever owns the state.
   */
  onRemove: (member: IMConversationMember) => void;
  onHandOver: (member: IMConversationMember) => void;
  onChangeWorkspace: (member: IMConversationMember) => void;
}

interface GroupMemberRowProps {
  conversation: IMConversation;
  member: IMConversationMember;
  work: MemberListWork;
}

/** Somebody in a conversation; a press writes to them. */
export function GroupMemberRow({ conversation, member, work }: GroupMemberRowProps) {
  // The second namespace is there for the owner's label, which is looked up with the
  // "organization:" prefix.
  const { t } = useTranslation(["kivchat", "organization"]);
  const me = accounts().userId();
  const id = idOfMember(member);
  const isAgent = isAgentMember(member);
  const name = useMemberName(member);
  // Stands in when the member record has no avatar. The hook runs for agents too, since hooks
  // can't depend on the kind of member.
  const picture = useAvatar(member.user_id);
  const isSelf = id === me;
  // Agents and the person themselves get a plain div with the same content: no button, and no card
  // under the pointer.
  const canMessage = !isAgent && !isSelf;
  const isAway = isAgentOffline(member);
  // Built once, because both the button and the plain div show it.
  const content = (
    <>
      <IMAvatar
        name={name}
        seed={id}
        imageUrl={member.avatar || picture}
        isAgent={isAgent}
        size={20}
        className="self-center"
      />
      <span className={cx("min-w-0 flex-1 truncate", isAway && "text-muted")} title={name}>
        {name}
        {isSelf && <span className="text-muted">{t("thatIsYou", "（你）")}</span>}
      </span>
    </>
  );
  // Shared by both shapes, so that rows with and without a button line up.
  const rowClass = "flex h-7 min-w-0 flex-1 items-center gap-2 rounded-control text-left";
  return (
    <li>
      <div className="group/member relative -mx-2 flex items-center gap-1 rounded-control px-2 hover:bg-hover">
        {canMessage ? (
          <PersonCard
            organizationId={conversation.organization_id}
            userId={id}
            name={name}
            avatar={member.avatar}
            participantOrganizationId={member.participant_organization_id}
            memberIsExternal={member.is_external}
            conversationIsExternal={conversation.is_external}
            organizationName={member.organization_name}
          >
            <button
              type="button"
              aria-label={t("messageMember", "向 {{name}} 发消息", { name })}
              disabled={work.isMessaging}
              onClick={() => work.onMessage(member)}
              className={cx(rowClass, "outline-none focus-visible:outline-2 focus-visible:outline-ring")}
            >
              {content}
            </button>
          </PersonCard>
        ) : (
          <div className={rowClass}>{content}</div>
        )}
        <span className="flex max-w-28 min-w-0 shrink-0 items-center gap-1 text-xs text-faint group-focus-within/member:hidden group-hover/member:hidden">
          {isAway && <Badge>{t("offline", "离线")}</Badge>}
          {isAgent && <AgentPlace member={member} />}
          {member.is_external && (
            <span className="truncate" title={member.organization_name}>
              {member.organization_name || t("externalContacts.external", "外部")}
            </span>
          )}
          {member.role === MEMBER_ROLE.OWNER && t("organization:members.roles.owner")}
        </span>
        <GroupMemberRowActions conversation={conversation} member={member} work={work} />
      </div>
      {work.pendingId === id && (
        <div
          role="alertdialog"
          aria-label={t("removeMember", "移出群组")}
          className="my-1 rounded-card border border-line p-2"
        >
          <p className="mb-2 text-pretty">
            {t("removeMemberConfirm", "将「{{name}}」移出群组吗？", { name })}
          </p>
          <div className="flex justify-end gap-2">
            <Button size="small" onClick={() => work.onPending(null)}>
              {t("cancel", "取消")}
            </Button>
            <Button size="small" variant="danger" onClick={() => work.onRemove(member)}>
              {t("confirm", "确认")}
            </Button>
          </div>
        </div>
      )}
    </li>
  );
}

/** The folder in which an agent answers, and whose it is. */
function AgentPlace({ member }: { member: IMConversationMember }) {
  // A workspace counts as stale only when is_executable is exactly false; undefined is not taken
  // for a no. Staleness is tested before the name, so a folder that has gone is still named, but
  // in the warning text and colour.
  const { t } = useTranslation("kivchat");
  const { workspace_name: name, is_executable: isUsable } = member;
  const place =
    isUsable === false
      ? t("workspaceStale", "工作空间「{{name}}」已不可用", { name })
      : name || t("workspaceUnbound", "未选择工作空间");
  // Empty words drop out before they are joined: a workspace "Docs" with the owner "Ann" gives two
  // entries, and without an owner just "Docs". The result is also the title, as the line may be
  // truncated.
  const words = listed([place, getAgentOwnerName(member)].flatMap((word) => word || []));
  return (
    <span className={cx("truncate", isUsable === false && "text-warning")} title={words}>
      {words}
    </span>
  );
}

/**
 * Each icon depends on its own right, so any mix of the three can appear. Handing over and
 * changing the workspace go straight to the parent; only removal passes through the pending step.
 */
function GroupMemberRowActions({ conversation, member, work }: GroupMemberRowProps) {
  const { t } = useTranslation("kivchat");
  const { canRemove, canHandOver, canRebind } = memberRights(conversation, member, accounts().userId());
  // Has to be the same id that the row compares with pendingId, or the question would never open.
  const id = idOfMember(member);
  // Without any right there is no strip at all, and the keyboard has nothing to stop at in it.
  if (!canRemove && !canHandOver && !canRebind) return null;
  return (
    // without width the tab key still reaches them, which shows them
    <span className="flex w-0 shrink-0 overflow-hidden group-focus-within/member:w-auto group-hover/member:w-auto">
      {canRebind && (
        <IconButton
          size="small"
          label={t("changeAgentWorkspace", "更换工作空间")}
          onClick={() => work.onChangeWorkspace(member)}
        >
          <FolderCog size={14} />
        </IconButton>
      )}
      {canHandOver && (
        <IconButton
          size="small"
          label={t("handOverGroup", "转让群组")}
          onClick={() => work.onHandOver(member)}
        >
          <Crown size={14} />
        </IconButton>
      )}
      {canRemove && (
        <IconButton
          size="small"
          label={t("removeMember", "移出群组")}
          onClick={() => work.onPending(work.pendingId === id ? null : id)}
        >
          <UserMinus size={14} />
        </IconButton>
      )}
    </span>
  );
}

/**
 * The nickname wins, then the name from the profile cache, then the username. Since || also skips
 * empty strings, a nickname of "" falls through to the next. The cache hook is called first and
 * unconditionally, even if a nickname makes its result unnecessary.
 */
export function useMemberName(member: IMConversationMember): string {
  const known = useDisplayName(member.user_id);
  return member.nickname || known || member.username;
}
