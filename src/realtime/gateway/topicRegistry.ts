import type { GatewayPayload } from "#protocol/gateway.ts";
import { messageOf } from "#src/bridge/values.ts";
import type { WsGatewayClient } from "./client.ts";
import { isWorthRetrying } from "./refusals.ts";

export interface GatewayTopicResult {
  ok: boolean;
  code?: string;
  message?: string;
  retryable: boolean;
}

interface GatewayTopicEntry {
  refCount: number;
  subscribePromise?: Promise<GatewayTopicResult> | undefined;
  unsubscribePromise?: Promise<void> | undefined;
}

/** Keeps the screens' topics apart from those that others hold on the same client. */
const HOLDER = "topics";

const entries = new Map<string, GatewayTopicEntry>();

/** Takes one reference on the topic. Every holder does so once, right before it first acquires the topic. */
export function holdGatewayTopic(topic: string): void {
  entryOf(topic).refCount++;
}

/** Makes sure that the topic is subscribed. Everybody who asks meanwhile shares the answer. */
export async function acquireGatewayTopic(
  client: Pick<WsGatewayClient, "subscribe">,
  topic: string,
  context?: GatewayPayload,
): Promise<GatewayTopicResult> {
  const entry = entryOf(topic);
  while (entry.unsubscribePromise) await entry.unsubscribePromise;
  entry.subscribePromise ??= subscribe(client, topic, context).finally(() => {
    entry.subscribePromise = undefined;
    forgetIfUnused(topic, entry);
  });
  return entry.subscribePromise;
}

/** Gives one reference back. The last one ends the subscription. */
export async function releaseGatewayTopic(
  client: Pick<WsGatewayClient, "unsubscribe">,
  topic: string,
): Promise<void> {
  const entry = entries.get(topic);
  if (!entry) return;
  entry.refCount--;
  if (entry.refCount > 0) return;
  entry.unsubscribePromise ??= unsubscribe(client, topic, entry).finally(() => {
    entry.unsubscribePromise = undefined;
    forgetIfUnused(topic, entry);
  });
  await entry.unsubscribePromise;
}

async function subscribe(
  client: Pick<WsGatewayClient, "subscribe">,
  topic: string,
  context: GatewayPayload | undefined,
): Promise<GatewayTopicResult> {
  try {
    const result = await client.subscribe([topic], context, HOLDER);
    if (result.ok) return { ok: true, retryable: false };
    const { code, message } = result.error;
    return { ok: false, code, message: message || "subscribe failed", retryable: isWorthRetrying(result) };
  } catch (error) {
    const message = messageOf(error) || "subscribe threw";
    return { ok: false, code: "WS_SUBSCRIBE_THROWN", message, retryable: true };
  }
}

/** A holder that came back while the subscription was still on its way keeps it. */
async function unsubscribe(
  client: Pick<WsGatewayClient, "unsubscribe">,
  topic: string,
  entry: GatewayTopicEntry,
): Promise<void> {
  await entry.subscribePromise;
  if (entry.refCount > 0) return;
  await client.unsubscribe([topic], HOLDER).catch(() => undefined);
}

function entryOf(topic: string): GatewayTopicEntry {
  const entry = entries.get(topic) ?? { refCount: 0 };
  entries.set(topic, entry);
  return entry;
}

function forgetIfUnused(topic: string, entry: GatewayTopicEntry): void {
  const isUnused = entry.refCount <= 0 && !entry.subscribePromise && !entry.unsubscribePromise;
  if (isUnused && entries.get(topic) === entry) entries.delete(topic);
}
