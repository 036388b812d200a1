/*
 * Turns an installed plug-in's record or a catalog entry into the same card model, so that the
 * panel can draw both alike. For an installed one the manifest gives the name and the tags, and
 * the source or release gives the details. These functions only compute: they fetch nothing and
 * keep nothing.
 */
import type { PackageEntry } from "#protocol/api/app.ts";
import type { InstalledPersonalPlugin } from "#protocol/host/appCenter.ts";
import type { TextKey } from "#src/locales/textKey.ts";

export interface PersonalPluginCardModel {
  id: string;
  name: string;
  description: string;
  status: "available" | "installed";
  /** What the plug-in brings, three things at most. */
  capabilities: string[];
  /**
   * The label is a key that is translated when drawn. An undefined value stays in the list, so its
   * line is shown all the same.
   */
  details: { label: TextKey; value: string | undefined }[];
}

const MOST_SHOWN = 3;

/**
 * The order decides what survives the cut: skills, then MCP, hooks and scripts. Skills a and b,
 * one server and four scripts give skill:a, skill:b and mcp:1, while scripts:4 falls away.
 */
export function summarizePluginCapabilities({
  skills,
  mcp,
  declaredHooks,
  scripts,
}: InstalledPersonalPlugin["capabilityManifest"]): string[] {
  const tags = [
    ...skills.map(({ id }) => `skill:${id}`),
    mcp && `mcp:${mcp.serverCount}`,
    declaredHooks.length > 0 && `hooks:${declaredHooks.length}`,
    scripts.length > 0 && `scripts:${scripts.length}`,
  ];
  // Absent kinds have left values such as false in the list. They must go before the cut, or they
  // would use up places.
  return tags.filter((tag) => typeof tag === "string").slice(0, MOST_SHOWN);
}

/** Says from where a plug-in came and which one exactly. What is missing isn't pinned. */
export function pluginSourceDetails(plugin: InstalledPersonalPlugin): PersonalPluginCardModel["details"] {
  const { source, officialRelease: release, upstream, adapter, capabilityManifest } = plugin;
  // The plug-in's own pin comes before that of its source. Only the GitHub details use this value.
  const versionPin = plugin.versionPin ?? source.versionPin;
  // Tested first, so an official release decides the lines even when the source is GitHub.
  if (release)
    return [
      { label: "settings:pluginMarketplace.sourceLabel", value: source.uri },
      { label: "settings:pluginMarketplace.officialReleaseLabel", value: release.id },
      { label: "settings:pluginMarketplace.officialVersionLabel", value: release.version },
      { label: "settings:pluginMarketplace.channelLabel", value: release.channel },
      { label: "settings:pluginMarketplace.upstreamRepoLabel", value: upstream?.repository },
      { label: "settings:pluginMarketplace.upstreamVersionLabel", value: upstream?.version },
      { label: "settings:pluginMarketplace.upstreamRevisionLabel", value: upstream?.commit },
      {
        label: "settings:pluginMarketplace.adapterLabel",
        value: adapter && `${adapter.id}@${adapter.version}`,
      },
    ];
  if (source.kind === "github")
    return [
      { label: "settings:pluginMarketplace.sourceLabel", value: "GitHub" },
      { label: "settings:pluginMarketplace.repoLabel", value: source.repoUrl ?? source.uri },
      { label: "settings:pluginMarketplace.refLabel", value: source.ref },
      { label: "settings:pluginMarketplace.commitLabel", value: plugin.commit ?? source.commit },
      { label: "settings:pluginMarketplace.versionPinLabel", value: versionPin },
    ];
  // Other sources fall back to the manifest's version and leave the source's pin aside.
  return [
    { label: "settings:pluginMarketplace.sourceLabel", value: source.uri },
    {
      label: "settings:pluginMarketplace.versionLabel",
      value: plugin.versionPin ?? capabilityManifest.plugin.version,
    },
  ];
}

/** The card of an installed plug-in. What this says of itself counts more than its catalog. */
export function toInstalledPluginCard(
  plugin: InstalledPersonalPlugin,
  entry?: Pick<PackageEntry, "name" | "description">,
): PersonalPluginCardModel {
  // An empty name or description in the manifest still counts, since `??` passes over null and
  // undefined only. The id is the last resort for the name.
  const { name, description } = plugin.capabilityManifest.plugin;
  return {
    id: plugin.pluginId,
    name: name ?? entry?.name ?? plugin.pluginId,
    description: description ?? entry?.description ?? "",
    status: "installed",
    capabilities: summarizePluginCapabilities(plugin.capabilityManifest),
    details: pluginSourceDetails(plugin),
  };
}

/**
 * No capabilities are filled in from a catalog entry, so the panel leaves out the row of tags.
 */
export const toOfferedPluginCard = (entry: PackageEntry): PersonalPluginCardModel => ({
  id: entry.id,
  name: entry.name,
  description: entry.description,
  status: "available",
  capabilities: [],
  details: [
    { label: "settings:pluginMarketplace.sourceLabel", value: entry.source },
    { label: "settings:pluginMarketplace.versionLabel", value: entry.version },
  ],
});
