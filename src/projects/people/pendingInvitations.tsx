/*
 * Shows the open project invitations of one organisation with buttons to accept or decline. Both
 * buttons go through answer, which locks the rows, runs the given work, turns a failure into a
 * toast and then refreshes the invitation store. An answered invitation leaves the list through
 * that refresh, not by a change made here.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT } from "#protocol/api/project.ts";
import { apiService } from "#src/services/api.ts";
import { inWords } from "#src/services/failureText.ts";
import { type ProjectInvitation, useProjectInvitationsStore } from "#src/spaces/projectInvitations.ts";
import { acceptProjectInvitation } from "#src/spaces/projectWorkspaces.ts";
import { Button } from "#src/ui/button.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";

interface PendingProjectInvitationsProps {
  organizationId: string;
  /**
   * Called with the project's id once the acceptance has gone through, not after a failure or a
   * refusal.
   */
  onAccepted: (projectId: string) => void;
}

/** The projects of an organisation that wait for the person's yes. Nothing when there are none. */
export function PendingProjectInvitations({ organizationId, onAccepted }: PendingProjectInvitationsProps) {
  const { t } = useTranslation("project");
  const pending = useProjectInvitationsStore((state) => state.pending);
  // Id of the invitation being answered. While it is set the buttons of the other rows are
  // disabled too, so answers go out one after another.
  const [busyId, setBusyId] = useState<string | null>(null);
  // The store's list can span several organisations, so it is narrowed to this one before the
  // check for emptiness.
  const own = pending.filter(({ organization_id }) => organization_id === organizationId);
  if (own.length === 0) return null;

  // Shows an error's message as it stands, so the work passed in has to reject with text fit for
  // the person.
  const answer = async ({ id }: ProjectInvitation, work: () => Promise<unknown>) => {
    setBusyId(id);
    try {
      await work();
    } catch (error) {
      toast.error((error as Error).message);
    }
    // Runs after a failure as well, because the invitation may have changed in the meantime. The
    // buttons stay locked until the list is fresh.
    await useProjectInvitationsStore.getState().refresh();
    setBusyId(null);
  };
  // A rejection skips the toast and onAccepted and ends up in answer, which reports it. On success
  // onAccepted runs before the refresh.
  const accept = async (invitation: ProjectInvitation) => {
    await acceptProjectInvitation(invitation);
    toast({
      title: t("invitations.joined", "已加入 Project"),
      description: t("invitations.workspaceReady", "已为你准备独立执行工作空间。"),
      variant: "success",
    });
    onAccepted(invitation.project_id);
  };
  // Goes through inWords with a fallback text, since answer prints the message without adding
  // words of its own.
  const decline = ({ id }: ProjectInvitation) =>
    inWords(
      apiService.call(PROJECT.RESPOND(id), { body: { accept: false } }),
      t("task.actionFailed", "操作失败，请重试"),
    );
  return (
    <ListCard title={t("invitations.title", "待加入 Project")}>
      {own.map((invitation) => (
        <li key={invitation.id} className="flex flex-wrap items-center gap-2 px-4 py-2.5">
          <span className="min-w-0 flex-[1_1_10rem]">
            <span className="block truncate font-semibold">{invitation.project_name}</span>
            <span className="block truncate text-sm text-muted">
              {t("invitations.invitedBy", "{{name}} 邀请你加入", {
                name: invitation.invited_by?.nickname || t("invitations.member", "成员"),
              })}
            </span>
          </span>
          <Button
            disabled={busyId !== null}
            onClick={() => void answer(invitation, () => decline(invitation))}
          >
            {t("assignment.decline", "拒绝")}
          </Button>
          <Button
            variant="primary"
            loading={busyId === invitation.id}
            disabled={busyId !== null && busyId !== invitation.id}
            onClick={() => void answer(invitation, () => accept(invitation))}
          >
            {busyId === invitation.id
              ? t("invitations.preparing", "准备中…")
              : t("invitations.accept", "接受")}
          </Button>
        </li>
      ))}
    </ListCard>
  );
}
