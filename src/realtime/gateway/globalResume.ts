import { GATEWAY_MESSAGE } from "#protocol/gateway.ts";
import { delay } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { logTelemetry } from "../telemetry.ts";
import type { ConnectionLink } from "./connectionLink.ts";
import { RESUME_PAGE_DELAY_MS, RESUME_PAGE_LIMIT } from "./constants.ts";
import { isLostPlace } from "./refusals.ts";
import { readReplayedCount } from "./topicRecovery.ts";
import type { GatewayResult } from "./types.ts";

const log = createLogger("WsGatewayClient");

/**
 * Replays everything that the connection hears, from one cursor. Resolves with the first page's answer; further
 * pages follow by themselves.
 */
export async function resumeFrom(link: ConnectionLink, cursor: string): Promise<GatewayResult> {
  const startedAt = Date.now();
  const epoch = link.epoch();
  const first = await link.send(GATEWAY_MESSAGE.RESUME, { cursor });
  void followPages(link, epoch, startedAt, first);
  return first;
}

async function followPages(link: ConnectionLink, epoch: number, startedAt: number, first: GatewayResult) {
  let eventsReplayed = 0;
  let reply = first;
  for (let page = 0; ; page++) {
    if (!link.isOpen(epoch)) return;
    if (!reply.ok) {
      link.report(reply.error);
      if (isLostPlace(reply)) link.options().onReplayGap?.(reply.error);
      return;
    }
    eventsReplayed += readReplayedCount(reply.payload);
    const next = reply.payload["next_cursor"];
    if (typeof next !== "string" || next === "") break;
    if (page === RESUME_PAGE_LIMIT) {
      reportOverflow(link);
      break;
    }
    await delay(RESUME_PAGE_DELAY_MS);
    if (!link.isOpen(epoch)) return;
    reply = await link.send(GATEWAY_MESSAGE.RESUME, { cursor: next });
  }
  logTelemetry("gateway", "resume", { eventsReplayed, latencyMs: Date.now() - startedAt });
}

function reportOverflow(link: ConnectionLink): void {
  log.warn(`Resume pagination limit reached (${RESUME_PAGE_LIMIT} rounds); remaining events may be omitted`);
  link.report({
    code: "WS_RESUME_OVERFLOW",
    message: `Resume pagination overflow: reached ${RESUME_PAGE_LIMIT} rounds, some offline events may have been lost. Consider a full state sync.`,
  });
}
