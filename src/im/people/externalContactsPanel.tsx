/*
 * Shows either the external contacts or the invitations of one direction, and carries out what is
 * done to them. Each action runs through work, which holds a single busy id and clears the last
 * error. Changes to contacts and invitations go to the server first and then reload the shared
 * query, from which the lists are drawn again. Removing a contact takes a confirmation before it
 * starts.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  EXTERNAL_CONTACT,
  type ExternalContactRecord,
  type ExternalInvitationRecord,
} from "#protocol/api/im.ts";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { LoadFailure, StatusNotice } from "#src/ui/notices.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useIMStore } from "../useIMStore.ts";
import { organizationToAcceptAs } from "./acceptAs.ts";
import { type ContactsTab, useContactsView } from "./contactsView.ts";
import { readExternalContacts, reloadExternalContacts, useExternalContacts } from "./externalContacts.ts";
import { ExternalContactsList } from "./externalContactsList.tsx";
import { ExternalInvitationsList, type InvitationAction } from "./externalInvitationsList.tsx";

const log = createLogger("ExternalContacts");

interface ExternalContactsPanelProps {
  organizationId: string;
  tab: Exclude<ContactsTab, "colleagues">;
  onInvite: () => void;
}

/** People of other organisations, and invitations from and to them. One thing is done at a time. */
export function ExternalContactsPanel({ organizationId, tab, onInvite }: ExternalContactsPanelProps) {
  const { t } = useTranslation("kivchat");
  const own = useOrganizationStore((state) => state.organizations);
  const organizations = own.map((one) => ({ id: one.id, name: shownNameOf(t, one) }));
  // The query keeps its last data when a later fetch fails, so the load failure below appears only
  // if nothing has been loaded yet.
  const { data, isError, isFetching, refetch } = useExternalContacts(organizationId);
  // Holds an invitation id or a contact id, depending on the action; an empty string means that
  // nothing is running.
  const [busyId, setBusyId] = useState("");
  const [error, setError] = useState("");
  // The organisation picked for accepting, by invitation id. An invitation without an entry passes
  // undefined on to organizationToAcceptAs.
  const [acceptAs, setAcceptAs] = useState<Readonly<Record<string, string>>>({});
  // The contact that waits for confirmation; null keeps the dialog away.
  const [removed, setRemoved] = useState<ExternalContactRecord | null>(null);

  // While one action runs, another is dropped silently and not queued. The callbacks must handle
  // their own failures: if one threw, the last line would not be reached and the busy id would
  // block further actions.
  async function work(id: string, doIt: () => Promise<void>) {
    if (busyId) return;
    setBusyId(id);
    setError("");
    await doIt();
    setBusyId("");
  }

  const resolve = (invitation: ExternalInvitationRecord, action: InvitationAction) =>
    work(invitation.invitation_id, async () => {
      const { invitation_id: id } = invitation;
      const chosen = organizationToAcceptAs(invitation, organizations, organizationId, acceptAs[id]);
      // Only accepting needs a chosen organisation. Other actions go on without one and are sent
      // in the name of the organisation on view. Returning here still lets work clear the busy id.
      if (action === "accept" && !chosen)
        return setError(
          t("externalContacts.errors.noEligibleOrganization", "需要加入对方组织以外的组织才能接受"),
        );
      try {
        // The check above has already returned for an accept without a choice, which is what the
        // non-null assertions rely on.
        const body = { organization_id: action === "accept" ? chosen!.id : organizationId };
        await apiService.call(EXTERNAL_CONTACT.RESOLVE(id, action), { body });
        if (action === "accept")
          toast.success(
            t("externalContacts.acceptedAs", "已以「{{organization}}」接受邀请", {
              organization: chosen!.name,
            }),
          );
        // Waiting for the reload keeps the row busy until the lists have been fetched again, so
        // the answered invitation can't be pressed in between.
        await reloadExternalContacts();
        // the new contact stands there, to be written to
        const isLast = data?.invitations.every(
          (other) => other.direction !== "incoming" || other.invitation_id === id,
        );
        // The data here is from the render before the answer and still contains this invitation,
        // hence its own id is passed over. With A and B incoming, accepting A stays on the tab
        // because of B; with A incoming and C outgoing, it moves on. It also stays if the
        // invitation was accepted for another organisation, as the contact isn't in this list
        // then.
        if (action === "accept" && isLast && chosen!.id === organizationId)
          useContactsView.setState({ tab: "external" });
      } catch (failure) {
        log.warn("Failed to resolve contact invitation", action, id, organizationId);
        // Awaited, so the second look at the server still counts as part of the same action.
        await tellUnresolved(id, failure);
      }
    });

  /** The other side may have answered in the same moment: then all is well. */
  async function tellUnresolved(invitationId: string, failure: unknown) {
    const whatFailed = t("externalContacts.errors.resolveFailed", "处理邀请失败，请稍后重试");
    // Only a conflict, status 409, is worth a second look; other failures are told at once.
    if (!(failure instanceof ApiError && failure.status === 409))
      return setError(failureText(failure, whatFailed));
    // A failed read becomes undefined and is treated like an invitation that is still open: the
    // error shows. If the read succeeds and the invitation is gone, nothing is said. The read goes
    // through the same query key as the panel, so the lists take over its result as well.
    const now = await readExternalContacts(organizationId).catch(() => undefined);
    if (!now || now.invitations.some(({ invitation_id: id }) => id === invitationId)) setError(whatFailed);
  }

  // Blocking, unblocking and removing differ only in the action sent, and in the success message
  // that removing alone gets. The reload is what makes the row change, as nothing is altered
  // locally beforehand.
  const change = (contact: ExternalContactRecord, action: "block" | "unblock" | "remove") =>
    work(contact.contact_id, async () => {
      try {
        const body = { organization_id: organizationId };
        await apiService.call(EXTERNAL_CONTACT.CHANGE(contact.contact_id, action), { body });
        if (action === "remove") toast.success(t("externalContacts.removed", "联系人已移除"));
        await reloadExternalContacts();
      } catch (failure) {
        log.warn("Failed to update external contact", organizationId, contact.contact_id, action);
        setError(
          failureText(failure, t("externalContacts.errors.updateFailed", "更改联系人失败，请稍后重试")),
        );
      }
    });

  // Opening a conversation leaves the contacts as they are, so there is no reload. Its failure is
  // told in a toast and not in the notice above the list.
  const openDirect = ({ contact_id: id }: ExternalContactRecord) =>
    work(id, async () => {
      try {
        await useIMStore
          .getState()
          .createConversationAndActivate({ organizationId, kind: "dm", externalContactIds: [id] });
      } catch (failure) {
        log.warn("Failed to open external contact DM", organizationId, id, failure);
        toast.error(t("contactCardDMFailed", "无法打开私信"));
      }
    });

  // For the "external" tab this yields "outgoing", but the value is used only where invitations
  // are drawn.
  const direction = tab === "incoming" ? "incoming" : "outgoing";
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto flex w-full max-w-190 flex-col gap-2 px-5 py-4">
        {error && <StatusNotice tone="danger" description={error} />}
        {!data ? (
          isError ? (
            <LoadFailure
              title={t("contactPickerLoadFailed", "加载成员失败")}
              isRetrying={isFetching}
              onRetry={() => void refetch()}
            />
          ) : (
            <ListRowsSkeleton showPreview={false} leadingShape="avatar" />
          )
        ) : tab === "external" ? (
          <ExternalContactsList
            contacts={data.contacts}
            busyId={busyId}
            onInvite={onInvite}
            onOpenDM={(contact) => void openDirect(contact)}
            onBlock={(contact) => void change(contact, "block")}
            onUnblock={(contact) => void change(contact, "unblock")}
            onRemove={setRemoved}
          />
        ) : (
          <ExternalInvitationsList
            invitations={data.invitations.filter((invitation) => invitation.direction === direction)}
            busyId={busyId}
            organizations={organizations}
            organizationId={organizationId}
            acceptAs={acceptAs}
            setAcceptAs={setAcceptAs}
            onAction={(invitation, action) => void resolve(invitation, action)}
          />
        )}
      </div>
      {removed && (
        <ConfirmDialog
          open
          onOpenChange={() => setRemoved(null)}
          title={t("externalContacts.remove", "移除联系人")}
          description={t("externalContacts.removeConfirm", "移除「{{name}}」吗？你们将无法再互相发消息。", {
            name: removed.display_name,
          })}
          confirmText={t("externalContacts.remove", "移除联系人")}
          variant="destructive"
          onConfirm={() => change(removed, "remove")}
        />
      )}
    </div>
  );
}
