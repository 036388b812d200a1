/*
 * Carries out what the windows ask by combining the connector records, the vault and the running
 * programs, in each case for the person that accountId names. Most answers are built by describe
 * from the stored record, whose transport has masks in place of keys. The whole transport is
 * fetched from the vault only where an operation must merge, compare or extend it. Changes go
 * through the connectors object, which also ends what still runs by an old transport.
 */
import { MCP_CONNECTION } from "#protocol/api/connector.ts";
import { injectBearerToken } from "#protocol/connectors/credentials.ts";
import type { McpConnection, McpProbeResult, McpSource, McpTransport } from "#protocol/connectors/records.ts";
import { maskTransport, unmaskTransport } from "#protocol/connectors/secrets.ts";
import type { LocalMcpOperations } from "#protocol/host/localMcp.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import type { Grants } from "../files/grants.ts";
import { BackendRefusal, type OwnRequests } from "../requests/ownRequests.ts";
import type { Connectors } from "./connectors.ts";
import { connectorFailure } from "./failure.ts";
import { findConnectors } from "./found.ts";
import { runGitHubConnectorOAuth } from "./gitHub.ts";
import type { ConnectorRecord, Offer } from "./records.ts";

interface Surroundings {
  connectors: Connectors;
  grants: Pick<Grants, "list">;
  requests: Pick<OwnRequests, "call">;
  /** The person whose windows these are. */
  accountId(): Promise<string>;
  openAddress(address: string): Promise<unknown>;
  /** Ends with the page that asks. */
  signal: AbortSignal;
}

const MOST_PORTS = 20;
const OWN: McpSource = { kind: "manual", label: "JSON" };

/** What the windows ask of the connectors. Keys go in, and never out. */
export function createConnectorOperations(around: Surroundings): Omit<LocalMcpOperations, "onChanged"> {
  const { connectors, grants, requests, accountId, openAddress } = around;
  const { store, keys } = connectors;
  /** Sign-ins by connector: the person may give up before they have finished at the service. */
  const signingIn = new Map<string, AbortController>();

  return {
    async discover() {
      const userId = await accountId();
      const known = await store.list(userId);
      const candidates = (await findConnectors(await foldersOf(userId))).map(
        ({ id, name, label, path, transport }) => {
          // The id is a hash of the file's path and the server's name, so an entry that was
          // renamed in its file counts as a new candidate.
          const imported = known.find(({ foundId }) => foundId === id);
          return {
            id,
            name,
            source: { label, path },
            ...summaryOf(maskTransport(transport)),
            envKeys: Object.keys((transport.kind === "stdio" && transport.env) || {}),
            headerKeys: Object.keys((transport.kind === "http" && transport.headers) || {}),
            ...(imported && {
              importedConnectionId: imported.id,
              attachedAgentIds: imported.attachedAgentIds,
            }),
          };
        },
      );
      return { timestamp: Date.now(), candidates };
    },

    async listConnections() {
      const userId = await accountId();
      const records = await store.list(userId);
      // New records are appended to the list, so turning it round shows the newest first.
      // toReversed makes a copy and leaves the stored order alone.
      return Promise.all(records.toReversed().map((record) => describe(userId, record)));
    },

    async getConnectionDetail(id) {
      const userId = await accountId();
      const record = await connectors.find(userId, id);
      return { ...(await describe(userId, record)), transport: record.transport };
    },

    async saveManualConnection({ connectionId, name, description, attachToAgentId, enabled, transport }) {
      const userId = await accountId();
      const said = {
        name: name.trim(),
        ...(description?.trim() && { description: description.trim() }),
        enabled,
      };
      // Checked before anything is created or changed, so a refused address leaves no trace.
      requireAddress(transport);
      if (!connectionId) {
        const made = await connectors.create(userId, {
          ...said,
          attachedAgentIds: attachToAgentId ? [attachToAgentId] : [],
          source: OWN,
          transport,
        });
        return describe(userId, made);
      }
      const record = await connectors.find(userId, connectionId);
      const known = await keys.transportOf(userId, record);
      // The windows know only masks, so an edited transport may come back with masks where the
      // keys were. They are filled in from the kept transport; where that can't be done, the
      // person is asked for the keys before anything has changed.
      const whole = unmaskTransport(transport, known);
      if (!whole) throw connectorFailure("KEYS_NEEDED");
      // Once edited, a found connector counts as the person's own. Its foundId stays, so discover
      // still shows the candidate as imported.
      const source: McpSource = record.source.kind === "found" ? OWN : record.source;
      // Stands before the spread so that a blank description clears the old one; if the key were
      // missing, the merge would keep it.
      await connectors.change(userId, connectionId, {
        description: undefined,
        ...said,
        source,
      });
      // The record read earlier still holds the old transport, which save needs to tell whether
      // the address or program is another one now.
      return describe(userId, await connectors.save(userId, record, whole));
    },

    async importCandidate(id, { attachToAgentId } = {}) {
      const userId = await accountId();
      // The window sends only an id. The transport, keys included, is read from the configuration
      // again.
      const found = (await findConnectors(await foldersOf(userId))).find((each) => each.id === id);
      if (!found) throw new HostFailure("NOT_FOUND", "This configuration isn't there any more.");
      const known = (await store.list(userId)).find(({ foundId }) => foundId === id);
      // Importing the same entry twice makes no second connector: a given agent is attached to the
      // known one, and without an agent nothing is added.
      if (known) return attach(userId, known.id, attachToAgentId ?? "", attachToAgentId !== undefined);
      const made = await connectors.create(userId, {
        name: found.name,
        enabled: true,
        attachedAgentIds: attachToAgentId ? [attachToAgentId] : [],
        source: { kind: "found", label: found.label },
        foundId: id,
        transport: found.transport,
      });
      return describe(userId, made);
    },

    attachConnection: async (id, agentId, isAttached) => attach(await accountId(), id, agentId, isAttached),

    async setConnectionEnabled(id, enabled) {
      const userId = await accountId();
      // Enabling starts nothing here; the connector is opened when it is next used or probed. Once
      // disabled, it is refused to agents until it is enabled again.
      if (!enabled) await connectors.stop(userId, id);
      return describe(userId, await connectors.change(userId, id, { enabled }));
    },

    deleteConnection: async (id) => connectors.remove(await accountId(), id),
    probeConnection: async (id, options) => connectors.probe(await accountId(), id, options),
    async cancelProbe(id) {
      // The same request ends a sign-in or a probe, whichever is under way; where there is none,
      // nothing happens.
      signingIn.get(id)?.abort();
      connectors.cancelProbe(await accountId(), id);
    },

    async upsertOrganizationMirror({ orgConnectionId, name, description, url, headerKeys, enabled }) {
      const userId = await accountId();
      const known = (await store.list(userId)).find(
        ({ source }) => source.orgConnectionId === orgConnectionId,
      );
      // The organization sends only the names of headers, never their values, so each name gets an
      // entry that holds no key yet.
      const headers = Object.fromEntries(headerKeys.map((key) => [key, ""]));
      const transport: McpTransport = { kind: "http", url, ...(headerKeys.length > 0 && { headers }) };
      const said = { name, ...(description && { description }) };
      if (!known) {
        const made = await connectors.create(userId, {
          ...said,
          enabled,
          attachedAgentIds: [],
          source: { kind: "organization", label: "组织精选", orgConnectionId },
          transport,
        });
        return describe(userId, made);
      }
      // The comparison needs the kept transport, because the record's address may hold masks. With
      // the same address the person's keys stay and only name and description are taken over;
      // enabled counts only when the mirror is first made.
      const before = await keys.transportOf(userId, known);
      // the keys were for the address that its person has seen
      if (before.kind === "http" && before.url !== url) await connectors.save(userId, known, transport);
      return describe(userId, await connectors.change(userId, known.id, said));
    },

    async shareConnectionToOrganization(id, organizationId) {
      const userId = await accountId();
      const { name, description, transport } = await connectors.find(userId, id);
      if (transport.kind !== "http") throw new HostFailure("HTTP_ONLY", "仅远程（HTTP）连接器可共享给组织");
      // it lies here with masks alone
      if (transport.url.includes("••••")) throw connectorFailure("ADDRESS_HOLDS_KEY");
      try {
        // Only the names of the headers go to the organization, not what they hold.
        return await requests.call(userId, MCP_CONNECTION.CREATE_ORG(organizationId), {
          method: "POST",
          body: {
            name,
            ...(description && { description }),
            endpoint: transport.url,
            header_keys: Object.keys(transport.headers ?? {}),
          },
        });
      } catch (error) {
        // A refusal by the backend reaches the window with its code at the start of the message
        // and its status as detail. Other errors pass through unchanged.
        if (!(error instanceof BackendRefusal)) throw error;
        throw new HostFailure(error.code, `${error.code}: ${messageOf(error)}`, { status: error.status });
      }
    },

    async authorizeWithGitHub(id, { organizationId, timeoutMs }) {
      // A second sign-in for the same connector ends the first, so only the newest can go on to
      // store a token.
      signingIn.get(id)?.abort();
      const own = new AbortController();
      signingIn.set(id, own);
      const signal = AbortSignal.any([around.signal, own.signal]);
      const userId = await accountId();
      const asked = { requests, userId, organizationId, within: timeoutMs, signal, openAddress };
      const { accessToken } = await runGitHubConnectorOAuth(asked);
      // Redeeming the code takes no signal, so a cancel that comes during that call is noticed
      // here, before the token is stored.
      signal.throwIfAborted();
      // the person may have changed or deleted it while they were signing in
      const record = await connectors.find(userId, id);
      // The token is added to the whole transport from the vault; added to the masked one, it
      // would replace the other keys with masks.
      const transport = injectBearerToken(await keys.transportOf(userId, record), accessToken);
      return describe(userId, await connectors.save(userId, record, transport));
    },

    async setReach(id, { folders, ports }) {
      const userId = await accountId();
      const known = await foldersOf(userId);
      // Folders that aren't allowed now and impossible ports are dropped without an error: ports
      // 0, 80 and 65536 leave only 80.
      const reach = {
        folders: folders.filter((folder) => known.includes(folder)),
        ports: ports
          .filter((port) => Number.isInteger(port) && port > 0 && port < 65_536)
          .slice(0, MOST_PORTS),
      };
      // A program gets its reach when it is opened, so one that already runs must end before
      // another reach can count.
      await connectors.stop(userId, id);
      return describe(userId, await connectors.change(userId, id, { reach }));
    },
  };

  async function foldersOf(userId: string): Promise<string[]> {
    return (await grants.list(userId)).filter(({ isAllowed }) => isAllowed).map(({ folder }) => folder);
  }

  async function attach(
    userId: string,
    id: string,
    agentId: string,
    isAttached: boolean,
  ): Promise<McpConnection> {
    // Given as a function, so that the list is worked out from the record as it is at the update,
    // and two quick changes don't undo each other. Taking the agent out first keeps it from
    // standing there twice: attaching "a" to ["a", "b"] gives ["b", "a"].
    const record = await connectors.change(userId, id, ({ attachedAgentIds }) => {
      const others = attachedAgentIds.filter((each) => each !== agentId);
      return { attachedAgentIds: isAttached ? [...others, agentId] : others };
    });
    return describe(userId, record);
  }

  async function describe(userId: string, record: ConnectorRecord): Promise<McpConnection> {
    const { id, name, description, enabled, attachedAgentIds, source, transport, probe, reach } = record;
    // The offer is read only after a first probe; until then the answer has no lastProbe.
    const offer = probe && (await store.offerOf(userId, id));
    return {
      id,
      name,
      ...(description && { description }),
      enabled,
      attachedAgentIds,
      ...summaryOf(transport),
      source,
      ...(reach && { reach }),
      ...(probe && offer && { lastProbe: { ...probe, ...namesIn(offer) } satisfies McpProbeResult }),
    };
  }
}

/**
 * Schemas, fingerprints, resource addresses and prompt arguments stay behind; the windows get
 * names, and descriptions for tools.
 */
const namesIn = ({ tools, resources, prompts }: Offer) => ({
  tools: tools.map(({ name, callName, description, readsOnly }) => ({
    name,
    callName,
    description,
    readsOnly,
  })),
  resources: resources.map(({ name }) => ({ name })),
  prompts: prompts.map(({ name }) => ({ name })),
});

/**
 * Environment and headers are left out, but address and arguments go through as they stand, so
 * callers must pass a masked transport.
 */
const summaryOf = (transport: McpTransport) =>
  transport.kind === "http"
    ? { transportKind: transport.kind, url: transport.url }
    : {
        transportKind: transport.kind,
        command: transport.command,
        args: transport.args ?? [],
        ...(transport.cwd && { cwd: transport.cwd }),
      };

function requireAddress(transport: McpTransport) {
  if (transport.kind === "stdio") return;
  const url = URL.parse(transport.url);
  if (url?.protocol !== "https:" && url?.protocol !== "http:")
    throw new HostFailure("INVALID_ADDRESS", "The address must begin with https:// or http://.");
}
