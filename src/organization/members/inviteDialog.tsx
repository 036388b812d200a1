import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { IS_BACKEND_HERE } from "#src/services/apiConfig.ts";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { InviteByLink } from "./inviteByLink.tsx";
import { InvitePerson, PERSONAL_WAYS, type PersonalWay } from "./invitePerson.tsx";

export interface InviteDialogProps {
  organizationId: string;
  /** The roles that the user may give. */
  roles: readonly OrganizationRole[];
  onInvited: () => void;
  onClose: () => void;
}

/** Invites people one by one, or anybody who gets a link. Stays open for the next. */
export function InviteDialog({ organizationId, roles, onInvited, onClose }: InviteDialogProps) {
  const { t } = useTranslation("settings");
  const [way, setWay] = useState<PersonalWay | "link">("email");
  const [chosenRole, setRole] = useState<OrganizationRole>("editor");
  // who has handed the organisation on may give fewer
  const role = roles.includes(chosenRole) ? chosenRole : "editor";
  // what was typed for one way is still there after a look at another
  const [typed, setTyped] = useState({ email: "", phone: "", direct: "" });
  const shared = { organizationId, role, roles, onRoleChange: setRole, onInvited, onClose };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        className="max-w-[460px]"
        onOpenAutoFocus={(event) => {
          // who comes next is typed, not chosen among the tabs
          event.preventDefault();
          (event.currentTarget as HTMLElement).querySelector("input")?.focus();
        }}
      >
        <DialogHeader>
          <DialogTitle>{t("invite.title")}</DialogTitle>
          {IS_BACKEND_HERE && (
            <DialogDescription>{t("invite.onThisComputer", "面向使用这台电脑的人")}</DialogDescription>
          )}
        </DialogHeader>
        <Tabs look="segmented" value={way} onValueChange={setWay} className="gap-4">
          <TabList
            aria-label={t("invite.title")}
            className="w-full [&>button]:flex-1 [&>button]:justify-center"
          >
            <Tab value="email">{t("invite.emailTab")}</Tab>
            <Tab value="link">{t("invite.linkTab")}</Tab>
            <Tab value="phone">{t("invite.phoneTab")}</Tab>
            <Tab value="direct">{t("invite.userIdTab")}</Tab>
          </TabList>
          {PERSONAL_WAYS.map((personal) => (
            <TabPanel key={personal} value={personal}>
              <InvitePerson
                {...shared}
                way={personal}
                value={typed[personal]}
                onChange={(value) => setTyped((before) => ({ ...before, [personal]: value }))}
              />
            </TabPanel>
          ))}
          <TabPanel value="link">
            <InviteByLink {...shared} />
          </TabPanel>
        </Tabs>
      </DialogContent>
    </Dialog>
  );
}
