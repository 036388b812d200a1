// A payment service that takes no money, for tests and for trying out what an installation sells. By hand:
//     npx node tests/startPayments.ts
// It prints what belongs into billing.json; each order's page has a button for whatever may become of it.
import { createHmac, randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline, Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { PAYMENT } from "#protocol/api/payment.ts";

interface Refund {
  refund_no: string;
  amount_fen: number;
  status: "refunding" | "refunded" | "refund_failed";
  reason?: string;
  created_at: string;
  refunded_at?: string;
}

interface Payment {
  order_no: string;
  amount_fen: number;
  subject: string;
  method: string;
  status: "open" | "paid" | "closed" | "failed";
  payment_no?: string;
  paid_at?: string;
  reason?: string;
  refunds: Refund[];
  /** Whether the buyer's money arrives once the order has been closed. */
  isLate?: boolean;
}

export type Payments = Awaited<ReturnType<typeof startPayments>>;

const ACTIONS = { pay: "Pay", "pay-late": "Pay too late", refuse: "Refuse", refund: "Refund" };
type Action = keyof typeof ACTIONS;

export async function startPayments({ port = 0, backendUrl = "" } = {}) {
  const secret = `whsec_${Buffer.from("a secret for trying out").toString("base64")}`;
  const orders = new Map<string, Payment>();
  const disputes = new Array<{ dispute_no: string; transaction: object; reason: string }>();
  const state = {
    /** Where the backend hears that there is news; it finds out by itself as well. */
    backendUrl,
    /** What the service answers in place of the truth. */
    fault: undefined as "silent" | "html" | "unsigned" | "endless" | undefined,
  };

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => response.writeHead(500).end(String(error)));
  });
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    url,
    secret,
    orders,
    disputes,
    state,
    act,
    sign,
    close: () => {
      server.closeAllConnections();
      return new Promise((resolve) => server.close(resolve));
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const [, place, no = "", action] = (request.url ?? "").split("/");
    const order = orders.get(decodeURIComponent(no));
    if (place === "pay" && order) {
      if (action) {
        await act(order.order_no, action as Action);
        return response.writeHead(303, { Location: `/pay/${no}` }).end();
      }
      return response.writeHead(200, { "Content-Type": "text/html;charset=utf-8" }).end(pageOf(order));
    }

    const body = await text(request);
    const { "webhook-id": id = "", "webhook-timestamp": time = "" } = request.headers;
    if (request.headers["webhook-signature"] !== signatureOf(String(id), String(time), body))
      return response.writeHead(401).end();
    if (state.fault === "silent") return request.socket.destroy();
    if (state.fault === "endless")
      return void pipeline(Readable.from(endlessly()), response, () => undefined);
    if (state.fault === "html") return response.writeHead(200).end("<html>Back soon</html>");

    const found = find(place, order, action, body);
    if (!found) return response.writeHead(404).end();
    const said = JSON.stringify(found);
    response.writeHead(200, state.fault === "unsigned" ? {} : sign(said, String(id))).end(said);
  }

  function find(
    place: string | undefined,
    order: Payment | undefined,
    action: string | undefined,
    body: string,
  ) {
    if (place === "disputes") {
      disputes.push(JSON.parse(body));
      return { deadline: new Date(Date.now() + 2 * 86_400_000).toISOString() };
    }
    if (order && action === "close" && order.status === "open") {
      order.status = "closed";
      const closed = { ...order };
      if (order.isLate) void act(order.order_no, "pay");
      return closed;
    }
    if (order) return order;
    if (!body) return undefined;
    const wanted = JSON.parse(body);
    const known = orders.get(wanted.order_no);
    if (!known) orders.set(wanted.order_no, { ...wanted, status: "open", refunds: [] });
    const page = `${url}/pay/${wanted.order_no}`;
    return wanted.method === "wechat" ? { code: `weixin://pay/${wanted.order_no}` } : { pay_url: page };
  }

  /** What people do at the payment service; the backend gets a notice of it. */
  async function act(no: string, action: Action, amount?: number) {
    const order = orders.get(no)!;
    const now = new Date().toISOString();
    if (action === "pay-late") order.isLate = true;
    if (action === "pay") Object.assign(order, { status: "paid", paid_at: now, payment_no: `pay-${no}` });
    if (action === "refuse") Object.assign(order, { status: "failed", reason: "The bank refused." });
    if (action === "refund")
      order.refunds.push({
        refund_no: `refund-${no}-${order.refunds.length + 1}`,
        amount_fen: amount ?? order.amount_fen,
        status: "refunded",
        reason: "As agreed",
        created_at: now,
        refunded_at: now,
      });
    if (action === "pay-late" || !state.backendUrl) return;
    const body = JSON.stringify({ order_no: no });
    await fetch(`${state.backendUrl}/api${PAYMENT.NOTIFY}`, {
      method: "POST",
      headers: sign(body),
      body,
    }).catch(() => undefined);
  }

  function sign(body: string, id: string = randomUUID()): Record<string, string> {
    const time = String(Math.floor(Date.now() / 1000));
    return {
      "content-type": "application/json",
      "webhook-id": id,
      "webhook-timestamp": time,
      "webhook-signature": signatureOf(id, time, body),
    };
  }

  function signatureOf(id: string, time: string, body: string): string {
    const key = Buffer.from(secret.slice("whsec_".length), "base64");
    return `v1,${createHmac("sha256", key).update(`${id}.${time}.${body}`).digest("base64")}`;
  }
}

function* endlessly() {
  for (;;) yield Buffer.alloc(65_536, " ");
}

function pageOf({ order_no, amount_fen, method, status, refunds }: Payment): string {
  const buttons = Object.entries(ACTIONS)
    .map(([action, label]) => `<p><a href="/pay/${order_no}/${action}">${label}</a></p>`)
    .join("");
  return `<!doctype html><title>Payment ${order_no}</title>
    <h1>¥${(amount_fen / 100).toFixed(2)}</h1><p>${order_no}, ${method}: ${status}, refunds: ${refunds.length}</p>${buttons}`;
}

if (import.meta.main) {
  const { url, secret } = await startPayments({
    port: 27_850,
    backendUrl: `http://127.0.0.1:${process.env.NORVANE_BACKEND_PORT || 27_801}`,
  });
  console.log(`"payments": ${JSON.stringify({ url, secret, methods: ["alipay", "wechat"] })}`);
}
