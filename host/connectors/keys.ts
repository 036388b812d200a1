import { VAULT } from "#protocol/api/vault.ts";
import type { McpTransport } from "#protocol/connectors/records.ts";
import { BackendRefusal, type OwnRequests } from "../requests/ownRequests.ts";
import type { ConnectorRecord } from "./records.ts";

/** What a service gave when its person authorised Norvane there. */
export interface Authorization {
  tokens?: object | undefined;
  /** The name by which the service knows this Norvane. */
  client?: object | undefined;
  /** The port at which the service sends its answers to this Norvane. */
  port?: number | undefined;
}

/** The keys of connectors, which lie in their person's vault. */
export function createConnectorKeys(requests: Pick<OwnRequests, "call">) {
  const authorizationId = (id: string) => `${id}.authorization`;

  return {
    async transportOf(userId: string, { id, hasKeys, transport }: ConnectorRecord): Promise<McpTransport> {
      if (!hasKeys) return transport;
      const { transport: kept } = await read(userId, id);
      return kept ? JSON.parse(kept) : transport;
    },
    keepTransport: (userId: string, record: ConnectorRecord, transport: McpTransport) =>
      keep(userId, record.id, record.name, { transport: JSON.stringify(transport) }),

    async authorizationOf(userId: string, id: string): Promise<Authorization> {
      const { authorization } = await read(userId, authorizationId(id));
      return authorization ? JSON.parse(authorization) : {};
    },
    keepAuthorization: (userId: string, { id, name }: ConnectorRecord, authorization: Authorization) =>
      keep(userId, authorizationId(id), name, { authorization: JSON.stringify(authorization) }),

    /** Drops the keys that the person has given the connector themselves. */
    dropTransport: (userId: string, id: string) =>
      requests.call(userId, VAULT.DELETE(id), { method: "DELETE" }),
    dropAuthorization: (userId: string, id: string) =>
      requests.call(userId, VAULT.DELETE(authorizationId(id)), { method: "DELETE" }),
  };

  async function read(userId: string, id: string): Promise<Record<string, string>> {
    try {
      return (await requests.call(userId, VAULT.READ(id), { method: "GET" })).values;
    } catch (error) {
      if (error instanceof BackendRefusal && error.status === 404) return {};
      throw error;
    }
  }

  async function keep(userId: string, id: string, name: string, values: Record<string, string>) {
    const body = { id, category: "connector", display_name: name, service_name: name, values };
    await requests.call(userId, VAULT.ADD, { method: "POST", body });
  }
}
