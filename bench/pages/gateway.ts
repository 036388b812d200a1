import type { GatewayMessage } from "#protocol/gateway.ts";
import { WsGatewayClient } from "#src/realtime/gateway/client.ts";

/** Runs in the page: one gateway client, what it receives, and how long the page's frames take meanwhile. */
export interface GatewayProbe {
  connect(options: ProbeOptions): Promise<boolean>;
  /** Starts counting anew. */
  reset(): void;
  read(): Readout;
}

export interface ProbeOptions {
  wsBaseUrl: string;
  token: string;
  topics: string[];
  reconnectMaxDelayMs?: number;
}

export interface Readout {
  received: number;
  /** Events that came before one that was sent earlier. */
  outOfOrder: number;
  repeated: number;
  longestFrameMs: number;
  lastAt: number;
}

declare global {
  interface Window {
    gatewayProbe: GatewayProbe;
  }
}

let readout: Readout;
const seen = new Map<string, Set<number>>();
const newest = new Map<string, number>();

window.gatewayProbe = {
  async connect({ token, topics, ...options }) {
    const client = new WsGatewayClient({ ...options, role: "bench", getAuth: () => ({ token }) });
    client.addListener(take);
    const isConnected = await client.connect();
    return isConnected && (await client.subscribe(topics)).ok;
  },
  reset,
  read: () => readout,
};
reset();
requestAnimationFrame(watchFrames(performance.now()));

function reset() {
  readout = { received: 0, outOfOrder: 0, repeated: 0, longestFrameMs: 0, lastAt: Date.now() };
}

function take({ _topic: topic, payload }: GatewayMessage) {
  const number = payload?.["number"];
  if (topic === undefined || typeof number !== "number") return;
  const known = seen.get(topic) ?? new Set();
  seen.set(topic, known);
  readout.received++;
  readout.lastAt = Date.now();
  if (known.has(number)) readout.repeated++;
  else if (number < (newest.get(topic) ?? 0)) readout.outOfOrder++;
  known.add(number);
  newest.set(topic, number);
}

/** Draws something in every frame, as a screen that follows events does. */
function watchFrames(before: number) {
  return (now: number) => {
    readout.longestFrameMs = Math.max(readout.longestFrameMs, now - before);
    document.body.textContent = String(readout.received);
    requestAnimationFrame(watchFrames(now));
  };
}
