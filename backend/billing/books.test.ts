import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import type { OrderStatus } from "#protocol/api/payment.ts";
import { ACCOUNT_MIGRATIONS } from "../accounts/schema.ts";
import type { Backend } from "../core/backend.ts";
import { type Database, openDatabase } from "../core/database.ts";
import type { Terms } from "../core/terms.ts";
import { DAY, HOUR, MINUTE } from "../core/time.ts";
import { NOTIFICATION_MIGRATIONS } from "../notifications/routes.ts";
import { ORGANIZATION_MIGRATIONS } from "../organizations/schema.ts";
import { creditsLeft, endRun, endSilentHolds, promise, spend } from "./books/holds.ts";
import { balanceOf } from "./books/ledger.ts";
import { bringUpToDate, membershipOf, tellRaisedPrices } from "./books/plans.ts";
import { savePolicy, topUp } from "./books/wishes.ts";
import { fenOf } from "./amounts.ts";
import { createOrders, FROM_WALLET } from "./orders/orders.ts";
import { type Goods, upgradeOf } from "./orders/goods.ts";
import type { OrderNews, PaymentService } from "./orders/paymentService.ts";
import { BILLING_MIGRATIONS } from "./schema.ts";

const limits = {
  max_members: 5,
  storage_bytes: null,
  max_documents: null,
  max_tables: null,
  max_groups: null,
};
const plan = (id: string, monthly_price: string, included_credits: string): Terms["plans"][number] => ({
  id,
  tier_type: id,
  name: id,
  monthly_price,
  included_credits,
  recommended: false,
  ...limits,
});
const TERMS = {
  plans: [plan("free", "0", "50"), plan("team", "49.90", "1000"), plan("large", "99.90", "3000")],
  credit_packages: [{ id: "c1", name: "1,000 credits", credits: "1000", price: "19.99" }],
  extensions: [{ id: "s50", name: "50 GB", adds: { storage_bytes: 5e10 }, months: 1, price: "10.00" }],
  models: [],
  payments: { url: "http://127.0.0.1:1", secret: "whsec_", methods: ["alipay", "wechat"] },
  time_zone: "Asia/Shanghai",
} satisfies Terms;

const ORGANIZATION = "team";
const BUYER = "buyer";

const GOODS: [Goods, amount: number][] = [
  [{ type: "credits", pack: TERMS.credit_packages[0]! }, 1999],
  [{ type: "membership", plan: TERMS.plans[1]! }, 4990],
  [{ type: "membership", plan: TERMS.plans[2]! }, 9990],
  [{ type: "storage_package", extension: TERMS.extensions[0]! }, 1000],
  [{ type: "cash_wallet" }, 5000],
];

/** The same figures between 0 and 1 for the same seed. */
function randomly(seed: number) {
  let state = seed * 7919;
  return () => {
    state = (state * 16_807) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** What the payment service knows, whatever becomes of us. */
function startService() {
  const orders = new Map<string, OrderNews>();
  const read = (no: string) => {
    const known = orders.get(no);
    if (!known) throw new Error("no such order");
    return structuredClone(known);
  };
  const service: PaymentService = {
    order: async ({ order_no, amount_fen }) => {
      if (!orders.has(order_no)) orders.set(order_no, { order_no, status: "open", amount_fen, refunds: [] });
      return { pay_url: `https://pay.example.com/${order_no}` };
    },
    read: async (no) => read(no),
    close: async (no) => {
      const known = orders.get(no);
      if (known?.status === "open") known.status = "closed";
      return read(no);
    },
    dispute: async () => ({}),
  };
  return { orders, service };
}

/** A database that dies after so many more statements, until it is started again. */
function mortal(db: Database) {
  let left = Infinity;
  const dying =
    <Call extends (...given: never[]) => unknown>(call: Call) =>
    (...given: Parameters<Call>) => {
      if (--left < 0) throw new Error("killed");
      return call(...given);
    };
  const wrapped = { ...db, run: dying(db.run), get: dying(db.get), all: dying(db.all) } as Database;
  return { db: wrapped, dieAfter: (statements: number) => void (left = statements) };
}

function openBooks(): Database {
  const folder = mkdtempSync(join(tmpdir(), "norvane-books-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const db = openDatabase(join(folder, "books.db"));
  db.migrate("accounts", ACCOUNT_MIGRATIONS);
  db.migrate("organizations", ORGANIZATION_MIGRATIONS);
  db.migrate("notifications", NOTIFICATION_MIGRATIONS);
  db.migrate("billing", BILLING_MIGRATIONS);
  db.run`INSERT INTO users (id, username, nickname, created_at) VALUES (${BUYER}, 'a', 'a', '')`;
  db.run`INSERT INTO organizations (id, name, description, type, owner_id, settings, created_at, updated_at)
    VALUES (${ORGANIZATION}, '', '', 'team', ${BUYER}, '{}', '', '')`;
  return db;
}

it.each([1, 2, 3, 4, 5, 6])("the books are right whatever happens in whichever order (%i)", async (seed) => {
  const real = openBooks();
  const { db, dieAfter } = mortal(real);
  let time = Date.parse("2027-01-31T10:00:00Z");
  const backend = { db, now: () => time, terms: TERMS, events: { publish() {} } } as unknown as Backend;
  const { orders: known, service } = startService();
  const orders = createOrders(backend, service);
  const random = randomly(seed);
  const oneOf = <Thing>(things: readonly Thing[]) => things[Math.floor(random() * things.length)];
  const anyOrder = () => oneOf([...known.keys()].slice(-4)) ?? "";
  let runs = 0;

  const steps: (() => unknown)[] = [
    () => {
      const [goods, amount] = oneOf(GOODS)!;
      const method = oneOf(["alipay", "wechat", undefined, FROM_WALLET]);
      return orders.create({ organizationId: ORGANIZATION, userId: BUYER, goods, amount, method });
    },
    () => {
      const order = known.get(anyOrder());
      // some pay an order after its end, and some another amount
      if (!order || order.status === "paid" || (order.status !== "open" && random() < 0.7)) return;
      Object.assign(order, { status: "paid", payment_no: "1" }, random() < 0.1 && { amount_fen: 7 });
    },
    () => {
      const order = known.get(anyOrder());
      if (order?.status !== "paid") return;
      const left = order.refunds.reduce((rest, { amount_fen }) => rest - amount_fen, order.amount_fen!);
      const amount_fen = random() < 0.5 ? left : Math.floor(left * random());
      if (amount_fen === 0) return;
      const refund_no = `${order.order_no}-${order.refunds.length}`;
      const status = oneOf(["refunding", "refunded"] as const)!;
      order.refunds.push({ refund_no, amount_fen, status, created_at: time });
    },
    () => {
      for (const refund of known.get(anyOrder())?.refunds ?? []) refund.status = "refunded";
    },
    // the same news twice, and from two sides at once
    () => {
      const no = anyOrder();
      return Promise.all([orders.settle(no, true), orders.settle(no, true)]);
    },
    () => orders.lookAround(),
    () => {
      const order = orders.findByNo(anyOrder());
      return order && orders.cancel(order);
    },
    () => {
      const order = orders.findByNo(anyOrder());
      return order && orders.changeMethod(order, BUYER, oneOf(["alipay", "wechat", FROM_WALLET])!);
    },
    () => {
      const by = { organizationId: ORGANIZATION, userId: BUYER, runId: `run-${runs}`, model: "house" };
      bringUpToDate(backend, ORGANIZATION);
      if (creditsLeft(backend, ORGANIZATION) <= 0) return;
      const cost = Math.floor(random() * 400_000_000);
      promise(backend, by, cost);
      if (random() < 0.2) endRun(backend, by.runId);
      spend(backend, by, cost, Math.floor(cost * 2 * random()));
    },
    () => endRun(backend, `run-${runs++}`),
    () => bringUpToDate(backend, ORGANIZATION),
    () => void (time += random() < 0.8 ? MINUTE : oneOf([20 * MINUTE, HOUR, DAY, 9 * DAY])!),
    () => real.run`UPDATE memberships SET auto_renew = 1`,
  ];

  for (let turn = 0; turn < 250; turn++) {
    const isKilled = random() < 0.25;
    if (isKilled) dieAfter(Math.floor(random() * 25));
    try {
      await oneOf(steps)!();
    } catch {
      // refused, or killed
    }
    dieAfter(Infinity);
    if (isKilled) endSilentHolds(backend, true);
    expectWhole();
  }

  for (const no of known.keys()) await orders.settle(no, true);
  expectWhole();
  for (const [no, { status, amount_fen }] of known) {
    const order = orders.findByNo(no);
    // Norvane was killed before anybody could see how to pay it
    if (!order) continue;
    if (status !== "paid") {
      expect(["cancelled", "expired", "paying"] satisfies OrderStatus[]).toContain(order.status);
      continue;
    }
    const inWallet = rows("cash", "recharge", no);
    if (order.benefit_status === "to_wallet") expect(inWallet).toEqual([amount_fen]);
    else {
      expect(order).toMatchObject({ status: "completed", benefit_status: "granted", amount: amount_fen });
      expect(inWallet).toEqual(order.order_type === "cash_wallet" ? [amount_fen] : []);
      if (order.order_type === "credits") expect(rows("credits", "recharge", no)).toHaveLength(1);
    }
  }
  expect(known.size).toBeGreaterThan(0);
  real.close();

  function rows(account: string, type: string, cause: string) {
    return real.all<{ amount: number }>`SELECT amount FROM ledger
      WHERE account = ${account} AND type = ${type} AND cause = ${cause}`.map(({ amount }) => amount);
  }

  /** Each account's sum is its balance, and each credit lies somewhere. */
  function expectWhole() {
    const sum = (account: string) =>
      real.get<{
        sum: number;
      }>`SELECT coalesce(sum(amount), 0) AS sum FROM ledger WHERE account = ${account}`!.sum;
    const { rest } = real.get<{ rest: number }>`SELECT coalesce(sum(rest), 0) AS rest FROM credit_lots`!;
    const { held } = real.get<{ held: number }>`SELECT coalesce(sum(held), 0) AS held FROM credit_holds`!;
    expect(balanceOf(backend, ORGANIZATION, "credits")).toBe(sum("credits"));
    expect(sum("credits")).toBe(rest - held);
    expect(balanceOf(backend, ORGANIZATION, "cash")).toBe(sum("cash"));
    expect(sum("cash")).toBeGreaterThanOrEqual(0);
  }
});

/** An organisation with money in its wallet, at a clock that the test moves. */
async function startShop() {
  const db = openBooks();
  onTestFinished(() => db.close());
  const clock = { now: Date.parse("2027-03-31T10:00:00Z") };
  const terms: Terms = structuredClone(TERMS);
  const backend = { db, now: () => clock.now, terms, events: { publish() {} } } as unknown as Backend;
  const { orders: known, service } = startService();
  const orders = createOrders(backend, service);
  const buy = async (goods: Goods, amount: number, method = "alipay") => {
    const { order_no } = await orders.create({
      organizationId: ORGANIZATION,
      userId: BUYER,
      goods,
      amount,
      method,
    });
    const order = known.get(order_no);
    if (order) order.status = "paid";
    await orders.settle(order_no, true);
    return order_no;
  };
  const refund = async (order_no: string) => {
    const order = known.get(order_no)!;
    const refund_no = `${order_no}-refund`;
    order.refunds.push({
      refund_no,
      amount_fen: order.amount_fen!,
      status: "refunded",
      created_at: clock.now,
    });
    await orders.settle(order_no, true);
  };
  await buy({ type: "cash_wallet" }, 50_000);
  return {
    backend,
    clock,
    terms,
    buy,
    refund,
    plan: () => membershipOf(backend, ORGANIZATION)?.plan.id,
    upgradeTo: (id: string) => {
      const wanted = terms.plans.find((one) => one.id === id)!;
      return upgradeOf(membershipOf(backend, ORGANIZATION)!, wanted, clock.now, terms.time_zone);
    },
    notices: () =>
      db.all<{ type: string }>`SELECT type FROM notifications ORDER BY id`.map(({ type }) => type),
  };
}

describe("a plan whose price was raised", () => {
  const renewing = async () => {
    const shop = await startShop();
    await shop.buy({ type: "membership", plan: TERMS.plans[1]! }, 4990);
    shop.backend.db.run`UPDATE memberships SET auto_renew = 1`;
    return { ...shop, cash: () => balanceOf(shop.backend, ORGANIZATION, "cash") };
  };
  const raise = (terms: Terms) => void (terms.plans[1]!.monthly_price = "59.90");

  it("is renewed at its end when the owner has heard of it a week before", async () => {
    const { backend, clock, terms, cash, notices } = await renewing();
    raise(terms);
    clock.now += 25 * DAY;
    tellRaisedPrices(backend);
    tellRaisedPrices(backend);
    expect(notices()).toEqual(["billing.price_raised"]);
    clock.now += 5 * DAY + HOUR;
    bringUpToDate(backend, ORGANIZATION);
    expect(cash()).toBe(50_000 - 5990);
  });

  it("waits for days when it was raised at the last moment, and is renewed before anything is lost", async () => {
    const { backend, clock, terms, cash, notices } = await renewing();
    clock.now += 30 * DAY + HOUR;
    raise(terms);
    bringUpToDate(backend, ORGANIZATION);
    clock.now += 2 * DAY;
    bringUpToDate(backend, ORGANIZATION);
    expect([cash(), notices()]).toEqual([50_000, ["billing.price_raised"]]);
    clock.now += DAY;
    bringUpToDate(backend, ORGANIZATION);
    expect(cash()).toBe(50_000 - 5990);
    expect(membershipOf(backend, ORGANIZATION)).toMatchObject({ periods: 2 });
  });
});

it("tops credits up at a higher price only after its owner was told", async () => {
  const { backend, terms, notices } = await startShop();
  const credits = () => balanceOf(backend, ORGANIZATION, "credits") / 1_000_000;
  savePolicy(backend, ORGANIZATION, { auto_topup: true, package_id: "c1" });
  topUp(backend, ORGANIZATION);
  const before = credits();
  terms.credit_packages[0]!.price = "29.99";
  topUp(backend, ORGANIZATION);
  expect([credits(), notices()]).toEqual([before, ["billing.price_raised"]]);
  topUp(backend, ORGANIZATION);
  expect(credits()).toBe(before + 1000);
});

it("an upgrade that cost nothing holds as long as what it was made from", async () => {
  const { buy, refund, plan, terms, upgradeTo } = await startShop();
  terms.plans.splice(2, 0, { ...TERMS.plans[1]!, id: "same", monthly_price: "49.90" });
  const first = await buy({ type: "membership", plan: TERMS.plans[1]! }, 4990);
  const free = upgradeTo("same");
  expect(free.amount).toBe(0);
  await buy(free.goods, 0);
  const large = upgradeTo("large");
  const second = await buy(large.goods, large.amount);
  await refund(second);
  expect(plan()).toBe("same");
  await refund(first);
  expect(plan()).toBeUndefined();
});

it("counts money in whole fen", () => {
  expect(fenOf("19.99")).toBe(1999);
  expect(fenOf("0.1")).toBe(10);
});

it("a plan that nobody renews gives way to the free one after some days, and is no debt", async () => {
  const { backend, buy, clock, plan } = await startShop();
  await buy({ type: "membership", plan: TERMS.plans[1]! }, 4990);
  const plans = [30 * DAY + HOUR, 6 * DAY, DAY].map((later) => {
    clock.now += later;
    bringUpToDate(backend, ORGANIZATION);
    return plan();
  });
  expect(plans).toEqual(["team", "team", undefined]);
  // and can be had again
  await buy({ type: "membership", plan: TERMS.plans[1]! }, 4990);
  expect(plan()).toBe("team");
});

it("what belongs to no run holds credits only until its last answer has come", async () => {
  const { backend, buy } = await startShop();
  await buy({ type: "credits", pack: TERMS.credit_packages[0]! }, 1999);
  const credits = () => balanceOf(backend, ORGANIZATION, "credits");
  const before = credits();
  const by = { organizationId: ORGANIZATION, userId: BUYER, model: "house" };
  promise(backend, by, 200);
  promise(backend, by, 200);
  spend(backend, by, 200, 7);
  expect(credits()).toBeLessThan(before - 14);
  spend(backend, by, 200, 7);
  expect(credits()).toBe(before - 14);
});
