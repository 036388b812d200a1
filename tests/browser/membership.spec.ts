import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { test as base } from "@playwright/test";
import { ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import { startDemo } from "../startDemo.ts";
import { startPayments } from "../startPayments.ts";
import { expect, open } from "./demo.ts";
import { enterTeam, inFront, openAs, organizationMenu } from "./norvane.ts";

const plan = (id: string, name: string, monthly_price: string, included_credits: string) => ({
  id,
  tier_type: id,
  name,
  monthly_price,
  included_credits,
  max_members: null,
  storage_bytes: null,
  max_documents: null,
  max_tables: null,
  max_groups: null,
});

/** An installation that sells two plans, by a payment service that takes no money. */
const test = base.extend<{ shop: Awaited<ReturnType<typeof startShop>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from it that no other fixture is needed
  shop: async ({}, provide) => {
    const shop = await startShop();
    await provide(shop);
    await shop.demo.close();
    await shop.payments.close();
  },
});

async function startShop() {
  const payments = await startPayments();
  const { url, secret } = payments;
  const terms = {
    payments: { url, secret, methods: ["alipay", "wechat"] },
    plans: [plan("free", "Free", "0", "500"), plan("team", "Team", "49.90", "5000")],
  };
  const demo = await startDemo({
    fill: (dataDir) => writeFileSync(join(dataDir, "billing.json"), JSON.stringify(terms), { mode: 0o600 }),
  });
  payments.state.backendUrl = demo.norvane.backend.url;
  return { demo, payments };
}

test.use({ locale: "en-US" });

async function openMembership(page: Page) {
  await organizationMenu(page).click();
  await page.getByRole("menuitem", { name: /settings/i }).click();
  await page.getByRole("button", { name: "Subscription & Billing" }).click();
}

test("whoever presses twice, changes the method and closes the dialog too early has one plan, paid once", async ({
  shop: { demo, payments },
  page,
}) => {
  const orders = (status: string) => [...payments.orders.values()].filter((order) => order.status === status);
  await open(page, demo);
  await openMembership(page);
  await page.getByRole("button", { name: "Upgrade now" }).click();
  await page.getByRole("button", { name: "Buy", exact: true }).dblclick();
  await expect(page.getByRole("img", { name: "QR code to pay with" })).toBeVisible();
  const wechat = page.getByRole("radio", { name: "WeChat Pay" });
  await wechat.press("Space");
  await expect.poll(() => orders("open").map(({ method }) => method)).toEqual(["wechat"]);
  // it took no keys while the order changed
  await expect(wechat).toBeFocused();
  await page.getByRole("button", { name: "Close" }).click();
  await expect(page.getByText("An order waits for payment")).toBeVisible();

  await payments.act(orders("open")[0]!.order_no, "pay");
  await expect(page.getByText("An order waits for payment")).toBeHidden();
  await expect(page.getByRole("button", { name: "Manage subscription" })).toBeVisible();
  await expect(page.getByText("Used: 0 / 5,500")).toBeVisible();
  expect(orders("paid")).toHaveLength(1);
});

test("a way to pay that is chosen in one window is the other one's, too", async ({
  shop: { demo, payments },
  page,
  context,
}) => {
  await open(page, demo);
  await openMembership(page);
  await page.getByRole("button", { name: "Upgrade now" }).click();
  await page.getByRole("button", { name: "Buy", exact: true }).click();
  await expect(page.getByRole("radio", { name: "Alipay" })).toBeChecked();

  const other = await inFront(await context.newPage());
  await open(other, demo);
  await openMembership(other);
  await other.getByRole("button", { name: "Pay now" }).click();
  await other.getByRole("radio", { name: "WeChat Pay" }).click();
  await inFront(page);
  await expect(page.getByRole("radio", { name: "WeChat Pay" })).toBeChecked();

  const order = [...payments.orders.values()].find(({ status }) => status === "open")!;
  await payments.act(order.order_no, "pay");
  for (const window of [page, other])
    await expect((await inFront(window)).getByText("What you bought is ready to use.")).toBeVisible();
});

test("a notice about money that came too late leads to the orders, also from the plan beside them", async ({
  shop: { demo, payments },
  page,
}) => {
  await open(page, demo);
  await openMembership(page);
  await page.getByRole("button", { name: "Upgrade now" }).click();
  await page.getByRole("button", { name: "Buy", exact: true }).click();
  await expect(page.getByRole("img", { name: "QR code to pay with" })).toBeVisible();
  const [order] = [...payments.orders.values()];
  await payments.act(order!.order_no, "pay-late");
  await page.getByRole("button", { name: "Cancel order" }).click();
  await page.getByRole("button", { name: "Done" }).click();
  await expect(page.getByRole("tab", { name: "Plan" })).toHaveAttribute("aria-selected", "true");

  await page.getByRole("button", { name: /^Notifications/ }).click();
  await page.getByText("A payment is in the cash wallet").last().click();
  await expect(page.getByRole("tab", { name: "Orders" })).toHaveAttribute("aria-selected", "true");
});

test("members see the plan, and neither amounts nor a way to buy, also who was an administrator until now", async ({
  shop: { demo },
  page,
}) => {
  const { backend } = demo.norvane;
  const { id, owner, add } = await backend.createTeam();
  const member = await add("admin");
  await openAs(member, demo.norvane, page);
  await enterTeam(page);
  await openMembership(page);
  await expect(page.getByText("¥0.00")).toBeVisible();
  await backend.request("PUT", ORGANIZATION_MEMBER.UPDATE(id, member.id), {
    token: owner.token,
    body: { role: "editor" },
  });
  await expect(page.getByText("Your organization has credits left.")).toBeVisible();
  await expect(page.getByRole("button", { name: "Upgrade now" })).toBeDisabled();
  await expect(page.getByText("¥")).toBeHidden();
});
