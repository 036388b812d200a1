import { createHash, randomUUID } from "node:crypto";
import type {
  CallToolResult,
  Client,
  GetPromptResult,
  ReadResourceResult,
} from "@modelcontextprotocol/client";
import type { McpTransport } from "#protocol/connectors/records.ts";
import { findCatalogEntryForConnection } from "#protocol/connectors/matching.ts";
import { maskTransport, withoutSecrets } from "#protocol/connectors/secrets.ts";
import type { McpProbeAnswer, ProbeMcpOptions } from "#protocol/host/localMcp.ts";
import type { AuthChange } from "#protocol/host/auth.ts";
import { HostFailure, messageOf } from "../core/failure.ts";
import type { Grants } from "../files/grants.ts";
import { openNetwork } from "../processes/network.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import { asConnectorFailure, type ConnectOptions, type OpenConnector } from "./connect.ts";
import { connectorFailure } from "./failure.ts";
import { createConnectorKeys } from "./keys.ts";
import { readOffer, slugFor } from "./offer.ts";
import { describeLaunch } from "./program.ts";
import { type ConnectorRecord, createConnectorStore, type Offer } from "./records.ts";
import { createRunningConnectors } from "./running.ts";

export interface ConnectorOptions {
  /** The folder for what belongs to people, with one for each, which stays when they sign out. */
  people: string;
  ownData: string;
  grants: Pick<Grants, "list">;
  requests: Pick<OwnRequests, "call">;
  /** Opens an address in the person's own browser. */
  openAddress(address: string): Promise<unknown>;
  /** Some connector is another one now. */
  onChanged(): void;
  /** Holds programs; missing on some systems. */
  hasBox?: () => Promise<string | null>;
}

const START_MS = 30_000;
/** How long fetching a package may take. */
const FETCH_MS = 120_000;
const CALL_MS = 120_000;
const MAX_ERROR = 1_000;

export type Connectors = ReturnType<typeof createConnectors>;

/** The programs and services that people on this computer have given to their agents. */
export function createConnectors(options: ConnectorOptions) {
  const { grants, requests, onChanged } = options;
  const store = createConnectorStore(options.people);
  const keys = createConnectorKeys(requests);
  const probes = new Map<string, AbortController>();
  /** Whoever is signed in, as far as it is known. */
  let current: string | undefined;
  const keyOf = (userId: string, id: string) => `${userId} ${id}`;
  const running = createRunningConnectors((key) => {
    const [userId = "", id = ""] = key.split(" ");
    const error = connectorFailure("CRASHED").message;
    void change(userId, id, { probe: { ok: false, error, probedAt: new Date().toISOString() } }).catch(
      () => undefined,
    );
  });

  return {
    store,
    keys,
    find,
    change,
    save,
    probe,

    async create(userId: string, given: NewConnector): Promise<ConnectorRecord> {
      const id = randomUUID();
      const record = await store.update(userId, (records) => {
        const slug = slugFor(
          given.name,
          records.map((each) => each.slug),
        );
        const { transport, ...rest } = given;
        const made: ConnectorRecord = {
          ...rest,
          id,
          slug,
          transport: maskTransport(transport),
          hasKeys: false,
          createdAt: new Date().toISOString(),
        };
        return { records: [...records, made], answer: made };
      });
      try {
        return await save(userId, record, given.transport);
      } catch (error) {
        // without its keys it would be of no use
        await forget(userId, id);
        throw error;
      }
    },

    async remove(userId: string, id: string) {
      await running.stop(keyOf(userId, id));
      await keys.dropTransport(userId, id);
      await keys.dropAuthorization(userId, id);
      await forget(userId, id);
      await store.removeFolder(userId, id);
      onChanged();
    },

    /** With what the connector's program starts; nothing for a service. */
    async launchOf(userId: string, id: string): Promise<string> {
      const transport = await keys.transportOf(userId, await find(userId, id));
      return transport.kind === "stdio" ? describeLaunch(transport) : "";
    },
    async allowLaunch(userId: string, id: string, launch: string) {
      await change(userId, id, { allowedLaunch: markOf(launch) });
    },

    cancelProbe: (userId: string, id: string) => probes.get(keyOf(userId, id))?.abort(),
    stop: (userId: string, id: string) => running.stop(keyOf(userId, id)),

    /** Fails in words for people or with a code; `fingerprint` names the tool as its person knows it. */
    callTool: (userId: string, id: string, call: ToolRequest, signal: AbortSignal): Promise<CallToolResult> =>
      withOpen(userId, id, signal, async ({ client }, offer) => {
        const tool = offer.tools.find(({ name }) => name === call.name);
        if (tool?.fingerprint !== call.fingerprint) throw new ChangedTool();
        return client.callTool({ name: call.name, arguments: call.input }, callOptions(signal));
      }),

    readResource: (
      userId: string,
      id: string,
      uri: string,
      signal: AbortSignal,
    ): Promise<ReadResourceResult> =>
      withOpen(userId, id, signal, ({ client }) => client.readResource({ uri }, callOptions(signal))),

    readPrompt: (
      userId: string,
      id: string,
      prompt: { name: string; arguments: Record<string, string> },
      signal: AbortSignal,
    ): Promise<GetPromptResult> =>
      withOpen(userId, id, signal, ({ client }) => client.getPrompt(prompt, callOptions(signal))),

    followAccount(change: AuthChange) {
      if (change.kind === "signed-out" && change.reason === "token_refresh_failed") return;
      current = change.kind === "signed-out" ? "" : change.user?.id;
      void running.stopAll((key) => !key.startsWith(`${current} `));
    },

    async close() {
      for (const probing of probes.values()) probing.abort();
      await running.stopAll();
    },
  };

  async function find(userId: string, id: string): Promise<ConnectorRecord> {
    const found = (await store.list(userId)).find((each) => each.id === id);
    if (!found) throw new HostFailure("NOT_FOUND", "This connector doesn't exist any more.");
    return found;
  }

  /** Changes a connector. What hangs on how it is now is given as a function: several changes may come together. */
  async function change(
    userId: string,
    id: string,
    next: Partial<ConnectorRecord> | ((record: ConnectorRecord) => Partial<ConnectorRecord>),
  ): Promise<ConnectorRecord> {
    const record = await store.update(userId, (records) => {
      const at = records.findIndex((each) => each.id === id);
      if (at < 0) throw new HostFailure("NOT_FOUND", "This connector doesn't exist any more.");
      const record = records[at]!;
      const answer = { ...record, ...(typeof next === "function" ? next(record) : next) };
      return { records: records.with(at, answer), answer };
    });
    onChanged();
    return record;
  }

  /** Gives it another transport, whose keys go into the vault. What ran by the old one ends. */
  async function save(
    userId: string,
    record: ConnectorRecord,
    transport: McpTransport,
  ): Promise<ConnectorRecord> {
    const masked = maskTransport(transport);
    const hasKeys = JSON.stringify(masked) !== JSON.stringify(transport);
    if (hasKeys) await keys.keepTransport(userId, record, transport);
    else if (record.hasKeys) await keys.dropTransport(userId, record.id);
    const isElsewhere = JSON.stringify(whereIs(masked)) !== JSON.stringify(whereIs(record.transport));
    // who signed in there did not sign in here
    if (isElsewhere) await keys.dropAuthorization(userId, record.id);
    await running.stop(keyOf(userId, record.id));
    return change(userId, record.id, {
      transport: masked,
      hasKeys,
      ...(isElsewhere && { speaks: undefined, wantedScope: undefined }),
    });
  }

  function forget(userId: string, id: string) {
    return store.update(userId, (records) => ({
      records: records.filter((each) => each.id !== id),
      answer: null,
    }));
  }

  /** Reaches a connector anew and notes what it offers. */
  async function probe(userId: string, id: string, how: ProbeMcpOptions = {}): Promise<McpProbeAnswer> {
    const key = keyOf(userId, id);
    probes.get(key)?.abort();
    const probing = new AbortController();
    probes.set(key, probing);
    await running.stop(key);
    running.forgive(key);
    const record = await find(userId, id);
    const transport = await transportToOpen(userId, record);
    try {
      await running.use(
        key,
        (stopping) => optionsFor(userId, record, transport, AbortSignal.any([probing.signal, stopping]), how),
        (connector) => noteOffer(userId, record, connector, probing.signal),
      );
      return { ok: true };
    } catch (error) {
      const words = wordsFor(error, transport);
      // who has stopped it knows no more than before
      if (probing.signal.aborted)
        return { ok: false, error: connectorFailure("AUTHORIZATION_CANCELLED").message };
      await running.stop(key);
      await noteFailure(userId, id, error, words);
      return { ok: false, error: words };
    } finally {
      if (probes.get(key) === probing) probes.delete(key);
    }
  }

  /** Fails where the person has signed out meanwhile: nobody would end what starts now. */
  async function transportToOpen(userId: string, record: ConnectorRecord): Promise<McpTransport> {
    const transport = await keys.transportOf(userId, record);
    if (current !== undefined && current !== userId) throw connectorFailure("DISABLED");
    return transport;
  }

  async function noteOffer(
    userId: string,
    record: ConnectorRecord,
    connector: OpenConnector,
    signal: AbortSignal,
  ) {
    const { client } = connector;
    client.setNotificationHandler("notifications/tools/list_changed", () => void hasNews.add(client));
    const offer = await readOffer(client, record, signal);
    await store.keepOffer(userId, record.id, offer);
    const probe = { ok: true, probedAt: new Date().toISOString() };
    await change(userId, record.id, { probe, speaks: connector.speaks });
    return offer;
  }

  /** Does something with a connector for an agent: nobody is asked to sign in. */
  async function withOpen<Answer>(
    userId: string,
    id: string,
    signal: AbortSignal,
    act: (connector: OpenConnector, offer: Offer) => Promise<Answer>,
  ): Promise<Answer> {
    const record = await find(userId, id);
    if (!record.enabled) throw connectorFailure("DISABLED");
    const transport = await transportToOpen(userId, record);
    signal.throwIfAborted();
    const stopped = new Promise<never>((_resolve, reject) => {
      signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true });
    });
    try {
      const answer = running.use(
        keyOf(userId, id),
        (stopping) => optionsFor(userId, record, transport, stopping),
        async (connector, isNew) => {
          signal.throwIfAborted();
          const { client } = connector;
          const isKnown = !isNew && !hasNews.has(client);
          const offer = isKnown
            ? await store.offerOf(userId, id)
            : await noteOffer(userId, record, connector, signal);
          hasNews.delete(client);
          return act(connector, offer);
        },
      );
      // whoever stops an agent doesn't wait until a package has been fetched
      return await Promise.race([answer, stopped]);
    } catch (error) {
      if (error instanceof ChangedTool || signal.aborted) throw error;
      const failure = asConnectorFailure(error);
      if (failure instanceof HostFailure && failure.code === "AUTHORIZATION_REQUIRED")
        await noteFailure(userId, id, error, failure.message);
      throw failure instanceof HostFailure ? failure : new Error(wordsFor(failure, transport));
    }
  }

  /** A service that wants more than it was given gets it only when its person signs in again. */
  async function noteFailure(userId: string, id: string, error: unknown, words: string) {
    const missing = scopeIn(error);
    const { tokens } = missing ? await keys.authorizationOf(userId, id) : {};
    const granted = tokens && "scope" in tokens ? String(tokens.scope) : "";
    if (missing) await keys.dropAuthorization(userId, id);
    await change(userId, id, {
      probe: { ok: false, error: words, probedAt: new Date().toISOString() },
      // it may be another server by now
      speaks: undefined,
      ...(missing && { wantedScope: [...new Set(`${granted} ${missing}`.trim().split(/\s+/))].join(" ") }),
    });
  }

  async function optionsFor(
    userId: string,
    record: ConnectorRecord,
    transport: McpTransport,
    signal: AbortSignal,
    { timeoutMs, openOAuthWindow }: ProbeMcpOptions = {},
  ): Promise<ConnectOptions> {
    const { id, reach = { folders: [], ports: [] }, allowedLaunch, speaks, wantedScope } = record;
    const folders = (await grants.list(userId))
      .filter(({ isAllowed }) => isAllowed)
      .map(({ folder }) => folder);
    const isFetched = transport.kind === "stdio" && /npx|uvx|pipx|bunx/.test(transport.command);
    const within = timeoutMs ?? (isFetched ? FETCH_MS : START_MS);
    const scope =
      wantedScope ??
      findCatalogEntryForConnection(transport.kind === "http" ? { url: transport.url } : transport)?.scope;
    return {
      transport,
      speaks,
      signal,
      within,
      program: {
        folder: store.folderOf(userId, id),
        reach,
        folders,
        ownData: options.ownData,
        // a stranger's server must not stand where the person's own are
        openNetwork: () => openNetwork({ showsServers: false }),
        mayRunFree: (launch) => markOf(launch) === allowedLaunch,
        hasBox: options.hasBox,
      },
      authorization: {
        known: transport.kind === "http" ? await keys.authorizationOf(userId, id) : {},
        keep: (authorization) => keys.keepAuthorization(userId, record, authorization),
        scope,
        signIn: openOAuthWindow ? { open: options.openAddress, within, signal } : undefined,
      },
    };
  }
}

export interface NewConnector extends Pick<
  ConnectorRecord,
  "name" | "description" | "enabled" | "attachedAgentIds" | "source" | "foundId"
> {
  /** How the connector is reached, with its keys. */
  transport: McpTransport;
}

export interface ToolRequest {
  name: string;
  fingerprint: string;
  input: Record<string, unknown>;
}

/** The server describes the tool otherwise than its person has allowed it. */
export class ChangedTool extends Error {}

/** Clients whose servers have said that they offer something else now. */
const hasNews = new WeakSet<Client>();

const callOptions = (signal: AbortSignal) => ({ signal, timeout: CALL_MS, maxTotalTimeout: CALL_MS });

const markOf = (launch: string) => createHash("sha256").update(launch).digest("hex");

/** The service or program that it reaches, whatever keys it brings there. */
export const whereIs = (transport: McpTransport) =>
  transport.kind === "http" ? transport.url : [transport.command, transport.args];

/** The rights that a service wants beyond those that it was given. */
function scopeIn(error: unknown): string | undefined {
  for (let each = error; each instanceof Error; each = each.cause)
    if ("requiredScope" in each && typeof each.requiredScope === "string") return each.requiredScope;
  return undefined;
}

const wordsFor = (error: unknown, transport: McpTransport): string =>
  withoutSecrets(messageOf(asConnectorFailure(error)), transport).slice(0, MAX_ERROR);
