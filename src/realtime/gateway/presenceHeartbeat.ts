import { GATEWAY_MESSAGE } from "#protocol/gateway.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import type { WsGatewayClient } from "./client.ts";
import { PRESENCE_HEARTBEAT_MS, PRESENCE_PROBE } from "./constants.ts";

const log = createLogger("Presence");

type PresenceGateway = Pick<
  WsGatewayClient,
  "isConnected" | "request" | "onReconnectedEvent" | "offReconnectedEvent"
>;

interface PresenceSources {
  gateway(): PresenceGateway;
  currentSessionId(): string | null;
  onSessionChange(listener: () => void): () => void;
}

/**
 * Keeps the server informed which chat session the user has before them. Only the newest intent counts: what it
 * overtakes is never sent.
 */
export function startPresence(sources: PresenceSources): () => void {
  const presence = new PresenceHeartbeat(sources);
  presence.start();
  return () => presence.stop();
}

class PresenceHeartbeat {
  private readonly sources: PresenceSources;
  private readonly enqueue = keyedQueue();
  private readonly endings: (() => void)[] = [];
  private hasEnded = false;
  private wanted: string | null = null;
  private intent = 0;
  private heartbeat: ReturnType<typeof setInterval> | undefined;
  private probe: ReturnType<typeof setTimeout> | undefined;
  private probeAttempts = 0;

  constructor(sources: PresenceSources) {
    this.sources = sources;
  }

  start(): void {
    this.listen(window, "focus", () => this.evaluate("focus"));
    this.listen(window, "blur", () => this.evaluate("blur"));
    this.listen(document, "visibilitychange", () => this.evaluate("visibility"));
    this.listen(window, "pagehide", () => this.end("pagehide"));
    this.endings.push(this.sources.onSessionChange(() => this.evaluate("session-change")));
    this.followReconnects();
    this.evaluate("mount");
  }

  stop(): void {
    for (const end of this.endings) end();
    this.end("unmount");
  }

  private followReconnects(): void {
    const onReconnected = () => {
      if (this.hasEnded) return;
      log.info("presence reconnect");
      this.evaluate("reconnect");
    };
    try {
      const gateway = this.sources.gateway();
      gateway.onReconnectedEvent(onReconnected);
      this.endings.push(() => gateway.offReconnectedEvent(onReconnected));
    } catch (error) {
      log.warn("failed to attach reconnect listener", error);
    }
  }

  private evaluate(reason: string): void {
    if (this.hasEnded) return log.debug("skip presence after lifecycle end", { reason });
    const target = hasAttention() ? this.sources.currentSessionId() : null;
    if (target) this.heartbeat ??= setInterval(() => this.evaluate("heartbeat"), PRESENCE_HEARTBEAT_MS);
    else this.stopTimers();
    this.submit(target, reason);
  }

  /** Tells the server that the user has left; nothing is sent after it. */
  private end(reason: string): void {
    const isFirst = !this.hasEnded;
    this.hasEnded = true;
    this.stopTimers();
    if (isFirst) this.submit(null, reason);
  }

  private submit(target: string | null, reason: string): void {
    this.wanted = target;
    const intent = ++this.intent;
    void this.enqueue("presence", async () => {
      if (intent !== this.intent) return log.debug("skip stale presence intent", { reason });
      await this.send(target, reason);
    });
  }

  private async send(target: string | null, reason: string): Promise<void> {
    const session = mask(target);
    const action = target ? "set" : "clear";
    try {
      const gateway = this.sources.gateway();
      if (!gateway.isConnected()) {
        log.debug("skip presence; gateway not ready", { reason });
        return this.probeLater();
      }
      const result = await gateway.request(GATEWAY_MESSAGE.PRESENCE, { session_id: target });
      if (result.ok) log.info(`presence ${action}`, { reason, session });
      else log.warn("presence failed", { reason, action, session, error: result.error.code || result.type });
    } catch (error) {
      log.warn("presence request threw", { reason, action, session }, error);
    }
  }

  /** The reconnected handler hears nothing of a first connection, so somebody has to look. */
  private probeLater(): void {
    if (this.probe !== undefined || this.wanted === null || this.hasEnded) return;
    this.probe = setTimeout(() => {
      this.probe = undefined;
      if (this.sources.gateway().isConnected()) {
        this.probeAttempts = 0;
        this.evaluate("ready-probe");
      } else if (++this.probeAttempts < PRESENCE_PROBE.limit) this.probeLater();
      else log.warn("presence readiness probe timed out", { attempts: this.probeAttempts });
    }, PRESENCE_PROBE.delayMs);
  }

  private stopTimers(): void {
    clearInterval(this.heartbeat);
    clearTimeout(this.probe);
    this.heartbeat = this.probe = undefined;
    this.probeAttempts = 0;
  }

  private listen(target: Window | Document, type: string, listener: () => void): void {
    target.addEventListener(type, listener);
    this.endings.push(() => target.removeEventListener(type, listener));
  }
}

function hasAttention(): boolean {
  return document.visibilityState === "visible" && document.hasFocus();
}

function mask(sessionId: string | null): string | null {
  return sessionId && `${sessionId.slice(0, 8)}…`;
}
