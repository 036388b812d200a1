/*
 * Shows the current organisation as a button whose menu switches to another one, opens its
 * settings, invites people, or leads to creating or joining one. The stores hold the list, the
 * current organisation and the two loading flags; the component itself keeps only whether the
 * creation dialog is open. Choosing an entry hands its id to openOrganization, and the button
 * follows what the store then reports. The entries for inviting and for settings need a current
 * organisation, while creating and joining are offered without one too.
 */
import { Building2, Link, Plus, Settings, UserPlus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useInvitationLinkStore } from "#src/accounts/invitationLink.ts";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { shownNameOf } from "#src/accounts/organizationName.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { invitePeople } from "#src/organization/invitePeople.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#src/ui/menu.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { OrganizationLogo } from "./organizationLogo.tsx";

/**
 * The module exports the dialog by name, so the loader passes it on as the default export. The
 * import stands inside the function, which keeps the dialog's code out of this module's static
 * imports.
 */
const CreateOrganizationDialogHost = late(async () => ({
  default: (await import("#src/organization/createOrganizationDialogHost.tsx")).CreateOrganizationDialogHost,
}));

/** The organisation in which the window works, with the way into another one. */
export function OrganizationSwitcher() {
  const { t } = useTranslation(["settings", "workspace", "organization"]);
  const kitTexts = useKitTexts();
  const organizations = useOrganizationStore((state) => state.organizations);
  const current = useOrganizationStore((state) => state.getEffectiveOrganization());
  // Counts only while there is no current organisation: then the spinner stands in for the empty
  // sign. Loading the list again with one selected leaves its logo in place.
  const isLoadingList = useOrganizationStore((state) => state.isLoadingList);
  // Puts the spinner over a known logo as well and marks the button as busy. The button isn't
  // disabled meanwhile, so the menu can still be opened.
  const isSelecting = useOrganizationStore((state) => state.isSelecting);
  const askForLink = useInvitationLinkStore((state) => state.askForLink);
  // The role alone doesn't bring the entry: the current organisation must also be a team, so an
  // admin of a personal account sees no invitation.
  const mayInvite = useHasRole("admin");
  // The dialog is mounted only while this is true, so closing it drops its state. It stands beside
  // the menu, not in its content, and so doesn't go away when the menu closes.
  const [isCreating, setIsCreating] = useState(false);
  const name = current ? shownNameOf(t, current) : t("teamSwitcher.empty", "暂无组织");
  return (
    <>
      {/* not modal: the tour of a new user stands beside the open menu */}
      <Menu modal={false}>
        <MenuTrigger>
          <button
            type="button"
            title={name}
            aria-busy={isSelecting}
            data-onboarding-target="new-user-organization-team-switcher"
            className="flex size-10 items-center justify-center rounded-card hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring data-[state=open]:bg-hover"
          >
            <span className="sr-only">
              {t("teamSwitcher.label", "切换组织")} {name}
            </span>
            {isSelecting || (!current && isLoadingList) ? (
              <Spinner size={20} />
            ) : current ? (
              <OrganizationLogo organization={current} size={32} />
            ) : (
              <Building2 size={20} aria-hidden className="text-muted" />
            )}
          </button>
        </MenuTrigger>
        <MenuContent side="right" className="min-w-56">
          <MenuLabel>{t("teamSwitcher.label", "切换组织")}</MenuLabel>
          <MenuRadioGroup value={current?.id} onValueChange={(id) => void openOrganization(id)}>
            {organizations.map((organization) => (
              <MenuRadioItem
                key={organization.id}
                value={organization.id}
                icon={<OrganizationLogo organization={organization} />}
              >
                {shownNameOf(t, organization)}
              </MenuRadioItem>
            ))}
          </MenuRadioGroup>
          {current && (
            <>
              <MenuSeparator />
              {current.type === "team" && mayInvite && (
                <MenuItem icon={<UserPlus />} onSelect={invitePeople}>
                  {t("organization:members.actions.invite")}
                </MenuItem>
              )}
              <MenuItem icon={<Settings />} onSelect={openOrganizationSettings}>
                {current.type === "team" ? t("organization:settings.title") : t("settings:title")}
              </MenuItem>
            </>
          )}
          <MenuSeparator />
          <MenuItem
            icon={<Plus />}
            data-onboarding-target="new-user-organization-create-team"
            onSelect={() => setIsCreating(true)}
          >
            <span data-onboarding-target="new-user-organization-create-team-label">
              {kitTexts("organizationDialog.title")}
            </span>
          </MenuItem>
          <MenuItem icon={<Link />} onSelect={askForLink}>
            {t("workspace:invitation.link.title", "通过邀请链接加入")}
          </MenuItem>
        </MenuContent>
      </Menu>
      {isCreating && (
        <LateParts>
          <CreateOrganizationDialogHost isOpen onClose={() => setIsCreating(false)} />
        </LateParts>
      )}
    </>
  );
}

/**
 * Runs on a click, outside rendering, so it reads the store through getState and subscribes to
 * nothing.
 */
const openOrganizationSettings = () =>
  useSettingsSpaceStore.getState().setRoute({ category: "organization", section: "general" });
