/*
 * Reads an organisation's movements of credits or cash from the ledger, as pages for the API or as
 * one CSV text. Each way in goes through `find`, which filters, sorts and cuts out a page in a
 * single query on one account. The two page functions then turn amounts into text, and `sharedBy`
 * gives them the fields that both kinds have in common. The export walks through the same query
 * stretch by stretch until one comes back short. Nothing here writes to the ledger.
 */
import type {
  CashMove,
  CashWalletTransaction,
  CreditMove,
  CreditTransaction,
  TransactionFilter,
} from "#protocol/api/payment.ts";
import type { Language } from "#protocol/language.ts";
import { decimalSign } from "#protocol/tables/numberText.ts";
import type { Backend } from "../../core/backend.ts";
import { CSV_BEGIN, csvLines } from "../../core/csv.ts";
import { inSlices } from "../../core/slices.ts";
import { isoTime } from "../../core/time.ts";
import { textOf, yuanOf } from "../amounts.ts";
import { momentAt } from "../calendar.ts";
import { EXPORT_WORDS } from "../exportWords.ts";
import { namesIn } from "../usage.ts";
import type { Account } from "./ledger.ts";

interface LedgerRow<Type = string> {
  id: number;
  organization_id: string;
  type: Type;
  /**
   * Whole units of the account, fen for cash, so the two accounts need different formatters. What
   * is paid out is negative.
   */
  amount: number;
  balance_after: number;
  description: string;
  order_no: string | null;
  user_id: string | null;
  at: number;
}

export interface Wanted {
  organizationId: string;
  /**
   * Bounds of time are numbers here, to be compared with `at` as they are; both ends count as
   * inside.
   */
  filter: Omit<TransactionFilter, "created_after" | "created_before"> & {
    created_after?: number | undefined;
    created_before?: number | undefined;
  };
  limit: number;
  offset: number;
}

export function creditTransactions(backend: Backend, wanted: Wanted) {
  const { rows, total } = find<CreditMove>(backend, "credits", wanted);
  // Rows without a user drop out, since `flatMap` flattens the empty array away.
  const people = namesIn(
    backend.db,
    wanted.organizationId,
    rows.flatMap(({ user_id }) => user_id ?? []),
  );
  const transactions = rows.map((row): CreditTransaction => {
    const name = row.user_id && people.get(row.user_id)?.nickname;
    return {
      ...sharedBy(row),
      transaction_type: row.type,
      amount: textOf(row.amount),
      balance_after: textOf(row.balance_after),
      ...(row.user_id && { user_id: row.user_id }),
      ...(name && { display_name: name }),
    };
  });
  return { transactions, total };
}

export function cashTransactions(backend: Backend, wanted: Wanted) {
  const { rows, total } = find<CashMove>(backend, "cash", wanted);
  const transactions = rows.map((row): CashWalletTransaction => ({
    ...sharedBy(row),
    transaction_type: row.type,
    amount_cny: yuanOf(row.amount),
    balance_after_cny: yuanOf(row.balance_after),
    ...(row.description && { metadata: { package_name: row.description } }),
  }));
  return { transactions, total };
}

const STRETCH = 500;

/** All movements of credits that fit, for spreadsheet programs. Empty where there are none. */
export async function exportTransactions(
  backend: Backend,
  { timeZone, ...wanted }: Pick<Wanted, "organizationId" | "filter"> & { timeZone: string },
  language: Language,
): Promise<string> {
  const { transactions: columns, moves } = EXPORT_WORDS[language];
  const lineOf = csvLines(decimalSign(language));
  const lines = new Array<string>();
  const write = function* () {
    for (let offset = 0; ; offset += STRETCH) {
      // With 1,200 rows the offsets are 0, 500 and 1000, and the last stretch brings 200. With
      // exactly 1,000, a third query that finds nothing ends the loop.
      const { rows } = find<CreditMove>(backend, "credits", { ...wanted, limit: STRETCH, offset });
      // Yielding after each stretch hands control back to `inSlices`, so a long export needn't run
      // in one go.
      yield lines.push(
        ...rows.map(({ at, type, description, amount, balance_after }) =>
          lineOf([
            momentAt(at, timeZone),
            moves[type],
            description,
            Number(textOf(amount)),
            Number(textOf(balance_after)),
          ]),
        ),
      );
      if (rows.length < STRETCH) return;
    }
  };
  await inSlices(write());
  return lines.length > 0 ? CSV_BEGIN + lineOf(columns) + lines.join("") : "";
}

function find<Type>(
  { db }: Pick<Backend, "db">,
  account: Account,
  { organizationId, filter, limit, offset }: Wanted,
): { rows: LedgerRow<Type>[]; total: number } {
  const { transaction_type: type = null, search, order_by = "-created_at" } = filter;
  // Open ends become the widest range, so that `BETWEEN` needs no case for a missing bound.
  const [after, before] = [filter.created_after ?? 0, filter.created_before ?? Number.MAX_SAFE_INTEGER];
  const words = search ?? "";
  const sign = order_by.startsWith("-") ? -1 : 1;
  const isByAmount = Number(order_by.endsWith("amount"));
  // Multiplying by the sign turns the order round without a second query: ids 7 and 9 sort as -9,
  // -7, newest first. Equal amounts fall back on the id, which keeps pages from overlapping. The
  // window function counts before `LIMIT` cuts.
  const rows = db.all<LedgerRow<Type> & { total: number }>`SELECT *, count(*) OVER () AS total FROM ledger
    WHERE organization_id = ${organizationId} AND account = ${account} AND (${type} IS NULL OR type = ${type})
      AND at BETWEEN ${after} AND ${before}
      AND (${words} = '' OR instr(lower(description), lower(${words})) OR id = ${words} OR order_no = ${words})
    ORDER BY iif(${isByAmount}, amount, id) * ${sign}, id * ${sign} LIMIT ${limit} OFFSET ${offset}`;
  // The total travels on the rows, so an offset past the end reports 0 even where earlier pages
  // have some.
  return { rows, total: rows[0]?.total ?? 0 };
}

const sharedBy = ({ id, description, order_no, at }: LedgerRow<unknown>) => ({
  id: String(id),
  description,
  ...(order_no && { related_order_id: order_no }),
  created_at: isoTime(at),
});
