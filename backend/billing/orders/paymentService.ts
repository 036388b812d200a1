import { z } from "zod";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { requestService } from "../../core/serviceRequest.ts";
import { SECOND } from "../../core/time.ts";
import { billingFailure } from "../failures.ts";
import { isSigned, signed } from "./signature.ts";

const PATIENCE = 15 * SECOND;
const MOST_BYTES = 1024 * 1024;

const fen = z.number().int().min(0).max(1_000_000_000);
const time = z.iso.datetime({ offset: true }).transform((written) => Date.parse(written));
const address = z.url({ protocol: /^https?$/ }).max(2000);

const answers = {
  order: z
    .object({ pay_url: address.optional(), code: z.string().min(1).max(2000).optional() })
    .refine(({ pay_url, code }) => pay_url ?? code),
  news: z
    .object({
      order_no: z.string(),
      status: z.enum(["open", "paid", "closed", "failed"]),
      amount_fen: fen.optional(),
      payment_no: z.string().max(200).optional(),
      paid_at: time.optional(),
      reason: z.string().max(500).optional(),
      refunds: z
        .array(
          z.object({
            refund_no: z.string().min(1).max(200),
            amount_fen: fen,
            status: z.enum(["refunding", "refunded", "refund_failed"]),
            reason: z.string().max(500).optional(),
            created_at: time,
            refunded_at: time.optional(),
          }),
        )
        .default([]),
    })
    .refine(({ status, amount_fen }) => status !== "paid" || amount_fen),
  dispute: z.object({ deadline: z.iso.datetime({ offset: true }).optional() }),
};

/** What the payment service says of an order. */
export type OrderNews = z.infer<typeof answers.news>;

export interface OrderedPayment {
  order_no: string;
  amount_fen: number;
  subject: string;
  method: string;
  expires_at: string;
}

/**
 * The one service by which people pay. It is asked, and its answers count, with signatures alone; each answer bears the id
 * of its question, so that none can stand for another.
 */
export function paymentService({ terms, now }: Pick<Backend, "terms" | "now">) {
  return {
    /** Sends an order; the same number again answers the same one. */
    order: (payment: OrderedPayment) =>
      ask("POST", "/orders", answers.order, { ...payment, payment_type: "qr" }),
    read: (orderNo: string) => news(orderNo, "GET", ""),
    /** Closes an order. Nobody can pay it from then on; somebody may have done so before. */
    close: (orderNo: string) => news(orderNo, "POST", "/close"),
    dispute: (dispute: { dispute_no: string; transaction: object; reason: string }) =>
      ask("POST", "/disputes", answers.dispute, dispute),
  };

  async function news(orderNo: string, method: "GET" | "POST", more: string): Promise<OrderNews> {
    const told = await ask(method, `/orders/${encodeURIComponent(orderNo)}${more}`, answers.news);
    if (told.order_no !== orderNo) throw billingFailure("PAYMENT_UNREACHABLE");
    return told;
  }

  async function ask<Schema extends z.ZodType>(
    method: "GET" | "POST",
    path: string,
    schema: Schema,
    content?: object,
  ): Promise<z.infer<Schema>> {
    const { payments } = terms;
    if (!payments) throw billingFailure("PAYMENTS_OFF");
    const body = content ? JSON.stringify(content) : "";
    const id = newId();
    try {
      const answer = await requestService({
        url: payments.url.replace(/\/+$/, "") + path,
        method,
        headers: { "content-type": "application/json", ...signed(payments.secret, id, now(), body) },
        body,
        signal: AbortSignal.timeout(PATIENCE),
        // whoever wrote the file said where it is
        allowPrivate: true,
      });
      const said = await readShort(answer);
      if (answer.statusCode !== 200) throw new Error(`it answered ${answer.statusCode}`);
      if (answer.headers["webhook-id"] !== id || !isSigned(payments.secret, answer.headers, now(), said))
        throw new Error("its answer isn't signed as it must be");
      return schema.parse(JSON.parse(said));
    } catch (error) {
      console.error(`[backend] the payment service, asked for ${path}:`, (error as Error).message);
      throw billingFailure("PAYMENT_UNREACHABLE");
    }
  }
}

/** Reads a service's answer up to a limit: one that never ends doesn't fill the memory. */
async function readShort(answer: AsyncIterable<Buffer>): Promise<string> {
  const pieces = new Array<Buffer>();
  let size = 0;
  for await (const piece of answer) {
    size += piece.length;
    if (size > MOST_BYTES) throw new Error("too long an answer");
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString();
}

export type PaymentService = ReturnType<typeof paymentService>;
