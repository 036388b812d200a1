/*
 * Lists the people and agents of a conversation, with a search and a cut-off for large ones, and
 * holds the dialogs that act on them. The members come from the store through useMembers; mounting
 * asks for a refresh. Members keeps the state that all rows share and hands it to them as one work
 * object, by which a row reports what was asked of it. Adding, handing over and changing an
 * agent's workspace then open a dialog here, while messaging and removal run at once.
 */
import { Search, UserPlus } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { IM } from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Input } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { type IMConversation, type IMConversationMember, isGroup } from "../model/conversations.ts";
import { idOfMember, splitMembersByKind, useMembers } from "../model/members.ts";
import { AddMembersDialog } from "../people/addMembersDialog.tsx";
import { AgentWorkspacePicker } from "../people/agentWorkspacePicker.tsx";
import { GroupMemberRow, type MemberListWork, useMemberName } from "../people/groupMemberRow.tsx";
import { useDirectMessage } from "../people/useDirectMessage.ts";
import { useIMStore } from "../useIMStore.ts";
import { AboutSection } from "./section.tsx";

/** How many members of a large group show before somebody asks for all. */
const SHOWN = 12;

export function Members({ conversation }: { conversation: IMConversation }) {
  const { t } = useTranslation("kivchat");
  const { id, organization_id: organizationId, is_external, can_send: isOpen } = conversation;
  useEffect(() => {
    // somebody may have come while the connection was away
    useIMStore
      .getState()
      .refreshConversationMembers(id)
      .catch(() => undefined);
  }, [id]);
  const { humans, agents } = splitMembersByKind(useMembers(id));
  const [query, setQuery] = useState("");
  const [showsAll, setShowsAll] = useState(false);
  const [isAdding, setAdding] = useState(false);
  // One id for the whole list, so at most one member is pending at a time.
  const [pendingId, setPendingId] = useState<string | null>(null);
  // The member is also the switch: HandOverDialog is mounted while this is set, and null closes
  // it. The same goes for moving and the workspace picker.
  const [heir, setHeir] = useState<IMConversationMember | null>(null);
  const [moving, setMoving] = useState<IMConversationMember | null>(null);
  const { openDirectMessage, isOpening } = useDirectMessage();

  // People come before agents, so the cut below drops agents first.
  const all = [...humans, ...agents];
  const words = query.trim().toLowerCase();
  // Name and username are searched as one string, so "ann l" finds nickname "Ann" with username
  // "lee". An empty query is contained in every string and keeps everybody.
  const found = all.filter(({ nickname, username }) =>
    `${nickname} ${username}`.toLowerCase().includes(words),
  );
  // With 30 members and no query, 12 show and the button offers all 30. A query with 5 hits shows
  // those 5 and no button; one with 20 hits still shows 12 until showsAll is set.
  const shown = showsAll || all.length <= SHOWN ? found : found.slice(0, SHOWN);

  const work: MemberListWork = {
    pendingId,
    onPending: setPendingId,
    isMessaging: isOpening,
    onMessage: (member) =>
      void openDirectMessage({
        organizationId,
        userId: idOfMember(member),
        participantOrganizationId: member.participant_organization_id,
        memberIsExternal: member.is_external,
        conversationIsExternal: is_external,
      }),
    async onRemove(member) {
      // Cleared before the request, so the row is no longer pending while the removal runs, nor
      // after it fails.
      setPendingId(null);
      try {
        await useIMStore.getState().removeConversationMember(id, idOfMember(member));
      } catch (error) {
        toastFailure(error, t("removeMemberFailed", "移除成员失败，请稍后重试"));
      }
    },
    onHandOver: setHeir,
    onChangeWorkspace: setMoving,
  };
  return (
    <AboutSection
      title={t("members", "成员")}
      action={
        isGroup(conversation) &&
        isOpen && (
          <IconButton size="small" label={t("addMembers", "添加成员")} onClick={() => setAdding(true)}>
            <UserPlus size={14} />
          </IconButton>
        )
      }
    >
      {all.length > SHOWN && (
        <Input
          type="search"
          size="small"
          icon={<Search />}
          value={query}
          aria-label={t("searchMember", "搜索成员")}
          placeholder={t("searchMember", "搜索成员")}
          onChange={({ target }) => setQuery(target.value)}
          boxClassName="my-1"
        />
      )}
      <ul>
        {shown.map((member) => (
          <GroupMemberRow key={idOfMember(member)} conversation={conversation} member={member} work={work} />
        ))}
      </ul>
      {shown.length < found.length && (
        <Button variant="quiet" size="small" onClick={() => setShowsAll(true)}>
          {t("showAllMembers", "显示全部成员（{{count}}）", { count: found.length })}
        </Button>
      )}
      {isAdding && <AddMembersDialog conversation={conversation} onClose={() => setAdding(false)} />}
      {heir && <HandOverDialog conversationId={id} heir={heir} onClose={() => setHeir(null)} />}
      {moving && (
        <AgentWorkspacePicker
          title={t("changeAgentWorkspace", "更换工作空间")}
          description={t("agentWorkspaceIsOpen", "群组中的每个人都可以询问此文件夹中的所有内容")}
          initialWorkspaceId={moving.workspace_id}
          onClose={() => setMoving(null)}
          onConfirm={async (workspaceId) => {
            // Awaited first: if it rejects, neither the success toast nor the closing below
            // happens, and the picker stays mounted.
            await useIMStore.getState().rebindAgent(id, idOfMember(moving), workspaceId);
            toast.success(t("workspaceUpdated", "工作空间已更换"));
            setMoving(null);
          }}
        />
      )}
    </AboutSection>
  );
}

interface HandOverDialogProps {
  conversationId: string;
  heir: IMConversationMember;
  onClose: () => void;
}

/**
 * Confirms the transfer of a group to heir, then makes it by a direct API call rather than through
 * a store action, which is why it has to refresh the store itself.
 */
function HandOverDialog({ conversationId, heir, onClose }: HandOverDialogProps) {
  const { t } = useTranslation("kivchat");
  const name = useMemberName(heir);
  const handOver = async () => {
    try {
      const body = { user_id: idOfMember(heir) };
      await apiService.call(IM.HAND_OVER(conversationId), { method: "PUT", body });
      // Has to follow the finished PUT; fetched earlier, the members could still show the old
      // roles.
      await useIMStore.getState().refreshConversationMembers(conversationId);
    } catch (error) {
      toastFailure(error, t("handOverFailed", "转让群组失败，请稍后重试"));
      // Thrown again after the toast, so that the dialog's onConfirm rejects and the failure
      // doesn't pass for a finished transfer.
      throw error;
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={t("handOverGroup", "转让群组")}
      description={t("handOverConfirm", "将群组转让给「{{name}}」吗？之后由对方管理成员、名称和头像。", {
        name,
      })}
      confirmText={t("handOver", "转让")}
      onConfirm={handOver}
    />
  );
}
