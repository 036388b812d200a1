import { useOfferedServices } from "#src/accounts/organizationServiceSwitch.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { SettingsSection } from "#src/shell/settingsSections.ts";
import { allSections } from "./panels/sections.ts";

/** Whether the person has this page of the settings here; nothing while it isn't known yet. */
export function useIsSectionOffered(): (section: SettingsSection) => boolean | undefined {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const isAlone = useOrganizationStore((state) => state.isPersonalContext());
  const isServiceOffered = useOfferedServices(organizationId);
  return ({ service, isForTeams }) => {
    if (isForTeams && isAlone) return false;
    return service === undefined || isServiceOffered(service);
  };
}

/** All pages of the settings that the person and their organisation have. */
export function useOfferedSections(): SettingsSection[] {
  const isOffered = useIsSectionOffered();
  return allSections().filter((section) => isOffered(section) === true);
}
