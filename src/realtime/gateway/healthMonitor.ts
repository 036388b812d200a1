import { GATEWAY_MESSAGE, type GatewayMessage } from "#protocol/gateway.ts";
import { createId } from "./ids.ts";

interface HealthOptions {
  healthCheckIntervalMs: number;
  idleTimeoutMs: number;
  outboundPingIntervalMs: number;
}

interface HealthActions {
  options(): HealthOptions;
  sendPing(requestId: string): void;
  /** The link no longer answers. */
  onDead(message: string): void;
}

/**
 * Notices a link that died without saying so, and keeps a quiet one open. A ping goes out when either side has
 * been silent for a while; its pong must come in time, or at least something else. Times are those since the
 * page opened, which no change of the clock moves.
 */
export class HealthMonitor {
  /** Whether a ping of this connection has been answered. */
  healthy = false;
  private readonly actions: HealthActions;
  private timer: ReturnType<typeof setInterval> | undefined;
  private lastInboundAt = 0;
  private lastOutboundAt = 0;
  private ping: { requestId: string; sentAt: number } | undefined;

  constructor(actions: HealthActions) {
    this.actions = actions;
  }

  start(): void {
    if (this.timer !== undefined) return;
    this.lastInboundAt = this.lastOutboundAt = performance.now();
    this.ping = undefined;
    this.timer = setInterval(() => this.check(), this.actions.options().healthCheckIntervalMs);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.ping = undefined;
  }

  noteInbound(): void {
    this.lastInboundAt = performance.now();
  }

  noteOutbound(): void {
    this.lastOutboundAt = performance.now();
  }

  /** Takes an answer; true when it belongs to the ping that is out. */
  takePong({ type, request_id }: GatewayMessage): boolean {
    if (type !== GATEWAY_MESSAGE.PONG || !this.ping || request_id !== this.ping.requestId) return false;
    this.ping = undefined;
    this.healthy = true;
    return true;
  }

  private check(): void {
    const { idleTimeoutMs, outboundPingIntervalMs } = this.actions.options();
    const now = performance.now();
    if (this.ping) {
      // on a slow link the pong waits behind all that is on its way already
      const heardAt = Math.max(this.ping.sentAt, this.lastInboundAt);
      if (now - heardAt > idleTimeoutMs) this.actions.onDead("WS pong timeout, reconnecting");
      return;
    }
    const silentTowardsServer = now - this.lastOutboundAt >= outboundPingIntervalMs;
    const silentServer = now - this.lastInboundAt > idleTimeoutMs / 2;
    // a new connection is asked at once: only an answered ping lets the next interruption end quickly
    if (!this.healthy || silentTowardsServer || silentServer) this.probe();
  }

  /** Sends a ping now, unless one is out. The server also learns from it what this machine's clock says. */
  probe(): void {
    if (this.ping) return;
    const requestId = createId("ping");
    this.ping = { requestId, sentAt: performance.now() };
    try {
      this.actions.sendPing(requestId);
      this.noteOutbound();
    } catch {
      this.actions.onDead("WS ping send failed, reconnecting");
    }
  }
}
