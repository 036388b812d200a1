/*
 * Draws the expiry banner only while the billing service is enabled for the selected organisation,
 * and keeps its module behind a dynamic import.
 */
import { useOrganizationServiceSwitch } from "#src/accounts/organizationServiceSwitch.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

/**
 * The module exports the banner by name, so it is handed on here under default.
 */
const Banner = late(async () => ({
  default: (await import("./membership/expiredBanner.tsx")).MembershipExpiredBanner,
}));

/** Says that the organisation's plan has expired, on installations that sell any. */
export function MembershipExpiredBannerHost() {
  // Undefined while no organisation is selected.
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  const { enabled } = useOrganizationServiceSwitch("billing", organizationId);
  return (
    enabled && (
      <LateParts>
        <Banner />
      </LateParts>
    )
  );
}
