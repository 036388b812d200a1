/*
 * Installs, updates and removes plug-ins for a person within an organisation, and notes in that
 * person's `plugins.json` what came with each. An install loads the package, hands its skills and
 * MCP servers to the skill and connector operations, and writes the record last. Update and
 * uninstall decide from that record what to take away. These three run in one queue per person,
 * since each reads the whole file and writes it back.
 */
import { join } from "node:path";
import { z } from "zod";
import type { McpTransport } from "#protocol/connectors/records.ts";
import { SKILLS } from "#protocol/api/skills.ts";
import { maskTransport } from "#protocol/connectors/secrets.ts";
import { parseMcpServers } from "#protocol/connectors/transport.ts";
import type { InstalledPersonalPlugin, PersonalPluginOperations } from "#protocol/host/appCenter.ts";
import type { SkillOperations } from "#protocol/host/skills.ts";
import { type Connectors, whereIs } from "../connectors/connectors.ts";
import { HostFailure } from "../core/failure.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import { type PackageFile, type Packages, readManifest } from "./packages.ts";

interface PluginOptions {
  people: string;
  packages: Packages;
  connectors: Pick<Connectors, "create" | "remove" | "store">;
  requests: Pick<OwnRequests, "call">;
  accountId(): Promise<string>;
}

type Skills = Pick<SkillOperations, "take" | "keep" | "changed" | "remove">;

/** What came with a plug-in, so that it can go with it. */
interface Kept {
  organizationId: string;
  plugin: InstalledPersonalPlugin;
  /**
   * Only the skills that the plug-in brought. The manifest in `plugin` also lists those that the
   * person had before.
   */
  skillKeys: string[];
  connectorIds: string[];
}

const manifest = z.object({
  name: z.string().max(100).optional(),
  description: z.string().max(500).optional(),
  version: z.string().max(50).optional(),
});

/**
 * Stands outside `createPluginOperations`, so several sets of operations in one process still take
 * turns on a person's file.
 */
const inTurn = createQueues();

/**
 * Plug-ins of a person, in an organisation. Their skills and connectors come by the same roads as all others, and do
 * nothing before somebody gives them to an agent.
 */
export function createPluginOperations(
  { people, packages, connectors, requests, accountId }: PluginOptions,
  skills: Skills,
): PersonalPluginOperations {
  const fileOf = (userId: string) => join(people, safeName(userId), "plugins.json");
  // No file yet means no plug-ins.
  const read = async (userId: string) => (await readJson<Kept[]>(fileOf(userId))) ?? [];
  // The organisation is part of the identity: one plug-in in two organisations makes two records,
  // removed separately.
  const isThis = (request: { organizationId: string; pluginId: string }) => (kept: Kept) =>
    kept.organizationId === request.organizationId && kept.plugin.pluginId === request.pluginId;

  const find = async (userId: string, request: { organizationId: string; pluginId: string }) => {
    const kept = (await read(userId)).find(isThis(request));
    if (!kept) throw new HostFailure("NOT_FOUND", "This plug-in isn't installed.");
    return kept;
  };

  return {
    async listInstalled({ organizationId }) {
      const own = (await read(await accountId())).filter((kept) => kept.organizationId === organizationId);
      return own.map(({ plugin }) => plugin);
    },

    async installOfficial(request) {
      const userId = await accountId();
      return inTurn(userId, async () => {
        // Checked inside the queue, so of two installs at once the second finds the record of the
        // first and brings nothing twice.
        if ((await read(userId)).some(isThis(request))) return { isNew: false };
        await install(userId, request);
        return { isNew: true };
      });
    },

    async uninstall(request) {
      const userId = await accountId();
      // The record is looked up within the queue, so a second uninstall ends in `NOT_FOUND`.
      await inTurn(userId, async () => remove(userId, await find(userId, request)));
    },

    async checkUpdate(request) {
      const userId = await accountId();
      // Throws when the plug-in isn't installed, before the catalog is asked.
      const { versionPin } = (await find(userId, request)).plugin;
      const offered = (await packages.catalog(userId, true)).plugins.find(
        ({ id }) => id === request.pluginId,
      );
      // no catalog has it any more
      if (!offered) return { status: "not-official" };
      // Any other version counts as an update, also a lower one.
      if (offered.version === versionPin) return { status: "current" };
      return { status: "available", release: offered.version };
    },

    async confirmUpdate(request) {
      const userId = await accountId();
      return inTurn(userId, async () => {
        const before = await find(userId, request);
        // the new one stands before the old one goes
        const next = await install(userId, request, before);
        // With connectors c1 and c2 before, and c1 and c3 now, only c2 goes. If the install
        // throws, this line isn't reached and the old version keeps its parts.
        await removeParts(userId, partsBeside(before, next));
        return { release: next.plugin.versionPin! };
      });
    },
  };

  /**
   * Installs a plug-in. What is the same as `before` stays, with the agents that have it and the keys that it was
   * given.
   */
  async function install(
    userId: string,
    { organizationId, pluginId }: { organizationId: string; pluginId: string },
    before?: Kept,
  ): Promise<Kept> {
    const { entry, files } = await packages.load(userId, "plugins", pluginId);
    // Both manifests are read before anything is created, so a failure here leaves nothing to
    // undo. A package without them counts as having empty ones.
    const plugin = manifest.parse(readManifest(files, "plugin.json") ?? {});
    const servers = parseMcpServers(readManifest(files, ".mcp.json") ?? {});
    // What `plugin.json` says wins over the catalog: an entry `Draw` with the manifest name
    // `Drawing` is listed as `Drawing`. Hooks and scripts are only listed by their paths; nothing
    // here runs them.
    const made: InstalledPersonalPlugin = {
      pluginId,
      source: { kind: "catalog", uri: entry.source },
      versionPin: entry.version,
      capabilityManifest: {
        plugin: { name: entry.name, description: entry.description, ...plugin },
        skills: [],
        ...(servers.length > 0 && { mcp: { serverCount: servers.length } }),
        declaredHooks: pathsIn(files, "hooks/"),
        scripts: pathsIn(files, "scripts/"),
      },
    };
    // Filled in step by step, so that after a failure it names just what has come so far.
    const kept: Kept = { organizationId, plugin: made, skillKeys: [], connectorIds: [] };
    // The former version's connectors that still exist. One that the person has deleted isn't
    // among them and is made anew.
    const standing = before
      ? (await connectors.store.list(userId)).filter(({ id }) => before.connectorIds.includes(id))
      : [];
    try {
      await addSkills(kept, files, before);
      for (const { name = plugin.name ?? entry.name, transport } of servers) {
        // Name and server must both fit. Reusing the connector keeps its id, and with it the
        // agents and keys that hang on it.
        const same = standing.find((each) => each.name === name && isSameServer(each.transport, transport));
        const { id } = same ?? (await connectors.create(userId, connectorOf(name, entry.name, transport)));
        kept.connectorIds.push(id);
      }
    } catch (error) {
      // On a first install this takes back everything that was made. On an update it spares what
      // the former version also has, since that version stays.
      await removeParts(userId, partsBeside(kept, before));
      throw error;
    }
    // Leaves out the former record of this plug-in, so the new one replaces it instead of standing
    // beside it.
    const others = (await read(userId)).filter((each) => !isThis(nameOf(kept))(each));
    await writePrivately(fileOf(userId), [...others, kept]);
    return kept;
  }

  async function addSkills(kept: Kept, files: readonly PackageFile[], before: Kept | undefined) {
    const own = files.filter(({ path }) => path.startsWith("skills/"));
    // Without a `SKILL.md` in some folder there is no skill to take, and both lists stay empty.
    if (!own.some(({ path }) => path.endsWith("/SKILL.md"))) return;
    const { organizationId } = kept;
    const taken = await skills.take({ organizationId, files: own });
    const slugs = taken.skills.map(({ slug }) => slug);
    const { skills: made, failed, known } = await skills.keep({ organizationId, id: taken.id, slugs });
    // one that the person had by themselves doesn't go with the plug-in
    const isBrought = (key: string) => !known.includes(key) || before?.skillKeys.includes(key);
    // If `known` holds `own` and `draw`, and the former version brought `draw`, then `draw` stays
    // with the plug-in and `own` stays the person's. Without the look at `before`, an update would
    // lose hold of the skills that its own first install had brought.
    kept.skillKeys = made.flatMap(({ skill_key: key }) => (key && isBrought(key) ? key : []));
    kept.plugin.capabilityManifest.skills = made.flatMap(({ slug }) => (slug ? { id: slug } : []));
    // Thrown only after the keys are noted, so that `install` can take back the skills that did
    // succeed. Only the first failure is reported.
    if (failed[0]) throw new HostFailure(failed[0].code, failed[0].message);
  }

  async function remove(userId: string, kept: Kept) {
    // The parts go before the record, which is the only list of them. A part that can't be removed
    // doesn't hold up the rest.
    await removeParts(userId, kept);
    await writePrivately(
      fileOf(userId),
      (await read(userId)).filter((each) => !isThis(nameOf(kept))(each)),
    );
  }

  /** What the person has gone on writing is theirs. */
  async function removeSkill(userId: string, skill: { organizationId: string; skillKey: string }) {
    const { versions } = await requests.call(userId, SKILLS.VERSIONS(skill.skillKey), { method: "GET" });
    // The version that came with the plug-in is the first; from the second on the skill is left
    // alone.
    if (versions.length > 1) return;
    await skills.remove(skill);
    await requests.call(userId, SKILLS.DELETE(skill.skillKey), { method: "DELETE" });
  }

  /** Removes the parts of a plug-in. What its person has deleted by themselves is gone already. */
  async function removeParts(userId: string, { organizationId, skillKeys, connectorIds }: Kept) {
    // If it can't be learnt what has changed, all skills count as changed, so none is deleted on a
    // guess.
    const changed = await skills.changed({ organizationId, skillKeys }).catch(() => skillKeys);
    for (const skillKey of skillKeys)
      if (!changed.includes(skillKey))
        await removeSkill(userId, { organizationId, skillKey }).catch(() => undefined);
    // Each failure is caught by itself, so one connector that is already gone doesn't keep the
    // others.
    for (const id of connectorIds) await connectors.remove(userId, id).catch(() => undefined);
  }
}

/** The parts of one version that the other one doesn't have. */
const partsBeside = (kept: Kept, other: Kept | undefined): Kept => ({
  ...kept,
  skillKeys: kept.skillKeys.filter((key) => !other?.skillKeys.includes(key)),
  connectorIds: kept.connectorIds.filter((id) => !other?.connectorIds.includes(id)),
});

/** Whether a connector still leads to the same server. It may have got keys since, but asks for no other ones now. */
function isSameServer(known: McpTransport, next: McpTransport): boolean {
  // Only names are compared, not values, since the person's own keys differ from what the package
  // carries.
  const namesIn = (transport: McpTransport) =>
    Object.keys((transport.kind === "http" ? transport.headers : transport.env) ?? {});
  // The names are checked one way. A known connector with an extra `CANVAS_KEY` still fits, but a
  // new version that asks for a `TOKEN` the known one lacks gets a connector of its own.
  return (
    JSON.stringify(whereIs(known)) === JSON.stringify(whereIs(maskTransport(next))) &&
    namesIn(next).every((name) => namesIn(known).includes(name))
  );
}

/**
 * Brings a record into the form of a request, as `isThis` takes it.
 */
const nameOf = ({ organizationId, plugin: { pluginId } }: Kept) => ({ organizationId, pluginId });

/** A plug-in's connector, which nobody carries yet, so that nothing starts it. */
const connectorOf = (name: string, label: string, transport: McpTransport) => ({
  name,
  enabled: true,
  attachedAgentIds: [],
  source: { kind: "found" as const, label },
  transport,
});

/**
 * Callers pass the folder with its slash, so `hooks/` doesn't catch `hooks-old/start.sh`.
 */
const pathsIn = (files: readonly PackageFile[], folder: string) =>
  files.flatMap(({ path }) => (path.startsWith(folder) ? path : []));
