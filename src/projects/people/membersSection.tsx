/*
 * Lists a project's members and open invitations, and lets those who may manage it change roles,
 * remove people, withdraw invitations and invite others. Members and invitations are separate
 * queries whose results form one list. Role changes, removals and withdrawn invitations run
 * through change, which locks the controls, sends the request and invalidates the project's people
 * queries. InvitePicker does the same for a new invitation, and gets the ids that are already
 * taken from the section so that it doesn't offer them.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { LogOut, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type InvitedRole,
  PROJECT,
  PROJECT_ROLES,
  type ProjectMemberRecord,
  type ProjectRecord,
  type ProjectRole,
} from "#protocol/api/project.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { MemberApiService } from "#src/accounts/memberApi.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { reloadSpaces } from "#src/spaces/useSpaceStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ComboboxSelect } from "#src/ui/combobox.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { toast } from "#src/ui/toast.tsx";
import { mayManage, nameOfMember, PROJECT_PEOPLE, useProjectMembers } from "../queries.ts";
import { useSpaceOnlineMembers } from "./useSpaceOnlineMembers.ts";

/** Who belongs to a project, as what, and who is there right now; and how others come in. */
export function TeamSpaceMembersSection({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation("project");
  const client = useQueryClient();
  // Undefined when no user is signed in; then no member row counts as the person's own.
  const ownId = useAuthStore((state) => state.user?.id);
  const { members, isPending, isError, refetch, isFetching } = useProjectMembers(project.id);
  const { isUserOnline } = useSpaceOnlineMembers(project.id);
  // Id of the membership or invitation being changed. The rows test it for null and not for their
  // own id, so one running change locks the role selects and the remove buttons of the whole list.
  const [busyId, setBusyId] = useState<string | null>(null);
  // The member whose removal waits for confirmation. It may be the person themselves, in which
  // case the dialog speaks of leaving instead of removing.
  const [leaving, setLeaving] = useState<ProjectMemberRecord | null>(null);
  // An archived project has no managers in this sense: even its owner sees roles as plain text and
  // gets no invite picker. Leaving stays possible, since that button also shows on one's own row.
  const isManager = mayManage(project.my_role) && !project.is_archived;
  // Asked for by managers alone. The default gives everybody else an empty list, so the rendering
  // below needs no special case.
  const { data: invitations = [] } = useQuery({
    queryKey: [PROJECT_PEOPLE, project.id, "invitations"],
    queryFn: async () => (await apiService.call(PROJECT.INVITATIONS(project.id))).invitations,
    enabled: isManager,
  });
  // Typed as a full record, so a role added to ProjectRole without a label here fails to compile.
  const roles: Record<ProjectRole, string> = {
    owner: t("organization:members.roles.owner"),
    admin: t("organization:members.roles.admin"),
    editor: t("organization:members.roles.editor"),
    viewer: t("organization:members.roles.viewer"),
  };

  // Shared by role changes, removals and withdrawn invitations. Errors end here as a toast with
  // whatFailed as the text for this action, so the returned promise resolves even when the request
  // was refused.
  const change = async (id: string, request: () => Promise<unknown>, whatFailed: string) => {
    setBusyId(id);
    try {
      await request();
      // The shortened key matches every query that starts with it, the invitations among them.
      // Awaiting it keeps the controls locked until the active lists are fetched again, so nobody
      // acts on old rows.
      await client.invalidateQueries({ queryKey: [PROJECT_PEOPLE, project.id] });
      // Not awaited: the member list doesn't need the spaces, so the controls needn't stay locked
      // for them.
      void reloadSpaces(project.organization_id);
    } catch (error) {
      toast.error(failureText(error, whatFailed));
    }
    setBusyId(null);
  };
  // The id is that of the membership, not the person's user_id, which the row uses for the avatar
  // and the online mark.
  const setRole = ({ id }: ProjectMemberRecord, role: ProjectRole) =>
    change(
      id,
      () => apiService.call(PROJECT.MEMBERSHIP_UPDATE(project.id, id), { method: "PATCH", body: { role } }),
      t("members.roleFailed", "角色修改失败"),
    );
  // Serves both for removing somebody and for leaving; the server call is the same, and just the
  // wording of the dialog differs.
  const remove = ({ id }: ProjectMemberRecord) =>
    change(
      id,
      () => apiService.call(PROJECT.MEMBERSHIP_REMOVE(project.id, id), { method: "DELETE" }),
      t("space:access.errors.removeMembershipFailed", "成员移除失败"),
    );
  // Takes the invitation's id, not the invited person's. It runs straight from the button, without
  // a confirm dialog.
  const uninvite = (id: string) =>
    change(
      id,
      () => apiService.call(PROJECT.UNINVITE(project.id, id), { method: "DELETE" }),
      t("members.uninviteFailed", "邀请撤回失败"),
    );

  // Replaces the section only when there is nothing to show. If a later refetch fails, the members
  // that were loaded before stay on screen.
  if (isError && members.length === 0)
    return (
      <LoadFailure
        title={t("space:access.errors.fetchMembershipsFailed", "成员列表加载失败")}
        onRetry={() => void refetch()}
        isRetrying={isFetching}
      />
    );
  return (
    <ListCard
      title={t("members.title", "Project 成员")}
      action={
        isManager && (
          <InvitePicker
            project={project}
            known={[...members, ...invitations.map(({ user }) => ({ user_id: user.id }))].map(
              ({ user_id }) => user_id,
            )}
          />
        )
      }
    >
      {isPending && (
        <li className="px-4 py-2">
          <ListRowsSkeleton count={2} leadingShape="avatar" />
        </li>
      )}
      {members.map((member) => {
        const name = nameOfMember(member);
        // One's own row gets the leave button whatever the role. A viewer thus sees a single
        // button in the list, on their own row, and plain text for the roles.
        const isSelf = member.user_id === ownId;
        // only owners make others owners, or take that from them
        const maySet = isManager && (member.role !== "owner" || project.my_role === "owner");
        // Leaves out the owner role unless the person is an owner or the member already is one. An
        // admin can thus move an editor to another role but finds no owner entry, while an owner
        // does.
        const offered = PROJECT_ROLES.filter(
          (role) => role !== "owner" || project.my_role === "owner" || member.role === "owner",
        );
        return (
          <li key={member.id} className="flex min-h-12 items-center gap-3 py-1 pr-2 pl-4">
            <span className="relative flex">
              <UserAvatar name={name} avatarUrl={member.user.avatar} seed={member.user_id} decorative />
              {isUserOnline(member.user_id) && (
                <span
                  role="img"
                  aria-label={t("members.online", "在线")}
                  className="absolute -right-0.5 -bottom-0.5 size-2.5 rounded-full border-2 border-surface bg-success"
                />
              )}
            </span>
            <span className="min-w-0 flex-1 truncate">{name}</span>
            {maySet ? (
              <Select
                quiet
                align="end"
                aria-label={t("members.roleOf", "{{name}} 的角色", { name })}
                value={member.role}
                disabled={busyId !== null}
                onValueChange={(role) => void setRole(member, role)}
                options={offered.map((value) => ({ value, label: roles[value] }))}
              />
            ) : (
              <span className="px-2 text-muted">{roles[member.role]}</span>
            )}
            {(isSelf || maySet) && (
              <IconButton
                label={
                  isSelf ? t("members.leave", "退出 Project") : t("members.remove", "移出 {{name}}", { name })
                }
                disabled={busyId !== null}
                onClick={() => setLeaving(member)}
              >
                {isSelf ? <LogOut size={16} /> : <X size={16} />}
              </IconButton>
            )}
          </li>
        );
      })}
      {invitations.map(({ id, user, role }) => (
        <li key={id} className="flex min-h-12 items-center gap-3 py-1 pr-2 pl-4 text-muted">
          <UserAvatar name={user.nickname} avatarUrl={user.avatar} seed={user.id} decorative />
          <span className="min-w-0 flex-1 truncate">{user.nickname || user.username}</span>
          <Badge>{t("members.invited", "已邀请")}</Badge>
          <span className="px-2">{roles[role]}</span>
          <IconButton
            label={t("members.uninvite", "撤回邀请")}
            disabled={busyId !== null}
            onClick={() => void uninvite(id)}
          >
            <X size={16} />
          </IconButton>
        </li>
      ))}
      <ConfirmDialog
        open={leaving !== null}
        onOpenChange={() => setLeaving(null)}
        variant="destructive"
        title={
          leaving?.user_id === ownId
            ? t("members.leaveTitle", "退出「{{name}}」？", { name: project.name })
            : t("members.removeTitle", "将 {{name}} 移出 Project？", {
                name: leaving ? nameOfMember(leaving) : "",
              })
        }
        description={t("members.removeHint", "未完成的任务会退回给创建人，已产出的内容留在 Project 中。")}
        confirmText={
          leaving?.user_id === ownId ? t("members.leave", "退出 Project") : t("members.removeAction", "移出")
        }
        onConfirm={() => leaving && remove(leaving)}
      />
    </ListCard>
  );
}

/** Somebody of the organisation who doesn't belong to the project yet. */
function InvitePicker({ project, known }: { project: ProjectRecord; known: readonly string[] }) {
  const { t } = useTranslation("project");
  const client = useQueryClient();
  // Null until somebody is chosen, and again after a sent invitation.
  const [personId, setPersonId] = useState<string | null>(null);
  const [role, setRole] = useState<InvitedRole>("editor");
  const [isBusy, setIsBusy] = useState(false);
  // The key names the organisation and not the project, so the pickers of its different projects
  // share one cached list.
  const { data } = useQuery({
    queryKey: ["organization-members", project.organization_id],
    queryFn: () => MemberApiService.getMembers(project.organization_id),
  });
  // If u1 and u2 are members, u3 is invited and the organisation has u1 to u4, then just u4 is
  // offered. Before the data arrives the list is empty.
  const others = (data?.members ?? []).filter(({ user_id }) => !known.includes(user_id));
  // Tests data first, so the picker stays in place while loading and goes away once it is certain
  // that nobody is left to invite.
  if (data && others.length === 0) return null;

  const invite = async () => {
    // The button is disabled without a choice as well; here the check also narrows personId to a
    // string for the request body.
    if (!personId) return;
    setIsBusy(true);
    try {
      await apiService.call(PROJECT.INVITE(project.id), { body: { user_id: personId, role } });
      toast({
        title: t("members.inviteSent", "邀请已发送"),
        description: t(
          "members.inviteSentHint",
          "成员在自己的设备上接受后会加入本项目，并获得专属执行工作空间。",
        ),
        variant: "success",
      });
      // Disables the button until the next choice, so a second click doesn't invite the same
      // person again. The role is kept for inviting several people in a row. After a failure this
      // line isn't reached, and the choice stays for another try.
      setPersonId(null);
      // Fetches the invitations again, which brings the invited person into known and so takes
      // them out of the options.
      await client.invalidateQueries({ queryKey: [PROJECT_PEOPLE, project.id] });
    } catch (error) {
      toast.error(failureText(error, t("members.inviteFailed", "邀请成员失败")));
    }
    setIsBusy(false);
  };
  return (
    <div className="mr-2 flex items-center gap-1.5">
      <ComboboxSelect
        aria-label={t("members.choose", "选择成员")}
        value={personId}
        placeholder={t("members.choose", "选择成员")}
        options={others.map(({ user_id, user }) => ({
          value: user_id,
          label: user.nickname || user.username || user_id,
        }))}
        onSelect={setPersonId}
        popoverAlign="end"
        disabled={isBusy}
      />
      <Select
        aria-label={t("members.role", "角色")}
        value={role}
        onValueChange={setRole}
        disabled={isBusy}
        options={(["admin", "editor", "viewer"] as const).map((value) => ({
          value,
          label: t(`organization:members.roles.${value}`),
        }))}
      />
      <Button disabled={!personId} loading={isBusy} onClick={() => void invite()}>
        {t("members.invite", "邀请")}
      </Button>
    </div>
  );
}
