/*
 * Runs the billing of a whole backend over HTTP, against a payment service that the tests start
 * beside it and steer by hand. A test orders something, lets that service record a payment or a
 * refund with `act`, waits until the backend has caught up, and then compares overview, wallet and
 * entries. One backend, one clock and one payment service serve nearly all tests, so each makes
 * its own team, and whoever sets a fault has to take it away again. The last two tests need no
 * server: they check signatures and the counting of months directly.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { BILLING_ORGANIZATION } from "#protocol/api/billing.ts";
import { DOCUMENT } from "#protocol/api/document.ts";
import { type NotificationList, NOTIFICATIONS } from "#protocol/api/notifications.ts";
import { type InvitationRecord, ORGANIZATION, ORGANIZATION_INVITATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import {
  type CashTransactionPage,
  type EntryPage,
  type InvoiceDetail,
  type InvoiceRecord,
  MEMBERSHIP,
  type MembershipOverview,
  type OrderRecord,
  PAYMENT,
  type PlanQuote,
  type TransactionPage,
  WALLET,
} from "#protocol/api/payment.ts";
import { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { TABLE } from "#protocol/api/table.ts";
import { eventually } from "../../tests/eventually.ts";
import { type Payments, startPayments } from "../../tests/startPayments.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { addMonths } from "./calendar.ts";
import { isSigned, signed } from "./orders/signature.ts";

const MINUTE = 60_000;
/**
 * Spread last in `plan`, so these nulls stand unless whoever calls `plan` writes a limit after it,
 * as the free plan does with one document and one table.
 */
const limits = { storage_bytes: null, max_documents: null, max_tables: null, max_groups: null };
/**
 * The id also serves as tier and name, so a test can order by `tier_id: "team"` and find the same
 * word in the overview.
 */
const plan = (id: string, monthly_price: string, included_credits: string, max_members: number) => ({
  id,
  tier_type: id,
  name: id,
  monthly_price,
  included_credits,
  max_members,
  ...limits,
});

let backend: TestBackend;
let payments: Payments;
beforeAll(async () => {
  // The payment service has to run first: its address and secret go into the `billing.json` that
  // the backend gets.
  payments = await startPayments();
  // The prices here are what the sums below rest on: 99.90 - 49.90 = 50.00 for an upgrade, and
  // 1000 credits for 19.99. Changing one breaks amounts in several tests. The file holds the
  // shared secret, hence mode 0o600, which lets nobody but its owner read it.
  backend = await startTestBackend((dataDir) =>
    writeFileSync(
      join(dataDir, "billing.json"),
      JSON.stringify({
        payments: { url: payments.url, secret: payments.secret, methods: ["alipay", "wechat"] },
        plans: [
          { ...plan("free", "0", "500", 2), max_documents: 1, max_tables: 1 },
          plan("team", "49.90", "1000", 5),
          plan("large", "99.90", "3000", 50),
        ],
        credit_packages: [{ id: "c1", name: "1,000 credits", credits: "1000", price: "19.99" }],
        extensions: [
          { id: "s50", name: "50 GB", adds: { storage_bytes: 5e10 }, months: 1, price: "10.00" },
          { id: "m5", name: "5 members", adds: { max_members: 5 }, months: 1, price: "30.00" },
        ],
        time_zone: "Asia/Shanghai",
      }),
      { mode: 0o600 },
    ),
  );
  // The other direction can be set only now, since the backend has no address before it runs. The
  // payment service needs it to tell the backend of news.
  payments.state.backendUrl = backend.url;
});
afterAll(() => Promise.all([backend.close(), payments.close()]));

async function as<Data = unknown>(person: TestPerson, method: string, path: string, body?: unknown) {
  return backend.request<Data>(method, path, { token: person.token, body });
}
/**
 * Reading this isn't passive: `overviewOf` calls `bringUpToDate` before it gathers anything, so
 * what has fallen due by the clock shows in the answer.
 */
const overview = async (person: TestPerson, id: string) =>
  (await as<MembershipOverview>(person, "GET", MEMBERSHIP.OVERVIEW(id))).data!;
/**
 * Gives the whole answer, not just its data, because many tests look at the code or status of an
 * order that is refused.
 */
const order = (person: TestPerson, path: string, body: object) => as<OrderRecord>(person, "POST", path, body);
/**
 * Makes the backend ask the payment service about an order that isn't settled yet, so a payment
 * that nobody announced is found as well. For one that is settled the books are enough.
 */
const query = async (person: TestPerson, { order_no }: OrderRecord) =>
  (await as<OrderRecord>(person, "GET", withQuery(PAYMENT.QUERY, { order_no }))).data!;
/**
 * Asks again until the status is there. What `act` does reaches the backend through a separate
 * request, so an expectation straight after it could still see the old status.
 */
const becomes = (person: TestPerson, ordered: OrderRecord, status: string) =>
  eventually(async () => {
    const { data } = await as<OrderRecord>(person, "GET", PAYMENT.ORDER(ordered.order_id));
    expect(data!.payment_status).toBe(status);
  });

it("sells storage as such, and nobody room for others in their own account", async () => {
  const { id, owner } = await backend.createTeam();
  const offered = (path: string) => as<{ id: string }[]>(owner, "GET", path);
  const lists = [BILLING_ORGANIZATION.STORAGE_PACKAGES, BILLING_ORGANIZATION.ADDON_PACKAGES];
  // Both packages come from the same `extensions` in the terms, and what one adds decides its
  // list. `toMatchObject` wants arrays of equal length, so this also shows that neither list
  // contains the other's package.
  expect(await Promise.all(lists.map(offered))).toMatchObject([
    { data: [{ id: "s50" }] },
    { data: [{ id: "m5" }] },
  ]);
  const buyStorage = BILLING_ORGANIZATION.STORAGE_PACKAGE_PURCHASE(id);
  expect(await order(owner, buyStorage, { package_id: "s50" })).toMatchObject({
    data: { order_type: "storage_package" },
  });
  const own = (await as<{ id: string }>(owner, "GET", ORGANIZATION.DEFAULT)).data!;
  const buyRoom = (of: string) =>
    order(owner, BILLING_ORGANIZATION.ADDON_PACKAGE_PURCHASE(of), { package_id: "m5" });
  // The same package is refused for the person's own organization and sold to the team, so the
  // refusal depends on the organization and not on what is bought.
  expect([(await buyRoom(own.id)).code, (await buyRoom(id)).status]).toEqual(["PERSONAL_ORGANIZATION", 200]);
});

describe("an order", () => {
  it("is one for two presses, is paid by the method chosen last, and gives its plan once", async () => {
    const { id, owner } = await backend.createTeam();
    expect(await overview(owner, id)).toMatchObject({
      membership: { lifecycle_state: "free" },
      credits: { included: "500", remaining: "500" },
    });
    const buy = () => order(owner, MEMBERSHIP.PAYMENT_ORDERS(id), { tier_id: "team" });
    // Sent together, without waiting for the first, so that the second arrives while the first may
    // still be under way. Both have to come back with one order number, or somebody could pay
    // twice for one wish.
    const [first, second] = await Promise.all([buy(), buy()]);
    expect(first.data!.order_no).toBe(second.data!.order_no);
    expect((await overview(owner, id)).open_order).toMatchObject({ order_no: first.data!.order_no });

    const change = PAYMENT.CHANGE_METHOD(first.data!.order_id);
    const { data: changed } = await order(owner, change, { payment_method: "wechat" });
    expect(changed!.payment_data.qr_image).toMatch(/^data:image\/png/);
    // Another method means another order at the payment service. The earlier one has to be closed
    // there, since its code may still be on somebody's screen.
    expect(payments.orders.get(first.data!.order_no)!.status).toBe("closed");
    // A further press names no method and still gets the order with the method chosen last,
    // instead of opening a third.
    expect((await buy()).data!.order_no).toBe(changed!.order_no);

    await payments.act(changed!.order_no, "pay");
    await becomes(owner, changed!, "completed");
    // The same order is paid a second time. Were its benefit given again, the overview below would
    // include 2500 credits, 500 + 2 * 1000, and the ledger would have a third grant; it stays at
    // 1500 and two.
    await payments.act(changed!.order_no, "pay");
    expect(await query(owner, changed!)).toMatchObject({ benefit_status: "granted" });
    // The offers follow from the prices 0, 49.90 and 99.90 against the 49.90 now paid: the
    // difference is below zero, zero and above zero. The wallet is empty because the money went
    // into the plan.
    expect(await overview(owner, id)).toMatchObject({
      membership: { lifecycle_state: "active", tier: { id: "team" } },
      credits: { included: "1500" },
      wallet: { available_cny: "0.00" },
      open_order: null,
      offers: [{ action: "downgrade" }, { current: true }, { action: "upgrade" }],
    });
    const { data: ledger } = await as<TransactionPage>(owner, "GET", WALLET.ORGANIZATION_TRANSACTIONS(id));
    expect(ledger!.transactions.map((row) => [row.transaction_type, row.balance_after])).toEqual([
      ["grant", "1500"],
      ["grant", "500"],
    ]);
  });

  it("that is paid after its end puts the money into the wallet, which then buys the same", async () => {
    const { id, owner } = await backend.createTeam();
    const recharge = { package_id: "c1", organization_id: id };
    const { data: late } = await order(owner, WALLET.RECHARGE, recharge);
    await payments.act(late!.order_no, "pay-late");
    await as(owner, "POST", PAYMENT.CANCEL, { order_no: late!.order_no });
    // Cancelling doesn't prove that nobody has paid. Such an order stays at "paid" and never gets
    // to "completed": its credits aren't given, and its 19.99 lies in the wallet as cash.
    await becomes(owner, late!, "paid");
    expect((await overview(owner, id)).wallet).toMatchObject({ available_cny: "19.99" });
    // An organization can't be deleted while its wallet holds money. At the end of this test the
    // same request passes, although 1000 bought credits are left: it is the cash that has to be
    // gone.
    expect((await as(owner, "DELETE", ORGANIZATION.DELETE(id))).code).toBe("BILLING_NOT_SETTLED");

    const fromWallet = { ...recharge, payment_method: "organization_wallet" };
    // Paid from the wallet, an order is complete in its very answer; no payment service is
    // involved, so there is nothing to wait for. The next one finds 0.00 where 19.99 is needed.
    expect((await order(owner, WALLET.RECHARGE, fromWallet)).data).toMatchObject({
      payment_status: "completed",
    });
    expect((await order(owner, WALLET.RECHARGE, fromWallet)).code).toBe("CASH_INSUFFICIENT");
    expect((await overview(owner, id)).wallet).toMatchObject({
      available_credits_precise: "1000",
      available_cny: "0.00",
    });
    const cash = await as<CashTransactionPage>(owner, "GET", WALLET.ORGANIZATION_CASH_TRANSACTIONS(id));
    expect(cash.data!.transactions.map((row) => row.amount_cny)).toEqual(["-19.99", "19.99"]);
    const entries = (status: string) =>
      as<EntryPage>(owner, "GET", withQuery(PAYMENT.ORGANIZATION_TRANSACTIONS(id), { status }));
    // `findEntries` lets "paid" stand for "completed" too, but not the other way round. So "paid"
    // finds both the late order and the one bought from the wallet, and "completed" just the
    // latter.
    expect([(await entries("paid")).data!.total, (await entries("completed")).data!.total]).toEqual([2, 1]);
    expect((await as(owner, "DELETE", ORGANIZATION.DELETE(id))).status).toBe(200);
  });

  it("that is refunded takes back its credits", async () => {
    const { id, owner } = await backend.createTeam();
    const { data: bought } = await order(owner, WALLET.RECHARGE, { package_id: "c1", organization_id: id });
    await payments.act(bought!.order_no, "pay");
    await becomes(owner, bought!, "completed");
    await payments.act(bought!.order_no, "refund");
    await eventually(async () =>
      expect((await overview(owner, id)).wallet!.available_credits_precise).toBe("0"),
    );
    const { data } = await as<EntryPage>(owner, "GET", PAYMENT.ORGANIZATION_TRANSACTIONS(id));
    // The newest comes first, hence the refund before its order. The order itself counts as
    // "refunded" because the sum given back, 19.99, reaches what was paid; a smaller sum would
    // make it "partially_refunded".
    expect(data!.entries).toMatchObject([
      { kind: "refund", status: "refunded", related_order_no: bought!.order_no, amount: "19.99" },
      { kind: "order", status: "refunded" },
    ]);
  });

  it("that is paid when its organization has gone is told to whoever paid", async () => {
    const { id, owner } = await backend.createTeam();
    const { data: late } = await order(owner, WALLET.RECHARGE, { package_id: "c1", organization_id: id });
    await as(owner, "POST", PAYMENT.CANCEL, { order_no: late!.order_no });
    expect((await as(owner, "DELETE", ORGANIZATION.DELETE(id))).status).toBe(200);
    // The money arrives when there is no wallet left to put it into. The order can still be read
    // by the person who made it, and a notification tells them the amount.
    await payments.act(late!.order_no, "pay");
    await becomes(owner, late!, "paid");
    const { data } = await as<NotificationList>(owner, "GET", NOTIFICATIONS.LIST);
    expect(data!.notifications[0]).toMatchObject({
      type: "billing.to_nobody",
      metadata: { amount: "19.99" },
    });
  });

  it("is paid once, at whatever time the payment service says that it was", async () => {
    const { id, owner } = await backend.createTeam();
    const { data: bought } = await order(owner, WALLET.RECHARGE, { package_id: "c1", organization_id: id });
    const paid = payments.orders.get(bought!.order_no)!;
    // Changes the order at the payment service without `act`, so the backend hears nothing until
    // it asks. The time given is the first moment of 1970, which `Date.parse` turns into 0: a
    // valid time that a mere test for truth would take for none.
    Object.assign(paid, { status: "paid", paid_at: "1970-01-01T00:00:00Z" });
    expect(await query(owner, bought!)).toMatchObject({ status: "completed" });
    backend.skip(MINUTE);
    expect(await query(owner, bought!)).toMatchObject({ status: "completed" });
    // Asked twice about one payment, the backend has still given 1000 credits and not 2000, and
    // has put no second 19.99 into the wallet.
    expect((await overview(owner, id)).wallet).toMatchObject({
      available_credits_precise: "1000",
      available_cny: "0.00",
    });
    // what is known needs no answer
    payments.state.fault = "silent";
    backend.skip(MINUTE);
    expect(await query(owner, bought!)).toMatchObject({ status: "completed" });
    payments.state.fault = undefined;
  });

  it("counts only by what the payment service has signed", async () => {
    const { id, owner } = await backend.createTeam();
    const buy = () => order(owner, WALLET.RECHARGE, { package_id: "c1", organization_id: id });
    // Whatever goes wrong while `ask` waits, reads or checks ends in the same code. An answer that
    // goes on without end is dropped by `readShort` once it exceeds 1 MiB, and one without a good
    // signature is refused before its JSON is parsed.
    for (const fault of ["silent", "html", "unsigned", "endless"] as const) {
      payments.state.fault = fault;
      expect((await buy()).code).toBe("PAYMENT_UNREACHABLE");
    }
    // Later tests share this payment service and couldn't order anything if the fault stayed.
    payments.state.fault = undefined;
    // The four attempts that failed aren't listed: `findEntries` passes over orders without
    // payment data unless they were to be paid from the wallet.
    expect((await as<EntryPage>(owner, "GET", PAYMENT.ORGANIZATION_TRANSACTIONS(id))).data!.total).toBe(0);

    // Sends the body as exactly the text that was signed, since the signature covers each byte of
    // it. No token goes along: the signature alone has to speak for the sender.
    const notify = async (headers: Record<string, string>, body: string) =>
      (await fetch(`${backend.url}/api${PAYMENT.NOTIFY}`, { method: "POST", headers, body })).status;
    const { data: bought } = await buy();
    // Says "paid" while the order at the payment service is still open. Even well signed, such a
    // message is no more than a reason to ask, and the answer to that question decides; so the
    // order is still "paying" at the end.
    const body = JSON.stringify({ order_no: bought!.order_no, status: "paid" });
    expect(await notify(payments.sign(body), body)).toBe(200);
    expect(await notify(payments.sign(body), body.replace("paid", "open"))).toBe(401);
    expect(await notify({}, body)).toBe(401);
    // it was only asked
    expect((await query(owner, bought!)).payment_status).toBe("paying");
  });
});

it("the books can be read month by month and as a file, and somebody can object to a movement", async () => {
  const { id, owner } = await backend.createTeam();
  const { data: bought } = await order(owner, WALLET.RECHARGE, { package_id: "c1", organization_id: id });
  await payments.act(bought!.order_no, "pay");
  await becomes(owner, bought!, "completed");
  await payments.act(bought!.order_no, "refund", 500);
  // `eventually` hands back what its last, successful try returned, so the month used below is one
  // in which the refund of 500 fen, 5.00, has already been booked. Credits that a refund takes
  // back don't count as used.
  const [month] = await eventually(async () => {
    const { data } = await as<InvoiceRecord[]>(owner, "GET", BILLING_ORGANIZATION.INVOICES(id));
    expect(data).toMatchObject([{ paid: "19.99", refunded: "5.00", credits_used: "0" }]);
    return data!;
  });
  const invoice = BILLING_ORGANIZATION.INVOICE_DETAIL(id, month!.id);
  expect((await as<InvoiceDetail>(owner, "GET", invoice)).data!.entries).toHaveLength(2);

  // The search ignores case and finds the recharge and its refund, but not the 500 credits of the
  // free plan. The minus sorts downwards, so the 1000 stand before the negative row of the refund.
  const wanted = { search: "1,000 CREDITS", order_by: "-amount" };
  const path = withQuery(WALLET.ORGANIZATION_TRANSACTIONS(id), wanted);
  const { data } = await as<TransactionPage>(owner, "GET", path);
  expect(data).toMatchObject({ total: 2, transactions: [{ amount: "1000", balance_after: "1500" }, {}] });
  const file = await fetch(`${backend.url}/api${WALLET.ORGANIZATION_TRANSACTIONS_EXPORT(id)}`, {
    headers: { ...backend.headersOf(owner.token), "Accept-Language": "de" },
  });
  // In German the columns are parted by semicolons and decimals begin with a comma. A refund of
  // 5.00 out of 19.99 takes back that share of 1000 credits, about 250.125, hence the open end
  // after "-250,". Unlike the search above, the file runs from the newest row to the oldest.
  expect(await file.text()).toMatch(
    /^Zeit;Art;.*\r\n[-\d]+ [:\d]+;Erstattung;1,000 credits;-250,\d+;.*\r\n.*;Aufladung;1,000 credits;1000;1500/,
  );

  const dispute = WALLET.DISPUTE(id, data!.transactions[0]!.id);
  expect((await as(owner, "POST", dispute, { reason: " " })).status).toBe(400);
  expect((await as(owner, "POST", dispute, { reason: "Bought twice" })).data).toHaveProperty("sla_deadline");
  // Exactly one dispute has arrived, so the one whose reason was blank was refused before the
  // payment service heard of it.
  expect(payments.disputes).toMatchObject([{ reason: "Bought twice", transaction: { amount: "1000" } }]);
});

describe("a plan", () => {
  it("costs the difference when it gets larger, and waits when it gets smaller", async () => {
    const { id, owner } = await backend.createTeam();
    const { data: bought } = await order(owner, MEMBERSHIP.PAYMENT_ORDERS(id), { tier_id: "team" });
    await payments.act(bought!.order_no, "pay");
    await becomes(owner, bought!, "completed");

    const preview = MEMBERSHIP.ORGANIZATION_UPGRADE_PREVIEW(id);
    const wanted = { target_tier_id: "large" };
    const { data: quote } = await as<PlanQuote>(owner, "POST", preview, wanted);
    // Bought a moment ago, the team plan still has its whole period before it, so the full
    // difference is due: 99.90 - 49.90.
    expect(quote!.amount).toBe("50.00");
    const upgrade = { ...wanted, quote_token: quote!.quote_token };
    const { data: larger } = await order(owner, MEMBERSHIP.ORGANIZATION_UPGRADE(id), upgrade);
    await payments.act(larger!.order_no, "pay");
    await becomes(owner, larger!, "completed");
    // A quote holds for the state in which it was made. Now that the plan is the large one, the
    // same token can't buy the upgrade again.
    expect((await order(owner, MEMBERSHIP.ORGANIZATION_UPGRADE(id), upgrade)).code).toBe("QUOTE_OUTDATED");

    const smaller = { target_tier_id: "free" };
    const { data: free } = await as<PlanQuote>(owner, "POST", MEMBERSHIP.DOWNGRADE_PREVIEW(id), smaller);
    const change = { ...smaller, quote_token: free!.quote_token };
    // Nothing is taken away at once: the tier stays "large", and the free plan stands as the
    // change that follows when the period ends.
    expect((await as(owner, "POST", MEMBERSHIP.DOWNGRADE(id), change)).data).toMatchObject({
      membership: { tier: { id: "large" } },
      scheduled_change: { target_tier: { id: "free" } },
    });
  });

  // Each row gives the order of the refunds, as indexes into `orders` (0 the first purchase, 1 the
  // upgrade), and the tier expected after each. With [0, 1] the upgrade's money still carries
  // "large" until it goes back too; with [1, 0] the plan falls to "team" first.
  it.each([
    ["its first order", [0, 1], ["large", "free"]],
    ["its upgrade", [1, 0], ["team", "free"]],
  ] as const)("ends when all its money went back, beginning with that of %s", async (_, refunded, plans) => {
    const { id, owner } = await backend.createTeam();
    const pay = async ({ data }: { data?: OrderRecord }) => {
      await payments.act(data!.order_no, "pay");
      await becomes(owner, data!, "completed");
      return data!.order_no;
    };
    const bought = await pay(await order(owner, MEMBERSHIP.PAYMENT_ORDERS(id), { tier_id: "team" }));
    const wanted = { target_tier_id: "large" };
    const preview = MEMBERSHIP.ORGANIZATION_UPGRADE_PREVIEW(id);
    const { quote_token } = (await as<PlanQuote>(owner, "POST", preview, wanted)).data!;
    const upgrade = { ...wanted, quote_token };
    const orders = [bought, await pay(await order(owner, MEMBERSHIP.ORGANIZATION_UPGRADE(id), upgrade))];
    for (const [turn, index] of refunded.entries()) {
      await payments.act(orders[index]!, "refund");
      await eventually(async () => {
        const { data } = await as<EntryPage>(owner, "GET", PAYMENT.ORGANIZATION_TRANSACTIONS(id));
        // The count has to be checked along with the tier. After the first refund of the first row
        // the tier is "large", as it was before, so without the count this would pass before the
        // refund had arrived.
        expect(data!.entries.filter(({ kind }) => kind === "refund")).toHaveLength(turn + 1);
        expect((await overview(owner, id)).membership.tier!.id).toBe(plans[turn]);
      });
    }
  });

  it("of which a part was paid back includes as much less, and nobody has used that", async () => {
    const { id, owner } = await backend.createTeam();
    const { data: bought } = await order(owner, MEMBERSHIP.PAYMENT_ORDERS(id), { tier_id: "team" });
    await payments.act(bought!.order_no, "pay");
    await becomes(owner, bought!, "completed");
    // 2495 fen is half of 49.90, so half of the plan's 1000 credits go. Included are then 500 of
    // the free plan and 500 of this one, and consumed stays "0" because what was taken back leaves
    // both sides of that subtraction.
    await payments.act(bought!.order_no, "refund", 2495);
    await eventually(async () =>
      expect((await overview(owner, id)).credits).toMatchObject({ included: "1000", consumed: "0" }),
    );
  });

  it("shows amounts to those who lead, and lets only the owner spend what lies in the wallet", async () => {
    const { id, add } = await backend.createTeam();
    const viewer = await add("viewer");
    expect(await overview(viewer, id)).toMatchObject({ has_credits: true, membership: {} });
    expect(await overview(viewer, id)).not.toHaveProperty("wallet");
    expect((await order(viewer, MEMBERSHIP.PAYMENT_ORDERS(id), { tier_id: "team" })).status).toBe(403);
    expect((await as(viewer, "GET", WALLET.ORGANIZATION_TRANSACTIONS(id))).status).toBe(403);

    // A second team is needed because the free plan has room for two, and the owner and the viewer
    // fill the first.
    const other = await backend.createTeam();
    const admin = await other.add("admin");
    const fromWallet = { tier_id: "team", payment_method: "organization_wallet" };
    expect((await order(admin, MEMBERSHIP.PAYMENT_ORDERS(other.id), fromWallet)).status).toBe(403);
    expect((await order(admin, MEMBERSHIP.PAYMENT_ORDERS(other.id), { tier_id: "team" })).status).toBe(200);
  });

  it("that two windows buy at once is the last one, and money for the other lies in the wallet", async () => {
    const { id, owner } = await backend.createTeam();
    const buy = async (tier_id: string) =>
      (await order(owner, MEMBERSHIP.PAYMENT_ORDERS(id), { tier_id })).data!;
    const [large, team] = [await buy("large"), await buy("team")];
    await becomes(owner, large, "cancelled");
    await payments.act(team.order_no, "pay");
    await becomes(owner, team, "completed");
    // This order was cancelled when the second window ordered, and is paid all the same. It
    // mustn't replace the plan bought since, so its 99.90 goes into the wallet.
    await payments.act(large.order_no, "pay");
    await becomes(owner, large, "paid");
    expect(await overview(owner, id)).toMatchObject({
      membership: { tier: { id: "team" } },
      wallet: { available_cny: "99.90" },
    });

    // it is renewed from there twice, and then there isn't enough
    await as(owner, "PATCH", MEMBERSHIP.UPDATE(id), { auto_renew: true });
    const states = new Array<string>();
    // The entry at index n is the state after n + 1 weeks. The bought month and two renewals last
    // about 13 weeks: after 12, at index 11, the plan is active, and after 15, at index 14, the
    // organisation is back to "free" with its time of grace over as well.
    for (let week = 0; week < 15; week++) {
      backend.skip(7 * 86_400_000);
      await backend.renewToken(owner);
      states.push((await overview(owner, id)).membership.lifecycle_state);
    }
    expect([states[11], states[14]]).toEqual(["active", "free"]);
    // 99.90 - 2 * 49.90 = 0.10, too little for a third renewal, and no part of the price is taken.
    expect((await overview(owner, id)).wallet!.available_cny).toBe("0.10");
  });

  it("says how many people an organisation can have, already to whoever invites one more", async () => {
    const { id, owner, add } = await backend.createTeam();
    const invite = () =>
      as<InvitationRecord>(owner, "POST", ORGANIZATION_INVITATION.CREATE_LINK(id), { role: "editor" });
    // Made while the owner is alone and one of the free plan's two places is open. The same call
    // fails as soon as `add` has filled that place.
    const { data } = await invite();
    const second = await add("admin");
    expect((await as(second, "GET", ORGANIZATION.DETAIL(id))).status).toBe(200);
    const full = { status: 409, code: "ENTITLEMENT_MEMBER_LIMIT_EXCEEDED" };
    expect(await invite()).toMatchObject(full);
    // a link of before lets nobody in either
    const third = await backend.signUp();
    expect(await as(third, "POST", ORGANIZATION_INVITATION.ACCEPT(data!.token!), {})).toMatchObject(full);
  });
});

/**
 * The two kinds of resource answer their creation in different shapes; `idIn` finds the id in
 * either, so that one test serves both.
 */
type Made = { id: string } | { document: { id: string } };
const idIn = (made: Made) => ("document" in made ? made.document.id : made.id);

it.each([
  { path: DOCUMENT.CREATE, bin: RESOURCE_TRASH.kivdoc, body: { title: "Plan" } },
  { path: TABLE.CREATE, bin: RESOURCE_TRASH.kivdata, body: { name: "Plan" } },
])("the trash is no way past what a plan allows: $path", async ({ path, bin, body }) => {
  const { id, owner } = await backend.createTeam();
  const create = async () =>
    idIn((await as<Made>(owner, "POST", path, { ...body, organization_id: id })).data!);
  const first = await create();
  await as(owner, "POST", bin.TRASH(first));
  const second = await create();
  // The second has taken the one place that the free plan allows, so the first can't come back
  // until the second is in the trash too. The code differs by kind of resource, hence just its
  // beginning is compared.
  expect((await as(owner, "POST", bin.RESTORE(first))).code).toMatch(/^ENTITLEMENT_/);
  await as(owner, "POST", bin.TRASH(second));
  expect((await as(owner, "POST", bin.RESTORE(first))).status).toBe(200);
});

it("an installation that sells nothing has no word of it", async () => {
  // Starts without a `billing.json`, so there are no payment terms, and `ask` or whatever comes
  // before it has to refuse with PAYMENTS_OFF. It is a backend of its own and is closed here,
  // since `afterAll` knows only the shared one.
  const own = await startTestBackend();
  try {
    const { id, owner } = await own.createTeam();
    const { data } = await own.request("GET", ORGANIZATION.SERVICES(id), { token: owner.token });
    expect(data).toMatchObject({ services: { billing: { enabled: false }, payments: { enabled: false } } });
    const buy = { token: owner.token, body: { amount_cny: "10" } };
    const recharge = WALLET.ORGANIZATION_CASH_WALLET_RECHARGE(id);
    expect((await own.request("POST", recharge, buy)).code).toBe("PAYMENTS_OFF");
  } finally {
    await own.close();
  }
});

it("signs as the standard's own example does, and lets nothing old pass", () => {
  const [secret, id, body] = [
    "whsec_MfKQ9r8GKYqrTwjUPD8ILPZIo2LaLaSw",
    "msg_p5jXN8AQM9LWM0D4loKWxJek",
    '{"test": 2432232314}',
  ];
  // In milliseconds, as `signed` expects; the header carries whole seconds, 1614265330. A
  // signature is good for five minutes either way, so four minutes later it passes and six minutes
  // later it doesn't. One more space in the body is enough to spoil it.
  const at = 1_614_265_330_000;
  const headers = signed(secret, id, at, body);
  expect(headers["webhook-signature"]).toBe("v1,g0hM9SsE+OTPJTGt/tmIKtSyZlE3uFJELVlNIOLJ1OE=");
  expect(isSigned(secret, headers, at + 4 * MINUTE, body)).toBe(true);
  expect(isSigned(secret, headers, at + 6 * MINUTE, body)).toBe(false);
  expect(isSigned(secret, headers, at, `${body} `)).toBe(false);
});

// at eleven in Berlin, also in summer
it.each([
  ["2027-01-31T10:00:00.000Z", 1, "2027-02-28T10:00:00.000Z"],
  ["2027-01-31T10:00:00.000Z", 2, "2027-03-31T09:00:00.000Z"],
  ["2027-01-31T10:00:00.000Z", 13, "2028-02-29T10:00:00.000Z"],
  ["2027-12-15T10:00:00.000Z", 1, "2028-01-15T10:00:00.000Z"],
])("counts months from the first day: from %s, %i later it is %s", (from, months, to) => {
  // Counting from the start keeps the 31st: two months after 31 January is 31 March, whereas going
  // on from 28 February would give the 28th. The 09:00 there is 11:00 in Berlin, since summer time
  // has begun by then.
  expect(new Date(addMonths(Date.parse(from), months, "Europe/Berlin")).toISOString()).toBe(to);
});
