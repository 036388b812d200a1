/*
 * Shows the contacts page: a header with tabs and a button for inviting, and below it either the
 * colleagues or the external contacts. The chosen tab lives in a shared store, so code elsewhere
 * can set it before the page opens, while the open dialog is known to this component alone. The
 * external tabs share one panel, which is told by its tab what to show.
 */
import { UserPlus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { ContactsList } from "./people/contactsList.tsx";
import { type ContactsTab, useContactsView } from "./people/contactsView.ts";
import { useExternalContacts } from "./people/externalContacts.ts";
import { ExternalContactsPanel } from "./people/externalContactsPanel.tsx";
import { InviteContactDialog } from "./people/inviteContactDialog.tsx";

/** Whom one can write to: colleagues, and people of other organisations who know each other by invitation. */
export function ContactsPage() {
  const { t } = useTranslation("kivchat");
  // Without an organisation the id is empty, which also disables the button for inviting.
  const organizationId = useSelectedOrganizationId() ?? "";
  const tab = useContactsView((state) => state.tab);
  // Set by the button in the header and by the external panel alike, so both open the same dialog.
  const [isInviting, setInviting] = useState(false);
  // Asked for on the colleagues tab too, since the header counts the invitations whichever tab is
  // open.
  const { data } = useExternalContacts(organizationId);
  // Until the data has come the count is 0. Two incoming invitations and one outgoing give 2.
  const incoming = data?.invitations.filter(({ direction }) => direction === "incoming").length ?? 0;
  // With a count of 0 the spread adds nothing, so the tab has no icon at all instead of a badge
  // with a zero.
  const tabs: { value: ContactsTab; label: string; icon?: React.ReactNode }[] = [
    { value: "colleagues", label: t("contactsColleagues", "同事") },
    { value: "external", label: t("externalContacts.title", "外部联系人") },
    {
      value: "incoming",
      label: t("externalContacts.incoming", "收到的邀请"),
      ...(incoming > 0 && { icon: <Badge tone="count">{incoming}</Badge> }),
    },
    { value: "outgoing", label: t("externalContacts.outgoing", "已发送的邀请") },
  ];
  // The key makes React mount the external panel anew when the organisation changes, so no
  // component state passes from one to the other. The dialog is mounted only while it is open, and
  // so starts afresh each time.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-10 shrink-0 items-center gap-3 border-b border-line pr-3 pl-5">
        <h2 className="min-w-0 flex-1 truncate text-lg font-semibold">{t("contacts", "通讯录")}</h2>
        <SegmentedControl
          look="flat"
          aria-label={t("contacts", "通讯录")}
          value={tab}
          onValueChange={(next) => useContactsView.setState({ tab: next })}
          options={tabs}
        />
        <IconButton
          label={t("externalContacts.add", "添加外部联系人")}
          disabled={!organizationId}
          onClick={() => setInviting(true)}
        >
          <UserPlus size={16} />
        </IconButton>
      </header>
      {tab === "colleagues" ? (
        <ContactsList organizationId={organizationId} />
      ) : (
        <ExternalContactsPanel
          key={organizationId}
          organizationId={organizationId}
          tab={tab}
          onInvite={() => setInviting(true)}
        />
      )}
      {isInviting && (
        <InviteContactDialog organizationId={organizationId} onClose={() => setInviting(false)} />
      )}
    </div>
  );
}
