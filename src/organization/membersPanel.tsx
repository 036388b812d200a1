/*
 * Builds the members page for the selected organisation, or a hint to create one when the account
 * is personal. Members and the viewer's role come from the organisation store, invitations from
 * their own query, and both meet in one page. The viewer's role gates everything about
 * invitations: the button, the query, the lists and the dialog. Whether the invite dialog is open
 * is kept in a shared store, so it can be opened from outside this page too.
 */
import { UserPlus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListCard, Page } from "#src/ui/page.tsx";
import { CreateOrganizationDialogHost } from "./createOrganizationDialogHost.tsx";
import { setInviting, useInvitingStore } from "./invitePeople.ts";
import { InviteDialog } from "./members/inviteDialog.tsx";
import { LinkInvitationRow, PendingInvitationRow } from "./members/invitationRows.tsx";
import { MemberList } from "./members/memberList.tsx";
import { mayManageMembers, rolesToGive } from "./members/rights.ts";
import { useInvitations } from "./members/useInvitations.ts";

/** The settings section with the people of the organisation that the workbench is in. */
export default function OrganizationMembersPanel() {
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  if (!organization) return null;
  // The key mounts Members afresh for each organisation, so a search text, an open dialog or a
  // running cancellation doesn't carry over to the next one.
  return organization.type === "personal" ? (
    <PersonalHint />
  ) : (
    <Members key={organization.id} organization={organization} />
  );
}

/**
 * Joins the people with the invitations still open. The list of members is there for everybody,
 * while the rest appears only for those who may manage.
 */
function Members({ organization }: { organization: Organization }) {
  const { t } = useTranslation("organization");
  // Undefined while there is no user; the list then marks nobody as "you".
  const userId = useAuthStore((state) => state.user?.id);
  const { members, currentUserRole: ownRole } = useOrganizationStore();
  const mayManage = mayManageMembers(ownRole);
  // Without the right to manage, the hook gives an empty list, so the two invitation cards further
  // down need no check of their own.
  const { invitations, error, refetch, cancellingId, cancel } = useInvitations(organization.id, mayManage);
  // The store holds the id of the organisation being invited to, so a request for another one
  // opens nothing here. The check of the right comes on top, since the store knows nothing of
  // roles.
  const isInviting = useInvitingStore((state) => state.organizationId === organization.id) && mayManage;
  // Links are listed apart from the rest, in a row of their own kind.
  const links = invitations.filter(({ invite_type }) => invite_type === "link");
  // Defined as whatever isn't a link, so each invitation lands in exactly one of the two lists,
  // even one of a further type.
  const others = invitations.filter(({ invite_type }) => invite_type !== "link");

  // The hint to invite somebody needs exactly one member and no invitations: a second member or a
  // single open link is enough to drop it. Both cards compare the one cancellingId with their own
  // rows, so just the row being cancelled shows as loading. The invite dialog gets the roles that
  // the viewer may give, and refetch brings in what it has created.
  return (
    <Page
      title={t("members.title")}
      subtitle={t("members.subtitle", { name: organization.name, count: members.length })}
      actions={
        mayManage && (
          <Button
            variant="primary"
            icon={<UserPlus size={14} />}
            data-onboarding-target="new-user-organization-invite-button"
            onClick={() => setInviting(true)}
          >
            {t("members.actions.invite")}
          </Button>
        )
      }
    >
      <MemberList organizationId={organization.id} members={members} ownId={userId} ownRole={ownRole} />
      {mayManage && members.length === 1 && invitations.length === 0 && (
        <EmptyState
          className="py-6"
          icon={<UserPlus size={24} strokeWidth={1.5} aria-hidden />}
          title={t("members.empty.title")}
          description={t("members.empty.hint")}
        />
      )}
      {mayManage && error && (
        <StatusNotice
          tone="danger"
          description={t("invitation.errors.listFailed")}
          actions={
            <Button size="small" onClick={refetch}>
              {t("common:retry")}
            </Button>
          }
        />
      )}
      {others.length > 0 && (
        <ListCard title={t("members.pendingInvitations", { count: others.length })}>
          {others.map((invitation) => (
            <li key={invitation.id}>
              <PendingInvitationRow
                invitation={invitation}
                isCancelling={cancellingId === invitation.id}
                onCancel={cancel}
              />
            </li>
          ))}
        </ListCard>
      )}
      {links.length > 0 && (
        <ListCard title={t("members.linkInvitations", { count: links.length })}>
          {links.map((invitation) => (
            <li key={invitation.id}>
              <LinkInvitationRow
                invitation={invitation}
                isCancelling={cancellingId === invitation.id}
                onCancel={cancel}
              />
            </li>
          ))}
        </ListCard>
      )}
      {isInviting && (
        <InviteDialog
          organizationId={organization.id}
          roles={rolesToGive(ownRole)}
          onInvited={refetch}
          onClose={() => setInviting(false)}
        />
      )}
    </Page>
  );
}

/** Says why there are no others here: nobody joins somebody's personal account. */
function PersonalHint() {
  const { t } = useTranslation("organization");
  const kitTexts = useKitTexts();
  // Kept locally, unlike the state of the invite dialog, as only the button below opens this one.
  const [isCreating, setIsCreating] = useState(false);
  return (
    <Page title={t("members.title")}>
      <EmptyState
        layout="card"
        className="py-8"
        icon={<UserPlus size={16} aria-hidden />}
        description={t("members.personalHint")}
        action={
          <Button variant="primary" onClick={() => setIsCreating(true)}>
            {kitTexts("organizationDialog.title")}
          </Button>
        }
      />
      <CreateOrganizationDialogHost isOpen={isCreating} onClose={() => setIsCreating(false)} />
    </Page>
  );
}
