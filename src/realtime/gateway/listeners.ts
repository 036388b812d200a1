import type { GatewayMessage } from "#protocol/gateway.ts";
import { createLogger } from "#src/services/log.ts";
import type { GatewayListener } from "./types.ts";

const log = createLogger("WsGatewayClient");

/** Listeners of everything and of single topics, so that a thousand quiet topics cost a busy one nothing. */
export class ListenerList {
  private readonly byTopic = new Map<string | undefined, Set<GatewayListener>>();

  add(listener: GatewayListener, topic?: string): void {
    const listeners = this.byTopic.get(topic);
    if (listeners) listeners.add(listener);
    else this.byTopic.set(topic, new Set([listener]));
  }

  remove(listener: GatewayListener, topic?: string): void {
    const listeners = this.byTopic.get(topic);
    listeners?.delete(listener);
    if (listeners?.size === 0) this.byTopic.delete(topic);
  }

  notify(message: GatewayMessage): void {
    this.tell(this.byTopic.get(undefined), message);
    if (message._topic !== undefined) this.tell(this.byTopic.get(message._topic), message);
  }

  /** One listener's fault is not the next one's. */
  private tell(listeners: Set<GatewayListener> | undefined, message: GatewayMessage): void {
    if (!listeners) return;
    for (const listener of listeners) {
      try {
        listener(message);
      } catch (error) {
        log.error("listener failed on %s:", message.type, error);
      }
    }
  }
}
