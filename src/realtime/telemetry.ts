import { createLogger } from "#src/services/log.ts";

const log = createLogger("WS Telemetry");

/** One line a connection event, so that a diagnostics bundle tells the connection's story. */
export function logTelemetry(
  system: "gateway" | "centrifugo",
  event: string,
  fields: Record<string, unknown> = {},
): void {
  log.info(JSON.stringify({ event, system, ...fields }));
}
