import { GATEWAY_MESSAGE, type GatewayMessage, type GatewayPayload } from "#protocol/gateway.ts";
import { messageOf } from "#src/bridge/values.ts";
import { createLogger, type Logger } from "#src/services/log.ts";
import { getGateway, onReplayGap } from "../gateway.ts";
import { useGatewayStatusStore } from "../gatewayStatus.ts";
import { DELIVERED_EVENT_IDS, TOPIC_RETRY } from "./constants.ts";
import { RecentIds } from "./eventIds.ts";
import { acquireGatewayTopic, holdGatewayTopic, releaseGatewayTopic } from "./topicRegistry.ts";

/** "ended" says that the user could hear the topic and may not any more. It goes on when they may again. */
export type TopicStatus = "idle" | "connecting" | "connected" | "error" | "ended";

export interface TopicReconnection {
  /** Whether every event has come, if late. Otherwise some never will: what the topic is about must be loaded anew. */
  complete: boolean;
}

export interface TopicSubscriptionOptions {
  onEvent(message: GatewayMessage): void;
  /**
   * Called after every interruption. After the first connection only when the window was reloaded and missed too much.
   */
  onReconnected?(reconnection: TopicReconnection): void;
  onStatus?(status: TopicStatus, detail?: string): void;
  /** What stands in front of the log's lines; by default the topic. */
  logPrefix?: string;
  /** What the server judges the right to the topic by, beside the person. */
  context?: GatewayPayload | undefined;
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
  private readonly endings: (() => void)[];
  private hasBeenConnected = false;
  private isComplete = true;
  private isHeld = false;
  private retries = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;

  /**
   * Begins to hold a topic. All of this stays while that fails: the client goes on trying, too, and what it brings is
   * not lost.
   */
  constructor(topic: string, options: TopicSubscriptionOptions) {
    this.topic = topic;
    this.options = options;
    this.log = createLogger(options.logPrefix ?? topic);
    this.gateway.addListener(this.handleEvent, topic);
    this.gateway.onReconnectedEvent(this.handleReconnected);
    this.endings = [
      () => this.gateway.removeListener(this.handleEvent, topic),
      () => this.gateway.offReconnectedEvent(this.handleReconnected),
      onReplayGap((topics) => {
        if (topics.includes(topic)) this.isComplete = false;
      }),
      useGatewayStatusStore.subscribe((now, before) => {
        const isBack = now.status === "ready" && before.status !== "ready";
        if (isBack || hasJoined(now.organizationIds, before.organizationIds)) this.wake();
      }),
    ];
  }

  async start(): Promise<void> {
    this.phase = "starting";
    clearTimeout(this.retryTimer);
    this.report("connecting");
    try {
      const isConnected = await this.gateway.connect();
      if (!this.isStarting()) return;
      if (!isConnected) return this.fail("ws connection failed");
      await this.acquire("initial subscribe failed", "subscribe failed");
    } catch (error) {
      if (!this.isStarting()) return;
      this.log.warn("connect failed:", error);
      this.fail(messageOf(error), "connect threw");
    }
  }

  stop(): void {
    this.phase = "stopped";
    clearTimeout(this.retryTimer);
    for (const end of this.endings) end();
    if (this.isHeld) void releaseGatewayTopic(this.gateway, this.topic);
  }

  private async acquire(failure: string, detail: string): Promise<void> {
    if (!this.isHeld) holdGatewayTopic(this.topic);
    this.isHeld = true;
    const { ok, code, message, retryable } = await acquireGatewayTopic(
      this.gateway,
      this.topic,
      this.options.context,
    );
    if (!this.isStarting()) return;
    if (ok) this.succeed();
    else this.fail(message ?? detail, code ? `${failure} (${code})` : failure, retryable);
  }

  private succeed(): void {
    const { hasBeenConnected, isComplete } = this;
    this.phase = "listening";
    this.retries = 0;
    this.hasBeenConnected = this.isComplete = true;
    this.report("connected");
    if (hasBeenConnected || !isComplete) this.options.onReconnected?.({ complete: isComplete });
  }

  private fail(detail: string, reason = detail, retryable = true): void {
    if (!retryable) return this.end(detail, reason);
    this.report("error", detail);
    this.retryLater(reason);
  }

  /** Asking again would change nothing, until something else does. */
  private end(detail: string, reason: string): void {
    this.phase = "refused";
    this.isComplete = !this.hasBeenConnected;
    this.log.error(`non-retryable subscribe failure: ${reason}`);
    this.report(this.hasBeenConnected ? "ended" : "error", detail);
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

  /** Has a failed topic start again: there is a new connection, or the user has joined an organisation. */
  private wake(): void {
    if (this.phase !== "waiting" && this.phase !== "refused") return;
    this.retries = 0;
    void this.start();
  }

  private readonly handleEvent = (message: GatewayMessage): void => {
    if (message.type === GATEWAY_MESSAGE.TOPIC_ENDED)
      return this.end("topic ended", "the user may not hear the topic any more");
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
    this.phase = "starting";
    this.report("connecting");
    await this.acquire("resubscribe failed after reconnect", "resubscribe failed");
  };

  private report(status: TopicStatus, detail?: string): void {
    this.options.onStatus?.(status, detail);
  }

  private isStarting(): boolean {
    return this.phase === "starting";
  }
}

function hasJoined(now: readonly string[] | null, before: readonly string[] | null): boolean {
  return now?.some((id) => !before?.includes(id)) ?? false;
}
