/*
 * Lists, creates and deletes the connectors that an organisation shares. Each request is first
 * checked for the person's role, then works on the mcp_connections table, and each change is
 * announced to the whole organisation after it is stored. Rows leave only through `describe`,
 * which gives them the shape of the protocol.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { CONNECTOR_EVENT, type ConnectorsChangedPayload, MCP_CONNECTION } from "#protocol/api/connector.ts";
import type { OrgMcpConnection } from "#protocol/connectors/records.ts";
import { maskTransport } from "#protocol/connectors/secrets.ts";
import { normalizeEndpointUrl } from "#protocol/connectors/transport.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { admit, requireRole } from "../organizations/rights.ts";
import { integrationFailure } from "./failures.ts";

/**
 * A row as the table holds it. `header_keys` is a JSON array kept as text, so it is stringified on
 * the way in and parsed in `describe`.
 */
interface ConnectorRow {
  id: string;
  organization_id: string;
  name: string;
  description: string;
  endpoint: string;
  header_keys: string;
  created_by: string;
  created_at: string;
}

/**
 * Names are trimmed before their length is checked, so a name of blanks alone is refused. An
 * endpoint is refused if masking would change it, as it would then carry something that not every
 * member may read. Header names may hold only the characters HTTP allows there: "X-Api-Key"
 * passes, "X Api" does not.
 */
const requests = {
  create: z.object({
    name: z.string().trim().min(1).max(200),
    description: z.string().trim().max(2_000).default(""),
    // every member reads it
    endpoint: z
      .url({ protocol: /^https?$/ })
      .max(2_000)
      .refine((url) => maskTransport({ kind: "http", url }).url === url),
    header_keys: z
      .array(
        z
          .string()
          .regex(/^[\w!#$%&'*+.^`|~-]+$/)
          .max(200),
      )
      .max(50)
      .default([]),
  }),
};

/** What members share of their connectors: the address and what it asks for. Keys stay with each of them. */
export function connectorRoutes(backend: Backend) {
  const { api, db, events, now, sessions } = backend;

  api.get(route(MCP_CONNECTION.LIST_ORG, "id"), (c) => {
    const { id } = admit(backend, c);
    const connections = listOf(id).map(describe);
    return answer<typeof MCP_CONNECTION.LIST_ORG>(c, { connections, total: connections.length });
  });

  api.post(route(MCP_CONNECTION.CREATE_ORG, "id"), async (c) => {
    const { id: organization_id, userId: created_by } = admit(backend, c, "editor");
    const { name, description, endpoint, header_keys } = await readBody(c, requests.create);
    // Read after the body has arrived, and nothing is awaited from here to the INSERT, so no other
    // request in this process can add a connector in between. Names are compared without regard to
    // case: "Docs" conflicts with "docs". Endpoints are compared in normalized form but stored as
    // they were given.
    const known = listOf(organization_id);
    if (known.some((other) => other.name.toLowerCase() === name.toLowerCase()))
      throw integrationFailure("MCP_CONNECTION_NAME_CONFLICT");
    if (known.some((other) => normalizeEndpointUrl(other.endpoint) === normalizeEndpointUrl(endpoint)))
      throw integrationFailure("MCP_CONNECTION_ENDPOINT_CONFLICT");
    const row: ConnectorRow = {
      id: randomUUID(),
      organization_id,
      name,
      description,
      endpoint,
      header_keys: JSON.stringify(header_keys),
      created_by,
      created_at: isoTime(now()),
    };
    db.run`INSERT INTO mcp_connections
        (id, organization_id, name, description, endpoint, header_keys, created_by, created_at)
      VALUES (${row.id}, ${organization_id}, ${name}, ${description}, ${endpoint}, ${row.header_keys},
        ${created_by}, ${row.created_at})`;
    announce(organization_id);
    return answer<typeof MCP_CONNECTION.CREATE_ORG>(c, describe(row), 201);
  });

  api.delete(route(MCP_CONNECTION.DELETE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const row = db.get<ConnectorRow>`SELECT * FROM mcp_connections WHERE id = ${pathId(c, "id")}`;
    // The path names only the connector, so the organisation comes from its row. An outsider gets
    // the same answer as for an id that does not exist, and so learns nothing about it.
    if (!row || !sessions.roleIn(row.organization_id, userId)) throw failure("NOT_FOUND");
    // Whoever created the connector may delete it even as a viewer; for anybody else's it takes an
    // admin.
    requireRole(backend, row.organization_id, userId, row.created_by === userId ? "viewer" : "admin");
    db.run`DELETE FROM mcp_connections WHERE id = ${row.id}`;
    announce(row.organization_id);
    return answer<typeof MCP_CONNECTION.DELETE>(c);
  });

  // The id settles the order of connectors created at the same moment, so the list does not change
  // between calls.
  function listOf(organizationId: string) {
    return db.all<ConnectorRow>`SELECT * FROM mcp_connections WHERE organization_id = ${organizationId}
      ORDER BY created_at, id`;
  }

  // Tells only which organisation changed, not what: a receiver has to fetch the list to see the
  // new state.
  function announce(organization_id: string) {
    events.publish({
      type: CONNECTOR_EVENT.CHANGED,
      payload: { organization_id } satisfies ConnectorsChangedPayload,
      audience: { organizationId: organization_id },
      organizationId: organization_id,
    });
  }
}

/**
 * Header names become the keys of an object, so repeated ones collapse: ["A", "B", "A"] gives two
 * headers. `enabled` and `has_credential` are the same for every row, as the table stores neither.
 */
const describe = ({
  id,
  name,
  description,
  endpoint,
  header_keys,
  created_by,
}: ConnectorRow): OrgMcpConnection => ({
  id,
  name,
  description,
  endpoint,
  enabled: true,
  has_credential: false,
  config: { headers: Object.fromEntries((JSON.parse(header_keys) as string[]).map((key) => [key, ""])) },
  created_by,
});
