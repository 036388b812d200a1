/*
 * Runs a whole backend against a scripted model server and a payment service of its own, and
 * checks what requests cost, when they are refused and what the ledger then shows. One backend
 * serves all the tests here, so each begins with a new owner to keep its credits apart. The tests
 * steer the model through two shared variables, one that holds answers back and one that replaces
 * them with a refusal. The last test calls reservedOf directly, without a request.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { BILLING_ORGANIZATION, USE_HEADER } from "#protocol/api/billing.ts";
import { LLM_CATALOG, LLM_MODEL, type ModelCatalog } from "#protocol/api/llm.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import {
  MEMBERSHIP,
  type MembershipOverview,
  type OrderRecord,
  type TransactionPage,
  WALLET,
} from "#protocol/api/payment.ts";
import { eventually } from "../../tests/eventually.ts";
import { type ScriptedServer, startScriptedServer, type Turn } from "../../tests/models/scriptedServer.ts";
import { type Payments, startPayments } from "../../tests/startPayments.ts";
import { reservedOf } from "./overview.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
let models: ScriptedServer;
let payments: Payments;
/**
 * What an answer waits for before its text. It is settled at first, so answers come at once; a
 * test that puts an open promise here has to resolve it, or later tests would hang as well.
 */
let untilAnswered: Promise<unknown> = Promise.resolve();
/**
 * While this is set, the model server gives it in place of the usual answer. It outlives the test
 * that sets it, so that test has to clear it.
 */
let refusal: Turn | undefined;
// The order matters: billing.json names the addresses of the model and payment servers, so both
// run before the backend starts, while the payment service learns the backend's address only
// afterwards.
beforeAll(async () => {
  // two credits each
  const usage = { prompt_tokens: 500, completion_tokens: 100 };
  // A function and not a fixed list, so that a change to refusal or untilAnswered counts from the
  // next call on. With the prices below, 500 × 2 for input equals 100 × 10 for output, so each
  // makes up half of the cost.
  models = await startScriptedServer({
    script: () => refusal ?? [{ until: untilAnswered }, { text: "Well." }, { usage }],
  });
  payments = await startPayments();
  const limits = { storage_bytes: null, max_documents: null, max_tables: null, max_groups: null };
  backend = await startTestBackend((dataDir) =>
    writeFileSync(
      join(dataDir, "billing.json"),
      JSON.stringify({
        payments: { url: payments.url, secret: payments.secret, methods: ["alipay"] },
        plans: [
          {
            id: "free",
            tier_type: "free",
            name: "Free",
            monthly_price: "0",
            included_credits: "3",
            ...limits,
          },
        ],
        credit_packages: [{ id: "c1", name: "50 credits", credits: "50", price: "1.00" }],
        models: [
          {
            service: "openai_compatible",
            base_url: models.url,
            model_name: "house",
            price: { input: "2", cached: "0", output: "10" },
          },
        ],
      }),
      { mode: 0o600 },
    ),
  );
  payments.state.backendUrl = backend.url;
});
afterAll(() => Promise.all([backend.close(), models.close(), payments.close()]));

const as = <Data = unknown>(person: TestPerson, method: string, path: string, body?: unknown) =>
  backend.request<Data>(method, path, { token: person.token, body });

/**
 * A team with an owner of its own, whose free plan includes 3 credits: enough for one answer at 2
 * credits, with 1 left over.
 */
async function startWork() {
  const { id, owner } = await backend.createTeam();
  const catalog = await as<ModelCatalog>(owner, "GET", withQuery(LLM_CATALOG.LIST, { organization_id: id }));
  // Returns only once the whole body is read, so an answer that is held back counts as unfinished.
  // Requests with the same run_id belong to one run.
  const ask = async (run_id: string, content = "How are you?") => {
    const path = `/api${LLM_MODEL.RELAY(catalog.data!.models[0]!.id)}/chat/completions`;
    const response = await fetch(backend.url + path, {
      method: "POST",
      headers: {
        ...backend.headersOf(owner.token),
        "content-type": "application/json",
        [USE_HEADER]: JSON.stringify({ organization_id: id, scene: "main_chat", run_id }),
      },
      body: JSON.stringify({ stream: true, messages: [{ role: "user", content }] }),
    });
    return { status: response.status, text: await response.text() };
  };
  // Shortens each movement to its type and amount, such as "grant 3", the newest first.
  const ledger = async () =>
    (await as<TransactionPage>(owner, "GET", WALLET.ORGANIZATION_TRANSACTIONS(id))).data!.transactions.map(
      ({ transaction_type, amount }) => `${transaction_type} ${amount}`,
    );
  return { id, owner, ask, ledger };
}

it("gives free credits once a month for all the organisations that somebody owns", async () => {
  const owner = await backend.signUp();
  const own = (await as<OrganizationRecord>(owner, "GET", ORGANIZATION.DEFAULT)).data!;
  const [first, second] = [await backend.createTeam(owner), await backend.createTeam(owner)];
  // Called one after another in the order own, second, first, and the expected rows stand in that
  // order too: second, asked about before first, shows the 3 credits, and first shows none.
  const creditsOf = async ({ id }: { id: string }) =>
    (await as<MembershipOverview>(owner, "GET", MEMBERSHIP.OVERVIEW(id))).data!.credits;
  expect([await creditsOf(own), await creditsOf(second), await creditsOf(first)]).toMatchObject([
    { remaining: "3", are_elsewhere: false },
    { remaining: "3", are_elsewhere: false },
    { remaining: "0", are_elsewhere: true },
  ]);
});

it("answers one of many requests at once when next to nothing is left", async () => {
  const { ask } = await startWork();
  // Keeps the model from answering until resolve is called, so that the one request let through is
  // still open while the others are judged.
  const { promise, resolve } = Promise.withResolvers<void>();
  untilAnswered = promise;
  const statuses = new Array<number>();
  // Twenty requests over five runs, four in each, so the limit has to hold between runs as well as
  // within one.
  const asked = Array.from({ length: 20 }, async (_, index) =>
    statuses.push((await ask(`run-${index % 5}`)).status),
  );
  // Nineteen have ended though the model has said nothing yet: they were turned away without
  // waiting for the open one.
  await eventually(() => expect(statuses).toHaveLength(19));
  resolve();
  await Promise.all(asked);
  expect(statuses.filter((status) => status === 200)).toHaveLength(1);
});

it("buys credits by itself where the owner wants that", async () => {
  const { id, owner, ask, ledger } = await startWork();
  const recharge = WALLET.ORGANIZATION_CASH_WALLET_RECHARGE(id);
  const { data: paid } = await as<OrderRecord>(owner, "POST", recharge, { amount_cny: "1.50" });
  // The order brings no money until the payment service reports it as paid, which reaches the
  // wallet some time later; hence the repeated look below.
  await payments.act(paid!.order_no, "pay");
  const cash = async () =>
    (await as<MembershipOverview>(owner, "GET", MEMBERSHIP.OVERVIEW(id))).data!.wallet!.available_cny;
  await eventually(async () => expect(await cash()).toBe("1.50"));
  const policy = { auto_topup: true, package_id: "c1" };
  expect((await as(owner, "PUT", BILLING_ORGANIZATION.SAVE_POLICY(id), policy)).data).toEqual(policy);

  expect((await ask("run")).status).toBe(200);
  // 1.50 less 1.00 for the package c1. This is read once, without waiting, so the purchase has to
  // be complete by the time the answer has ended.
  expect(await cash()).toBe("0.50");
  expect(await ledger()).toContain("recharge 50");
});

it("takes nothing for what a service refuses, lets the last answer come whole, and books a run in three rows", async () => {
  const { id, owner, ask, ledger } = await startWork();
  refusal = { status: 400, error: "too long" };
  // The prompt is 24,000 characters long, so a charge by its size would show in the ledger at the
  // end.
  expect((await ask("run", "Many words. ".repeat(2_000))).status).toBe(400);
  refusal = undefined;
  expect((await ask("run")).text).toContain("[DONE]");
  // The first answer leaves 1 of 3 credits. This one costs 2 and still runs to its end, which
  // takes the total to 4; only the next request is refused.
  expect((await ask("run")).text).toContain("[DONE]");
  const refused = await ask("run");
  expect(refused.status).toBe(402);
  expect(JSON.parse(refused.text)).toMatchObject({ code: "ORGANIZATION_INSUFFICIENT_CREDITS" });
  expect((await as<MembershipOverview>(owner, "GET", MEMBERSHIP.OVERVIEW(id))).data).toMatchObject({
    has_credits: false,
  });

  // The ledger is read after a crash, so the run has to be booked in full even then. Newest first:
  // 3 granted, 3 frozen for the run, the same 3 released, then 4 consumed for both answers
  // together.
  await backend.crash();
  expect(await ledger()).toEqual(["consume -4", "unfreeze 3", "freeze -3", "grant 3"]);
});

// Credits of the plan count first: in the second row 50 held less 30 of the plan leaves 20. Use
// beyond the hold counts in full, as with 70 against 50. With only 10 bought, the hold of 50 is
// not reserved, but the 20 already used are. A negative balance still gives 0.
it.each([
  // plan, bought, held, spent: reserved
  [500, 1000, 50, 20, 0],
  [30, 1000, 50, 20, 20],
  [0, 1000, 50, 20, 50],
  [0, 1000, 50, 70, 70],
  [0, 10, 50, 20, 20],
  // another run has used more than there was
  [0, -3, 5, 0, 0],
])("with %i credits of the plan and %i bought, agents that hold %i and used %i reserve %i", (...figures) => {
  const [plan, bought, held, spent, reserved] = figures;
  expect(reservedOf({ plan, bought }, { held, spent })).toBe(reserved);
});
