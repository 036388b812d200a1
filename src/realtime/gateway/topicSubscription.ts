import type { GatewayMessage } from "#protocol/gateway.ts";
import { createLogger, type Logger } from "#src/services/log.ts";
import { getGateway } from "../gateway.ts";
import { useGatewayStatusStore } from "../gatewayStatus.ts";
import { DELIVERED_EVENT_IDS, TOPIC_RETRY } from "./constants.ts";
import { RecentIds } from "./eventIds.ts";
import { acquireGatewayTopic, holdGatewayTopic, releaseGatewayTopic } from "./topicRegistry.ts";
import { messageOf } from "#src/bridge/values.ts";

export type TopicStatus = "idle" | "connecting" | "connected" | "error";

export interface TopicSubscriptionOptions {
  onEvent(message: GatewayMessage): void;
  /** Not for the first connection, but after every interruption. */
  onReconnected?(): void;
  onStatus?(status: TopicStatus, detail?: string): void;
  /** By default the topic. */
  logPrefix?: string;
}

/** Hears a topic, through lost connections and passing failures, until the returned function is called. */
export function subscribeGatewayTopic(topic: string, options: TopicSubscriptionOptions): () => void {
  const subscription = new TopicSubscription(topic, options);
  void subscription.start();
  return () => subscription.stop();
}

class TopicSubscription {
  private phase: "starting" | "listening" | "waiting" | "refused" | "stopped" = "starting";
  private readonly topic: string;
  private readonly options: TopicSubscriptionOptions;
  private readonly log: Logger;
  private readonly gateway = getGateway();
  private readonly delivered = new RecentIds(DELIVERED_EVENT_IDS);
  private readonly stopWatching: () => void;
  private hasBeenConnected = false;
  private isHeld = false;
  private retries = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(topic: string, options: TopicSubscriptionOptions) {
    this.topic = topic;
    this.options = options;
    this.log = createLogger(options.logPrefix ?? topic);
    this.stopWatching = useGatewayStatusStore.subscribe(({ status }, before) => {
      if (status === "ready" && before.status !== "ready") this.wake();
    });
  }

  async start(): Promise<void> {
    this.phase = "starting";
    clearTimeout(this.retryTimer);
    this.detach();
    this.report("connecting");
    try {
      const isConnected = await this.gateway.connect();
      if (this.isStopped()) return;
      if (!isConnected) return this.fail("ws connection failed");
      this.attach();
      this.hold();
      const { ok, code, message, retryable } = await acquireGatewayTopic(this.gateway, this.topic);
      if (this.isStopped()) return;
      if (ok) return this.succeed();
      this.detach();
      this.release();
      const reason = `initial subscribe failed${code ? ` (${code})` : ""}`;
      this.fail(message ?? "subscribe failed", reason, retryable);
    } catch (error) {
      if (this.isStopped()) return;
      this.log.warn("connect failed:", error);
      this.fail(messageOf(error), "connect threw");
    }
  }

  stop(): void {
    this.phase = "stopped";
    this.stopWatching();
    clearTimeout(this.retryTimer);
    this.detach();
    this.release();
  }

  private succeed(): void {
    this.phase = "listening";
    this.retries = 0;
    this.report("connected");
    if (this.hasBeenConnected) this.options.onReconnected?.();
    this.hasBeenConnected = true;
  }

  private fail(detail: string, reason = detail, retryable = true): void {
    this.report("error", detail);
    if (retryable) return this.retryLater(reason);
    this.phase = "refused";
    this.log.error(`non-retryable subscribe failure: ${reason}`);
  }

  private retryLater(reason: string): void {
    this.phase = "waiting";
    if (this.retries >= TOPIC_RETRY.limit)
      return this.log.error(`giving up after ${this.retries} retries: ${reason}`);
    const base = Math.min(TOPIC_RETRY.baseDelayMs * 2 ** this.retries, TOPIC_RETRY.maxDelayMs);
    const delayMs = Math.round((base / 2) * (1 + Math.random()));
    this.retries++;
    this.log.warn(`${reason}, retry ${this.retries}/${TOPIC_RETRY.limit} in ${delayMs}ms`);
    this.retryTimer = setTimeout(() => void this.start(), delayMs);
  }

  /** Whoever waits for a connection, or has given up on one, starts again when there is one. */
  private wake(): void {
    if (this.phase !== "waiting") return;
    this.retries = 0;
    void this.start();
  }

  private readonly handleEvent = (message: GatewayMessage): void => {
    const id = message.event_id;
    if (id !== undefined) {
      if (this.delivered.has(id)) return;
      this.delivered.add(id);
    }
    this.options.onEvent(message);
  };

  /** The client has subscribed the topic again by itself; asking for it tells whether that worked. */
  private readonly handleReconnected = async (): Promise<void> => {
    if (this.phase !== "listening") return;
    this.report("connecting");
    const { ok, code, message, retryable } = await acquireGatewayTopic(this.gateway, this.topic);
    if (this.phase !== "listening") return;
    if (ok) {
      this.report("connected");
      this.options.onReconnected?.();
      return;
    }
    const reason = `resubscribe failed after reconnect: ${code ?? "unknown"}`;
    this.log.warn(reason);
    this.fail(message ?? "resubscribe failed", reason, retryable);
  };

  private attach(): void {
    this.gateway.addListener(this.handleEvent, this.topic);
    this.gateway.onReconnectedEvent(this.handleReconnected);
  }

  private detach(): void {
    this.gateway.removeListener(this.handleEvent, this.topic);
    this.gateway.offReconnectedEvent(this.handleReconnected);
  }

  private hold(): void {
    if (this.isHeld) return;
    this.isHeld = true;
    holdGatewayTopic(this.topic);
  }

  private release(): void {
    if (!this.isHeld) return;
    this.isHeld = false;
    void releaseGatewayTopic(this.gateway, this.topic);
  }

  private report(status: TopicStatus, detail?: string): void {
    this.options.onStatus?.(status, detail);
  }

  private isStopped(): boolean {
    return this.phase === "stopped";
  }
}
