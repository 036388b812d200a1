import type { GatewayMessage } from "#protocol/gateway.ts";
import { createLogger } from "#src/services/log.ts";
import type { GatewayListener } from "./types.ts";

const log = createLogger("WsGatewayClient");

/** Listeners by what they hear, so that a thousand quiet topics cost a busy one nothing. */
export class ListenerList {
  private readonly byKey = new Map<string | undefined, Set<GatewayListener>>();

  add(listener: GatewayListener, key?: string): void {
    const listeners = this.byKey.get(key);
    if (listeners) listeners.add(listener);
    else this.byKey.set(key, new Set([listener]));
  }

  remove(listener: GatewayListener, key?: string): void {
    const listeners = this.byKey.get(key);
    listeners?.delete(listener);
    if (listeners?.size === 0) this.byKey.delete(key);
  }

  /** Tells all listeners. One's fault is not the next one's. */
  notify(message: GatewayMessage, key?: string): void {
    const listeners = this.byKey.get(key);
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
