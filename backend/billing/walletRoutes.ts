import type { Context } from "hono";
import { z } from "zod";
import { creditsOf, USUAL_PRICE } from "#protocol/agent/credits.ts";
import { BILLING_ORGANIZATION } from "#protocol/api/billing.ts";
import { CASH_MOVES, CREDIT_MOVES, WALLET } from "#protocol/api/payment.ts";
import { newId } from "#protocol/ids.ts";
import { languageFrom } from "#protocol/language.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, languageOf, pathId, readBody, readQuery, route } from "../core/http.ts";
import type { createLimiter } from "../core/limiter.ts";
import { isTimeZone } from "../core/terms.ts";
import { isoTime } from "../core/time.ts";
import { admit, requireRole } from "../organizations/rights.ts";
import { partsOf, textOf, toParts } from "./amounts.ts";
import { tellChange } from "./books/changes.ts";
import { bringUpToDate } from "./books/plans.ts";
import { cashTransactions, creditTransactions, exportTransactions } from "./books/transactions.ts";
import { lowBalanceOf, policyOf, saveLowBalance, savePolicy } from "./books/wishes.ts";
import { csv } from "./exports.ts";
import { busyMonths, invoiceDetail, invoiceOf, lastMonths } from "./invoices.ts";
import { paymentService } from "./orders/paymentService.ts";
import { priceOf } from "./use.ts";

const time = z.iso.datetime({ offset: true }).transform((text) => Date.parse(text));
const credits = z.string().regex(/^\d{1,9}(\.\d{1,6})?$/);
const filter = {
  created_after: time.optional(),
  created_before: time.optional(),
  search: z.string().trim().max(200).optional(),
  order_by: z.enum(["created_at", "-created_at", "amount", "-amount"]).optional(),
};
const page = {
  limit: z.coerce.number().int().min(1).max(100).default(20),
  offset: z.coerce.number().int().min(0).default(0),
};
const creditMove = { transaction_type: z.enum(CREDIT_MOVES).optional() };

const requests = {
  credits: z.object({ ...filter, ...page, ...creditMove }),
  cash: z.object({ ...filter, ...page, transaction_type: z.enum(CASH_MOVES).optional() }),
  exportCredits: z.object({ ...filter, ...creditMove, timezone: z.string().refine(isTimeZone).optional() }),
  dispute: z.object({ reason: z.string().trim().min(1).max(2000) }),
  policy: z
    .object({ auto_topup: z.boolean(), package_id: z.string().nullable() })
    .refine(({ auto_topup, package_id }) => !auto_topup || package_id),
  lowBalance: z
    .object({ enabled: z.boolean(), warning: credits, critical: credits })
    .refine(({ warning, critical }) => partsOf(critical) <= partsOf(warning)),
  cost: z.object({
    organization_id: z.string(),
    meter_key: z.string(),
    quantity: z.number().min(0).max(1e9),
    model_name: z.string().optional(),
  }),
  months: z.object({ months: z.coerce.number().int().min(1).max(60).default(6) }),
  invoices: z.object({ ...page, limit: z.coerce.number().int().min(1).max(100).default(30) }),
};

/** What has moved in an organisation's books, and what shall happen by itself there. */
export function walletRoutes(backend: Backend, exports: ReturnType<typeof createLimiter>): void {
  const { api, db, sessions, terms } = backend;
  const service = paymentService(backend);

  api.get(WALLET.TRANSACTIONS, (c) => {
    const [own = ""] = sessions.organizationsOf(sessions.signedIn(c.req).userId);
    return answer<typeof WALLET.TRANSACTIONS>(c, credited(c, own));
  });

  api.get(route(WALLET.ORGANIZATION_TRANSACTIONS, "id"), (c) =>
    answer<typeof WALLET.ORGANIZATION_TRANSACTIONS>(c, credited(c, admit(backend, c, "admin").id)),
  );

  api.get(route(WALLET.ORGANIZATION_CASH_TRANSACTIONS, "id"), (c) => {
    const { id: organizationId } = admit(backend, c, "admin");
    const { limit, offset, ...wanted } = readQuery(c, requests.cash);
    return answer<typeof WALLET.ORGANIZATION_CASH_TRANSACTIONS>(
      c,
      cashTransactions(backend, { organizationId, filter: wanted, limit, offset }),
    );
  });

  api.get(route(WALLET.ORGANIZATION_TRANSACTIONS_EXPORT, "id"), async (c) => {
    const { id: organizationId, userId } = admit(backend, c, "admin");
    const { timezone = terms.time_zone, ...wanted } = readQuery(c, requests.exportCredits);
    exports.take(userId);
    const language = languageFrom(languageOf(c));
    const lines = { organizationId, filter: wanted, timeZone: timezone };
    return csv(c, await exportTransactions(backend, lines, language));
  });

  api.post(route(WALLET.DISPUTE, "id", "transactionId"), async (c) => {
    const { reason } = await readBody(c, requests.dispute);
    const { id } = admit(backend, c, "admin");
    const row = db.get<{ id: number; type: string; amount: number; at: number; order_no: string | null }>`
      SELECT * FROM ledger WHERE id = ${pathId(c, "transactionId")} AND organization_id = ${id}`;
    if (!row) throw failure("NOT_FOUND");
    const { deadline } = await service.dispute({
      dispute_no: newId(),
      transaction: {
        id: String(row.id),
        organization_id: id,
        type: row.type,
        amount: textOf(row.amount),
        created_at: isoTime(row.at),
        order_no: row.order_no,
      },
      reason,
    });
    return answer<typeof WALLET.DISPUTE>(c, deadline ? { sla_deadline: deadline } : {});
  });

  // ---- What happens by itself

  api.get(route(BILLING_ORGANIZATION.POLICY, "id"), (c) =>
    answer<typeof BILLING_ORGANIZATION.POLICY>(c, policyOf(backend, admit(backend, c, "admin").id)),
  );

  api.put(route(BILLING_ORGANIZATION.SAVE_POLICY, "id"), async (c) => {
    const wanted = await readBody(c, requests.policy);
    const { id } = admit(backend, c, "owner");
    if (wanted.auto_topup && !terms.credit_packages.some((pack) => pack.id === wanted.package_id))
      throw failure("NOT_FOUND");
    savePolicy(backend, id, wanted);
    tellChange(backend, id);
    return answer<typeof BILLING_ORGANIZATION.SAVE_POLICY>(c, policyOf(backend, id));
  });

  api.get(route(BILLING_ORGANIZATION.LOW_BALANCE_CONFIG, "id"), (c) =>
    answer<typeof BILLING_ORGANIZATION.LOW_BALANCE_CONFIG>(
      c,
      lowBalanceOf(backend, admit(backend, c, "admin").id),
    ),
  );

  api.put(route(BILLING_ORGANIZATION.SAVE_LOW_BALANCE_CONFIG, "id"), async (c) => {
    const wanted = await readBody(c, requests.lowBalance);
    const { id } = admit(backend, c, "admin");
    saveLowBalance(backend, id, wanted);
    return answer<typeof BILLING_ORGANIZATION.SAVE_LOW_BALANCE_CONFIG>(c, lowBalanceOf(backend, id));
  });

  api.post(BILLING_ORGANIZATION.COST_ESTIMATE, async (c) => {
    const { organization_id, meter_key, quantity, model_name } = await readBody(c, requests.cost);
    requireRole(backend, organization_id, sessions.signedIn(c.req).userId);
    const model = terms.models.find((one) => one.model_name === model_name);
    const provider = { scope: "global" as const, base_url: model?.base_url ?? "" };
    const price = model
      ? priceOf(backend, { provider, model: { ...model, display_name: model.model_name } })
      : USUAL_PRICE;
    const cost = meter_key === "llm.tokens" ? creditsOf({ input_tokens: quantity }, price) : 0;
    return answer<typeof BILLING_ORGANIZATION.COST_ESTIMATE>(c, { credits: textOf(toParts(cost)) });
  });

  // ---- Month by month

  api.get(route(BILLING_ORGANIZATION.INVOICE_OVERVIEW, "id"), (c) => {
    const { id } = admit(backend, c, "admin");
    const months = lastMonths(backend, readQuery(c, requests.months).months);
    return answer<typeof BILLING_ORGANIZATION.INVOICE_OVERVIEW>(
      c,
      months.map((month) => invoiceOf(backend, id, month)),
    );
  });

  api.get(route(BILLING_ORGANIZATION.INVOICES, "id"), (c) => {
    const { id } = admit(backend, c, "admin");
    const { limit, offset } = readQuery(c, requests.invoices);
    const months = busyMonths(backend, id).slice(offset, offset + limit);
    return answer<typeof BILLING_ORGANIZATION.INVOICES>(
      c,
      months.map((month) => invoiceOf(backend, id, month)),
    );
  });

  api.get(route(BILLING_ORGANIZATION.INVOICE_DETAIL, "id", "invoiceId"), (c) => {
    const { id } = admit(backend, c, "admin");
    const month = pathId(c, "invoiceId");
    if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(month)) throw failure("NOT_FOUND");
    return answer<typeof BILLING_ORGANIZATION.INVOICE_DETAIL>(c, invoiceDetail(backend, id, month));
  });

  function credited(c: Context, organizationId: string) {
    const { limit, offset, ...wanted } = readQuery(c, requests.credits);
    bringUpToDate(backend, organizationId);
    return creditTransactions(backend, { organizationId, filter: wanted, limit, offset });
  }
}
