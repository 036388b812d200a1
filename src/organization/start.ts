/*
 * Registers the organisation's settings sections and keeps billing views up to date for the life
 * of the window. The sections are handed over as data, with panels that are imported on demand.
 * Billing changes arrive from the gateway or after a reconnect and go out again as one window
 * event, so this code needn't know who listens. Billing notices are tied to the membership
 * section, whose name must therefore be the same in the registration and in the route that a
 * notice opens.
 */
import {
  Building2,
  ChartColumn,
  Cpu,
  CreditCard,
  HardDrive,
  LayoutGrid,
  ShieldCheck,
  ToggleRight,
  Trash2,
  UsersRound,
} from "lucide-react";
import { PAYMENT_EVENT } from "#protocol/api/payment.ts";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { BILLING_REFRESH } from "./membership/refresh.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  // Keeps no handle for taking its registrations back, which is why a single call per window
  // matters.
  followBilling();
  // Each Panel wraps a dynamic import, so registering a section doesn't load its code. Titles and
  // the entries in holds are translation keys, not finished texts, and have to exist in the
  // settings texts.
  registerSettingsSections(
    {
      group: "team",
      category: "organization",
      section: "general",
      titleKey: "settings:sections.organizationGeneral",
      holds: [
        "settings:settings.danger.transferTitle",
        "settings:settings.danger.leaveTitle",
        "settings:settings.danger.deleteTitle",
      ],
      icon: Building2,
      Panel: preloadable(() => import("./general/generalPanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "teamMembers",
      titleKey: "settings:sections.teamMembers",
      holds: ["settings:invite.title", "settings:memberBudget.everybody"],
      icon: UsersRound,
      Panel: preloadable(() => import("./membersPanel.tsx")),
      tourTarget: "new-user-organization-members-entry",
    },
    {
      group: "team",
      category: "organization",
      section: "llm",
      titleKey: "settings:sections.models",
      icon: Cpu,
      Panel: preloadable(() => import("./organizationModelSettings.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "organizationApps",
      titleKey: "settings:sections.organizationApps",
      icon: LayoutGrid,
      Panel: preloadable(() => import("#src/apps/appMarketplacePanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "approvals",
      titleKey: "settings:sections.approvals",
      icon: ShieldCheck,
      Panel: preloadable(() => import("./approvalsPanel.tsx")),
      isForTeams: true,
    },
    {
      group: "team",
      category: "organization",
      section: "usage",
      titleKey: "settings:sections.organizationUsage",
      icon: ChartColumn,
      Panel: preloadable(() => import("./usage/usagePanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "membership",
      titleKey: "settings:sections.membershipWallet",
      holds: [
        "settings:membership.tabs.plan",
        "settings:membership.buy.credits",
        "settings:membership.tabs.orders",
      ],
      icon: CreditCard,
      Panel: preloadable(() => import("./membership/membershipPanel.tsx")),
      service: "billing",
    },
    {
      group: "team",
      category: "organization",
      section: "services",
      titleKey: "settings:sections.organizationServices",
      holds: [
        "settings:organizationServices.summary.autoTopupLabel",
        "settings:organizationServices.summary.lowBalanceLabel",
      ],
      icon: ToggleRight,
      Panel: preloadable(() => import("./services/servicesPanel.tsx")),
      service: "billing",
    },
    {
      group: "team",
      category: "organization",
      section: "storage",
      titleKey: "settings:sections.storageStatus",
      icon: HardDrive,
      Panel: preloadable(() => import("./storage/storagePanel.tsx")),
    },
    {
      group: "team",
      category: "organization",
      section: "trashedResources",
      titleKey: "settings:sections.systemCenter",
      icon: Trash2,
      Panel: preloadable(() => import("./trash/trashPanel.tsx")),
    },
  );
}

/** What the organisation buys and pays, also in another window or on another device. */
function followBilling(): void {
  // The event carries no details: whoever listens for BILLING_REFRESH learns that something
  // changed, not what, and has to fetch for itself.
  const refresh = () => void window.dispatchEvent(new Event(BILLING_REFRESH));
  // The current organisation is asked for when the event arrives, not when the listener is set up,
  // so switching organisations needs no new registration. Changes in other organisations are
  // dropped.
  getGateway().on(PAYMENT_EVENT.CHANGED, ({ organization_id }) => {
    if (organization_id === accounts().organizationId()) refresh();
  });
  // A reconnect names no organisation and doesn't tell what happened during the break, so this
  // refreshes without the comparison above.
  registerResetAction("organization-billing", "reconnected", refresh);
  // NOTICES stands further down as a const, which works because this runs when start is called,
  // after the module has been evaluated; a call at the top level above it would throw.
  for (const [type, tab] of Object.entries(NOTICES))
    registerNotificationTarget(type, async ({ organizationId }) => {
      // A notice without an organisation counts as belonging to the current one and opens the page
      // directly.
      const isElsewhere = organizationId && organizationId !== accounts().organizationId();
      // The switch has to finish before the route is set. If it doesn't succeed nothing opens, as
      // the page would otherwise show the plan or orders of the wrong organisation.
      if (isElsewhere && !(await openOrganization(organizationId))) return;
      // The tab comes from the loop: "billing.to_wallet" leads to the orders, the other three
      // types to the plan.
      useSettingsSpaceStore.getState().setRoute({ category: "organization", section: "membership", tab });
    });
}

/** The tab of the plan's page that a notice is about, by its type. */
const NOTICES = {
  "billing.low_balance": "plan",
  "billing.to_wallet": "orders",
  "billing.renewed": "plan",
  "billing.price_raised": "plan",
};
