/*
 * Runs an HTTP server on the local machine that answers the bot calls made in telegram.ts.
 * Requests and the returned methods share one closure: write() queues an update and wakes a held
 * getUpdates, and a later getUpdates with a higher offset removes it. Texts that the bot sends
 * land in `sent`, for a test to read.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";

export const BOT_TOKEN = "123456:ABCDEFGHIJKLMNOPQRSTUVWXYZ";

interface Sent {
  method: string;
  text: string;
}

export type TelegramStandIn = Awaited<ReturnType<typeof startTelegramStandIn>>;

/** A small Telegram for tests, with one bot. It keeps what was written to it until somebody asks for what follows. */
export async function startTelegramStandIn() {
  const waiting = new Array<{ update_id: number; message: object }>();
  const sent = new Array<Sent>();
  let count = 700;
  let refusals = new Array<object>();
  // Replaced by the resolver of the latest held question. Until one is held it does nothing, so
  // write() may come first.
  let wake = () => {};
  const server = createServer(async (request, response) => {
    const send = (body: { error_code?: number }) =>
      void response
        .writeHead(body.error_code ?? 200, { "content-type": "application/json" })
        .end(JSON.stringify(body));
    const [, bot = "", method = ""] = request.url!.split("/");
    const body = JSON.parse((await text(request)) || "{}");
    if (bot !== `bot${BOT_TOKEN}`) return send({ error_code: 401 });
    if (method === "getMe")
      return send({
        ok: true,
        result: { id: 123456, first_name: "Pellor", username: "pellor_bot" },
      } as object);
    const refusal = method === "getUpdates" ? refusals.shift() : undefined;
    if (refusal) return send(refusal);
    if (method !== "getUpdates") {
      if (method !== "sendChatAction")
        sent.push({ method, text: (body.rich_message?.markdown ?? body.text) as string });
      return send({ ok: true, result: {} } as object);
    }
    // An offset confirms all updates below it: 701 drops update 700 and keeps 701. Without an
    // offset the comparison is false, and nothing is dropped.
    while (waiting[0] && waiting[0].update_id < body.offset) waiting.shift();
    // Holds the question for one second at most, whatever timeout it names; the answer may then be
    // an empty list.
    if (waiting.length === 0)
      await Promise.race([new Promise<void>((resolve) => (wake = resolve)), sleep(1_000)]);
    send({ ok: true, result: waiting } as object);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** What people on the platform read. */
    sent,
    /** Refuses those who ask for news next, with one answer each. */
    refuse: (...answers: object[]) => void (refusals = answers),
    write(text: string, from: { id?: number; name?: string; chat?: string } = {}) {
      const { id = 42, name = "Eve", chat = "private" } = from;
      const message = { chat: { id, type: chat }, from: { id, is_bot: false, first_name: name }, text };
      waiting.push({ update_id: count++, message });
      wake();
    },
    close() {
      server.close();
      // A question still held would otherwise keep its connection, and with it the server, open.
      server.closeAllConnections();
    },
  };
}
