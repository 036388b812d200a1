/*
 * Loads the selected organisation's membership and lays it out: in three tabs for those who may
 * buy, as the plan alone for the others. The open tab comes from the route until somebody picks
 * one by hand. Both the plan and the list of orders hand an order up to the same state, and that
 * opens the one payment dialog.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { OrderRecord } from "#protocol/api/payment.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Page } from "#src/ui/page.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { OrganizationWalletPanel } from "./organizationWalletPanel.tsx";
import { OrganizationBillingPanel } from "./organizationBillingPanel.tsx";
import { useBillingRights, useOrganizationMembership } from "./overview.ts";
import { PaymentDialog } from "./paymentDialog.tsx";
import { PlanTab } from "./planTab.tsx";

/**
 * The tab type is derived from this list, and the route's tab is checked against it, so a new tab
 * has to be added here first.
 */
const TABS = ["plan", "credits", "orders"] as const;
type MembershipTab = (typeof TABS)[number];

/** The settings section about what the organisation has bought, and what became of its money. */
export default function OrganizationMembershipPanel() {
  const { t } = useTranslation("settings");
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  // The key gives each organisation its own state: switching drops the picked tab and closes a
  // payment dialog that belonged to the previous one.
  return (
    <Page title={t("sections.membershipWallet")}>
      {organization && <Membership key={organization.id} organization={organization} />}
    </Page>
  );
}

function Membership({ organization: { id } }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  // Without this right there are no tabs, so a route that asks for "orders" still shows the plan.
  const { mayBuy } = useBillingRights();
  const route = useSettingsSpaceStore((state) => state.route);
  // False for a route of another category and undefined for a tab that isn't in the list; both
  // fall back to "plan" below.
  const wanted = route?.category === "organization" && TABS.find((one) => one === route.tab);
  // holds until somebody is led here anew, such as by a notice about an order
  const [chosen, setChosen] = useState<{ tab: MembershipTab; route: typeof route }>();
  // Routes are compared by identity. Somebody who picks "credits" stays there while the route
  // object is the same; a new route object with the tab "orders" wins over that choice.
  const tab = chosen?.route === route ? chosen.tab : wanted || "plan";
  // The dialog is open while this is set. It is keyed by order number, so another order starts it
  // afresh.
  const [order, setOrder] = useState<OrderRecord>();
  // An error takes over the panel only while there is no data; a failed reload leaves what was
  // already loaded on screen.
  const { data, error, refetch } = useOrganizationMembership(id);
  if (!data)
    return error ? (
      <LoadFailure description={failureText(error, t("membership.errors.loadFailed"))} onRetry={refetch} />
    ) : (
      <PanelLoadingState variant="card" rows={4} showHeader={false} />
    );
  // Made once and placed in either branch, so buyers and others get the same plan view.
  const plan = <PlanTab organizationId={id} overview={data} onOrder={setOrder} />;
  return (
    <>
      {mayBuy ? (
        <Tabs value={tab} onValueChange={(next) => setChosen({ tab: next, route })}>
          <TabList>
            <Tab value="plan">{t("membership.tabs.plan", "套餐")}</Tab>
            <Tab value="credits">{t("membership.tabs.credits", "credits 流水")}</Tab>
            <Tab value="orders">{t("membership.tabs.orders", "订单")}</Tab>
          </TabList>
          <TabPanel value="plan" className="flex flex-col gap-5 pt-4">
            {plan}
          </TabPanel>
          <TabPanel value="credits" className="flex flex-col gap-3 pt-4">
            <OrganizationWalletPanel organizationId={id} canDispute={data.payments.methods.length > 0} />
          </TabPanel>
          <TabPanel value="orders" className="flex flex-col gap-5 pt-4">
            <OrganizationBillingPanel organizationId={id} contact={data.contact} onPay={setOrder} />
          </TabPanel>
        </Tabs>
      ) : (
        plan
      )}
      {order && (
        <PaymentDialog
          key={order.order_no}
          organizationId={id}
          order={order}
          onClose={() => setOrder(undefined)}
        />
      )}
    </>
  );
}
