import type { GatewayClientOptions } from "./types.ts";

type BackoffOptions = Pick<
  GatewayClientOptions,
  "reconnectMinDelayMs" | "reconnectMaxDelayMs" | "reconnectFactor"
>;

/** Grows with every attempt; the random share keeps windows from coming back all at once. */
export function backoffDelay(
  attempts: number,
  { reconnectMinDelayMs, reconnectMaxDelayMs, reconnectFactor }: BackoffOptions,
): number {
  const grown = Math.round(reconnectMinDelayMs * reconnectFactor ** attempts);
  const base = Math.min(grown, reconnectMaxDelayMs);
  return Math.min(Math.round(base * (0.5 + Math.random())), reconnectMaxDelayMs);
}
