import { get } from "./path.ts";

/** What the backend answers about itself, and what belongs to no single account. */
export const SYSTEM = {
  HEALTH: get<HealthAnswer>`/health`,
  /** The picture by which people reach whoever runs this backend for them; null where nobody offers that. */
  SUPPORT: get<{ picture: string | null }>`/support`,
} as const;

export interface HealthAnswer {
  status: "ok";
  release_version: string;
  /** The commit of which the server was built: twelve hexadecimal digits, or empty outside a checkout. */
  source_sha: string;
}

export const LLM = {
  WARMUP: "/llm/warmup",
} as const;

export const MARKETPLACE = {
  DISCOVERY_PATTERNS: get<{ patterns: DiscoveryPatternGroup[] }>`/marketplace/discovery-patterns`,
} as const;

/** How the host recognises an application of the marketplace. */
export interface DiscoveryPatternGroup {
  appId: string;
  appName: string;
  patterns: string[];
}
