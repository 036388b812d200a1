import type { GatewayMessage, GatewayPayload } from "#protocol/gateway.ts";
import type { GatewayClientOptions, GatewayError, GatewayResult } from "./types.ts";

/** What subscriptions and catch-up need of the connection that carries them. */
export interface ConnectionLink {
  options(): GatewayClientOptions;
  /** Counts connections: whoever waited compares it with the number from before. */
  epoch(): number;
  /** Whether the connection of that number is still the current one, and open. */
  isOpen(epoch: number): boolean;
  isReady(): boolean;
  send(type: string, payload: GatewayPayload): Promise<GatewayResult>;
  /** Takes in an event that was held back, as if it had just arrived. */
  receive(message: GatewayMessage): void;
  /** Every wanted topic is subscribed and caught up. */
  onInLine(): void;
  report(error: GatewayError): void;
  /** Ends the connection for good: it stays closed until somebody asks for it again. */
  abandon(error: GatewayError & { code: string }): void;
}
