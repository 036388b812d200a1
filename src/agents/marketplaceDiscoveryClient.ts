/*
 * Fetches discovery patterns from the marketplace API, keeps the well-formed groups and sends them
 * to the host over its raw channel. Without a channel nothing is fetched, and a failure is logged,
 * not thrown, so callers need no catch.
 */
import { type DiscoveryPatternGroup, MARKETPLACE } from "#protocol/api/system.ts";
import { rawChannels } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";

const SOURCE_ID = "marketplace-api";

const log = createLogger("MarketplaceDiscovery");

/** Gives the host the patterns by which it recognises applications of the marketplace. */
export async function bootstrapMarketplaceDiscoveryPatterns(): Promise<void> {
  const channel = rawChannels()?.channel;
  if (!channel) return;
  try {
    const { patterns } = await apiService.call(MARKETPLACE.DISCOVERY_PATTERNS);
    const groups = patterns.filter(isGroup);
    // With no usable group nothing is sent, so the host never gets an empty update from here.
    if (groups.length === 0) return;
    log.info(`pushing ${groups.length} discovery pattern group(s) to main`);
    channel.send("app-discovery:update-patterns", groups, SOURCE_ID);
  } catch (error) {
    log.warn("failed to bootstrap discovery patterns; falling back to no-op", error);
  }
}

/**
 * appId and each pattern must be non-empty text, while appName may be empty. A null entry fails at
 * the first test.
 */
function isGroup(value: Partial<DiscoveryPatternGroup> | null): boolean {
  const isText = (text: unknown) => typeof text === "string" && text !== "";
  return (
    isText(value?.appId) &&
    typeof value?.appName === "string" &&
    Array.isArray(value.patterns) &&
    value.patterns.every(isText)
  );
}
