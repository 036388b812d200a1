/*
 * Asks a connected server for its tools, resources and prompts and turns the answers into an offer
 * with capped lists and cleaned descriptions. Each tool also gets a call name that is unique
 * within its connector and a fingerprint, which changes when the tool or the place it comes from
 * changes. The slug that starts each call name is made here too.
 */
import { createHash } from "node:crypto";
import type { Client, Tool } from "@modelcontextprotocol/client";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import type { McpTransport } from "#protocol/connectors/records.ts";
import type { ConnectorRecord, Offer, OfferedTool } from "./records.ts";

const MOST_TOOLS = 1_000;
const MAX_DESCRIPTION = 1_000;
const MAX_SCHEMA_BYTES = 20_000;
const MAX_NAME = 64;

type Asked = Pick<ConnectorRecord, "slug" | "transport">;

/** All that a server offers, as far as an agent can be told of it. */
export async function readOffer(client: Client, connector: Asked, signal: AbortSignal): Promise<Offer> {
  // Only the kinds that the server declares are asked for, and the others become empty lists. If
  // one listing fails, the whole offer fails.
  const { tools, resources, prompts } = client.getServerCapabilities() ?? {};
  const options = { signal, cacheMode: "refresh" as const };
  const [offered, found, written] = await Promise.all([
    tools ? client.listTools(undefined, options) : null,
    resources ? client.listResources(undefined, options) : null,
    prompts ? client.listPrompts(undefined, options) : null,
  ]);
  return {
    tools: describeTools(offered?.tools ?? [], connector),
    resources: (found?.resources ?? []).slice(0, MOST_TOOLS).map(({ name, uri, description }) => ({
      name: readable(name),
      uri,
      description: readable(description),
    })),
    prompts: (written?.prompts ?? [])
      .slice(0, MOST_TOOLS)
      .map(({ name, description, arguments: all = [] }) => ({
        name,
        description: readable(description),
        arguments: all.map((each) => ({ name: each.name, required: each.required === true })),
      })),
  };
}

function describeTools(tools: readonly Tool[], { slug, transport }: Asked): OfferedTool[] {
  const taken = new Set<string>();
  return tools.slice(0, MOST_TOOLS).flatMap((tool): OfferedTool[] => {
    const { $schema: _, ...schema } = tool.inputSchema as Record<string, unknown>;
    // The type comes last so that it wins over whatever the server wrote there.
    const parameters = { ...schema, type: "object" };
    // A tool with a larger schema is left out whole, since a cut schema would no longer be valid.
    // It takes no call name either.
    if (JSON.stringify(parameters).length > MAX_SCHEMA_BYTES) return [];
    const callName = nameFor(slug, tool.name, taken);
    taken.add(callName);
    return [
      {
        name: tool.name,
        callName,
        description: readable(tool.description ?? tool.title),
        readsOnly: tool.annotations?.readOnlyHint === true,
        parameters,
        fingerprint: fingerprintOf(transport, [tool.name, tool.description ?? "", tool.inputSchema]),
      },
    ];
  });
}

/** A person's word on something of a connector counts for nothing but this. */
export const fingerprintOf = (transport: McpTransport, what: unknown): string =>
  createHash("sha256")
    .update(JSON.stringify([whereIt(transport), what]))
    .digest("hex")
    .slice(0, 32);

/**
 * Of the environment only the names count, and headers don't count at all, so a renewed key keeps
 * the fingerprint while another address or argument changes it.
 */
const whereIt = (transport: McpTransport) =>
  transport.kind === "http"
    ? transport.url
    : [transport.command, transport.args ?? [], transport.cwd ?? "", Object.keys(transport.env ?? {})];

/** The name of a tool for models, which take only so many plain letters. */
function nameFor(slug: string, name: string, taken: ReadonlySet<string>): string {
  // Slug "files" and tool "read file" give "files__read_file".
  const plain = `${slug}__${name.replace(/[^\w-]+/g, "_")}`;
  for (let copy = 1; ; copy++) {
    const mark = copy === 1 ? "" : `_${copy}`;
    // The name is cut before the mark is added: a second copy keeps 62 letters and "_2", which
    // makes 64 at most.
    const wanted = plain.slice(0, MAX_NAME - mark.length) + mark;
    if (!taken.has(wanted)) return wanted;
  }
}

/**
 * "My Files!" becomes "my_files". A name without Latin letters or digits becomes "connector", and
 * the next such one "connector_2".
 */
export const slugFor = (name: string, taken: readonly string[]): string => {
  const plain =
    name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, "_")
      .replace(/^_+|_+$/g, "")
      .slice(0, 24) || "connector";
  for (let copy = 1; ; copy++) {
    const wanted = copy === 1 ? plain : `${plain}_${copy}`;
    if (!taken.includes(wanted)) return wanted;
  }
};

/** What nobody sees could give orders that only a model reads. */
export const readable = (text = ""): string =>
  withoutHiddenLetters(text)
    .replace(/[\p{Cc}\p{Cf}\p{Co}\p{Cn}]/gu, (sign) => (/[\n\t]/.test(sign) ? sign : ""))
    .trim()
    .slice(0, MAX_DESCRIPTION);
