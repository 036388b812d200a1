import { type DiscoveryPatternGroup, MARKETPLACE } from "#protocol/api/system.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { rawChannels } from "#src/bridge/host.ts";
import { apiAdapterRequest, requestTo } from "#src/services/apiAdapter.ts";
import { createLogger } from "#src/services/log.ts";

const SOURCE_ID = "marketplace-api";

const log = createLogger("MarketplaceDiscovery");

/** Gives the host the patterns by which it recognises applications of the marketplace. */
export async function bootstrapMarketplaceDiscoveryPatterns(): Promise<void> {
  const channel = rawChannels()?.channel;
  if (!channel) return;
  try {
    const { status, data } = await apiAdapterRequest(requestTo(MARKETPLACE.DISCOVERY_PATTERNS));
    if (status >= 400) return log.warn("discovery-patterns API responded with status", status);
    const groups = readGroups(data as ApiEnvelope<{ patterns?: unknown }> | null);
    if (!groups) return log.warn("discovery-patterns response missing patterns field; skipping IPC push");
    if (groups.length === 0) return;
    log.info(`pushing ${groups.length} discovery pattern group(s) to main`);
    channel.send("app-discovery:update-patterns", groups, SOURCE_ID);
  } catch (error) {
    log.warn("failed to bootstrap discovery patterns; falling back to no-op", error);
  }
}

function readGroups(answer: ApiEnvelope<{ patterns?: unknown }> | null): DiscoveryPatternGroup[] | undefined {
  const patterns = answer?.success ? answer.data?.patterns : undefined;
  return Array.isArray(patterns) ? patterns.filter(isGroup) : undefined;
}

function isGroup(value: Partial<DiscoveryPatternGroup> | null): boolean {
  const isText = (text: unknown) => typeof text === "string" && text !== "";
  return (
    isText(value?.appId) &&
    typeof value?.appName === "string" &&
    Array.isArray(value.patterns) &&
    value.patterns.every(isText)
  );
}
