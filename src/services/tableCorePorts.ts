/*
 * Holds what the table code takes from its surroundings in four module-wide variables: the ports,
 * the endpoints, a fetch function and the host client. The adapter function sets all but fetch
 * from one configuration; the setters change single parts, and the getters answer whatever stands
 * at the time of the call. A reset brings back the starting state, in which requiring the API port
 * throws.
 */
import { isRecord } from "#src/bridge/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { API_ENDPOINTS } from "./apiConfig.ts";
import { AppHostClient, type TransportAnswer, type TransportRequest } from "./appHostClient.ts";

/**
 * What the data layer of the tables needs from the page around it. It knows neither host nor sign-in: whoever
 * shows tables fills these ports once.
 */
export interface TableCorePorts {
  api: TableApiPort;
  i18n: { t(key: TextKey, options?: Record<string, unknown>): string };
  file: { downloadBlob(blob: Blob, fileName: string): void };
  upload: Record<string, unknown>;
  telemetry: Record<string, unknown>;
}

export interface TableApiPort {
  baseApiUrl: string;
  windowId: string;
  request(request: TransportRequest): Promise<TableAnswer>;
  getAccessToken(): Promise<string | null>;
}

export type TableAnswer = TransportAnswer & { headers: Record<string, string | string[]> };

type TableEndpoints = Pick<
  typeof API_ENDPOINTS,
  | "TABLE"
  | "VIEW"
  | "RECORD"
  | "FIELD"
  | "ATTACHMENT"
  | "LINK_FIELD"
  | "LLM_CATALOG"
  | "IMPORT_EXPORT"
  | "UNDO_REDO"
>;

export type TableRuntimeConfig = TableApiPort &
  Partial<Omit<TableCorePorts, "api">> & {
    /** Groups that replace the usual ones. */
    endpoints?: Partial<TableEndpoints>;
    appId?: string;
    spaceId?: string;
    organizationId?: string;
  };

type Fetch = typeof fetch;

/**
 * A port may be absent or null; the getters for single ports answer null for both.
 */
let ports: { [Port in keyof TableCorePorts]?: TableCorePorts[Port] | null } = {};
let endpoints: TableEndpoints = API_ENDPOINTS;
let fetchFunction: Fetch | null = null;
let hostClient: AppHostClient | null = null;

/** Registers everything that a configuration brings and answers the API port. */
export function createTableCoreAdapter(config: TableRuntimeConfig): TableApiPort {
  const { baseApiUrl, windowId, getAccessToken, request, i18n, file, upload, telemetry } = config;
  const api: TableApiPort = { baseApiUrl, windowId, getAccessToken, request };
  // Starts from the usual endpoints each time, so replacements from an earlier configuration don't
  // linger. A group that is given replaces the usual one whole.
  endpoints = { ...API_ENDPOINTS, ...config.endpoints };
  // Optional ports are named only when they are given: a key with the value undefined would
  // overwrite the port that stands.
  configureTableCorePorts({
    api,
    ...(i18n && { i18n }),
    ...(file && { file }),
    ...(upload && { upload }),
    ...(telemetry && { telemetry }),
  });
  setCurrentAppHostClient(
    AppHostClient.fromContext({
      appId: config.appId ?? "kivdata",
      spaceId: config.spaceId ?? null,
      organizationId: config.organizationId ?? null,
      baseApiUrl,
      // The client asks this `api` object, so a port set later through `setTableApiPort` does not
      // change where its tokens and requests come from.
      getAccessToken: () => api.getAccessToken(),
      httpTransport: (record) => api.request(record),
    }),
  );
  return api;
}

/** Ports that are not named stay; a record is laid over the one that stands. */
export function configureTableCorePorts(changes: typeof ports): void {
  // The merge goes one level deep: `{ b: 3 }` laid over `{ a: 1, b: 2 }` gives `{ a: 1, b: 3 }`.
  // Where either side is no record, the new value takes the old one's place.
  const merged = Object.entries(changes).map(([name, next]) => {
    const current = ports[name as keyof TableCorePorts];
    return [name, isRecord(current) && isRecord(next) ? { ...current, ...next } : next];
  });
  // Puts a new object in place of the old, so whoever fetched the ports earlier still holds the
  // earlier state.
  ports = { ...ports, ...Object.fromEntries(merged) };
}

export const getTableCorePorts = (): typeof ports => ports;
export const getTableApiPort = (): TableApiPort | null => ports.api ?? null;
export const getTableFilePort = (): TableCorePorts["file"] | null => ports.file ?? null;
export const getTableEndpoints = (): TableEndpoints => endpoints;

/**
 * Replaces the port whole, unlike `configureTableCorePorts`, which would keep old members that the
 * new port lacks.
 */
export function setTableApiPort(port: TableApiPort | null): void {
  ports = { ...ports, api: port };
}

export function requireTableApiPort(): TableApiPort {
  if (!ports.api) throw new Error("[table-core] Table API port is not configured");
  return ports.api;
}

export function setTableCoreFetch(implementation: Fetch | null): void {
  fetchFunction = implementation;
}

export function getTableCoreFetch(): Fetch {
  // Looked up at each call, so a global fetch that is replaced later is picked up.
  const implementation = fetchFunction ?? globalThis.fetch;
  if (!implementation) throw new Error("[table-core] No fetch implementation available");
  return implementation;
}

export function setCurrentAppHostClient(client: AppHostClient | null): void {
  hostClient = client;
}

export const getCurrentAppHostClient = (): AppHostClient | null => hostClient;

export function resetTableCorePorts(): void {
  ports = {};
  endpoints = API_ENDPOINTS;
  fetchFunction = null;
  hostClient = null;
}
