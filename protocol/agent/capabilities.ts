/*
 * Turns a device's loosely shaped list of tools into records with a unique id of the form
 * namespace, colon, name. Each entry passes through `toCapabilityRecord`, which cleans the name,
 * keeps a valid id of its own or builds one, and lets through only known reason codes. The
 * contract's lists serve both the types and the checks at run time.
 */
import { isRecord } from "../values.ts";

/** What an agent can use on a device, as the device reports it and as people allow it. */
const CAPABILITY_CONTRACT_VERSION = 1;

const CapabilityContract = {
  version: CAPABILITY_CONTRACT_VERSION,
  namespaces: {
    /** What can be called by itself. */
    leaf: ["runtime_tool", "core_cli", "extension_cli", "mcp_tool"],
    /** What brings such things along. */
    container: ["skill", "subagent", "extension", "mcp_attachment"],
  },
  snapshotSources: ["electron", "daemon", "android", "ios", "unknown"],
  /** Why something can be used, or not. */
  reasonCodes: [
    "ok",
    "space_unbound",
    "binding_missing",
    "binding_switched",
    "backend_external",
    "snapshot_missing",
    "snapshot_stale",
    "snapshot_expired",
    "refresh_supported",
    "refresh_requested",
    "refresh_inflight",
    "refresh_timeout",
    "refresh_forbidden",
    "refresh_unsupported",
    "refresh_offline",
    "refresh_failed",
    "device_offline",
    "device_busy",
    "device_unknown",
    "device_mismatch",
    "policy_restricted",
    "policy_blocked",
    "mount_missing",
    "connection_missing",
    "attachment_missing",
    "visibility_filtered",
    "runtime_not_registered",
    "mcp_not_running",
    "cli_not_installed",
    "unsupported_version",
    "source_partial_error",
    "legacy_snapshot",
    "unknown",
  ],
} as const;

/**
 * Derived from the list, so a code added there is accepted by the type and by `isReason` alike.
 */
type CapabilityReason = (typeof CapabilityContract)["reasonCodes"][number];

export interface CapabilityRecord {
  /** The capability's namespace, a colon and its name: "mcp_tool:mail/send". */
  capability_id: string;
  name: string;
  /**
   * Kept as the text that came, without being read as a time.
   */
  observed_at?: string;
  reason_codes?: CapabilityReason[];
  metadata?: Record<string, unknown>;
}

/** What an agent can use on a device, from the list of tools that this reports, in whatever form; each of them once. */
export function normalizeRuntimeToolCapabilities(tools: unknown, observedAt = ""): CapabilityRecord[] {
  if (!Array.isArray(tools)) return [];
  // The first record of an id wins, and the map keeps the order in which ids first appeared.
  const byId = new Map<string, CapabilityRecord>();
  for (const tool of tools) {
    const record = toCapabilityRecord("runtime_tool", tool, observedAt);
    if (record && !byId.has(record.capability_id)) byId.set(record.capability_id, record);
  }
  return [...byId.values()];
}

function toCapabilityRecord(
  namespace: string,
  reported: unknown,
  observedAt: string,
): CapabilityRecord | undefined {
  const seen = observedAt ? { observed_at: observedAt } : {};
  if (typeof reported === "string") {
    const name = normalizeCapabilityName(reported);
    return name ? { capability_id: buildCapabilityId(namespace, name), name, ...seen } : undefined;
  }
  if (typeof reported !== "object" || reported === null) return undefined;
  const entry = reported as Record<string, unknown>;
  // The first of the three that is a string decides; if nothing of it is left after cleaning, the
  // entry is dropped.
  const name = normalizeCapabilityName([entry.name, entry.tool, entry.id].find(isText) ?? "");
  if (!name) return undefined;
  const { capability_id: id, observed_at, reason_codes: reasons, metadata } = entry;
  // A valid id stays exactly as reported, even in another namespace than the one passed in, and
  // needn't match `name`.
  return {
    capability_id: isText(id) && isValidCapabilityId(id) ? id : buildCapabilityId(namespace, name),
    name,
    ...(isText(observed_at) ? { observed_at } : seen),
    reason_codes: Array.isArray(reasons) ? reasons.filter(isReason) : [],
    ...(isRecord(metadata) && { metadata }),
  };
}

/**
 * The order matters: trimming lets the prefix be found at the start, and hyphens are squeezed
 * after the replacement, which can put new ones beside old ones: "a- -b" becomes "a---b", then
 * "a-b". No colon survives, so cleaning a cleaned name changes nothing.
 */
export function normalizeCapabilityName(name: string): string {
  return name
    .trim()
    .replace(/^norvane:/, "")
    .replace(/[^A-Za-z0-9._/-]+/g, "-")
    .replace(/-+/g, "-")
    .replace(/^[-/]+|[-/]+$/g, "");
}

export function buildCapabilityId(namespace: string, name: string): string {
  const normalized = normalizeCapabilityName(name);
  if (!normalized) throw new Error(`capability name is required for namespace ${namespace}`);
  return `${namespace}:${normalized}`;
}

export function isValidCapabilityId(id: string): boolean {
  // Only the first colon divides, so "skill:a:b" is the name "a:b" in `skill`.
  const colon = id.indexOf(":");
  const { leaf, container } = CapabilityContract.namespaces;
  const isKnown = [...leaf, ...container].some((namespace) => namespace === id.slice(0, colon));
  // Without a colon the index is -1 and the slice merely drops the last letter: "skillx" would
  // pass as `skill`, but for `colon > 0`.
  return colon > 0 && isKnown && colon < id.length - 1;
}

const isText = (value: unknown): value is string => typeof value === "string";
/**
 * The list is widened because `includes` on the literal codes wouldn't accept an unknown value.
 */
const isReason = (value: unknown): value is CapabilityReason =>
  (CapabilityContract.reasonCodes as readonly unknown[]).includes(value);
