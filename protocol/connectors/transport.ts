import { isFilled, isRecord } from "../values.ts";
import type { McpConnection, McpTransport } from "./records.ts";

/** Reads one server of a configuration as many programs write it; nothing for what is none. */
function parseMcpServerEntry(entry: unknown): McpTransport | null {
  if (!isRecord(entry)) return null;
  const { url, command, headers, args, cwd, env } = entry;
  if (isFilled(url)) return { kind: "http", url: url.trim(), ...withTexts("headers", headers) };
  if (!isFilled(command)) return null;
  const texts = Array.isArray(args) ? args.filter(isScalar).map(String) : [];
  return {
    kind: "stdio",
    command: command.trim(),
    ...(texts.length > 0 && { args: texts }),
    ...(isFilled(cwd) && { cwd: cwd.trim() }),
    ...withTexts("env", env),
  };
}

export interface NamedServer {
  name?: string;
  transport: McpTransport;
}

/** The servers of a whole configuration: one by itself, or several by their names, however deep programs put them. */
export function parseMcpServers(configuration: unknown): NamedServer[] {
  const single = parseMcpServerEntry(configuration);
  if (single) return [{ ...nameIn(configuration), transport: single }];
  if (Array.isArray(configuration)) return configuration.flatMap(parseMcpServers);
  if (!isRecord(configuration)) return [];
  const around = CONTAINERS.map((name) => configuration[name]).find(isRecord);
  return Object.entries(around ?? configuration).flatMap(([name, entry]) => {
    const transport = parseMcpServerEntry(entry);
    return transport ? [{ name, transport }] : [];
  });
}

const CONTAINERS = ["mcpServers", "servers", "context_servers", "mcp_servers"];

/** A connector's transport as text to be edited, and read again by `parseMcpServerEntry`. */
export function serializeTransportJson(transport: McpTransport): string {
  const filled = (value: object | undefined) => value && Object.keys(value).length > 0;
  if (transport.kind === "http") {
    const { url, headers } = transport;
    return JSON.stringify({ url, ...(filled(headers) && { headers }) }, null, 2);
  }
  const { command, args, cwd, env } = transport;
  const entry = {
    command,
    ...(filled(args) && { args }),
    ...(cwd && { cwd }),
    ...(filled(env) && { env }),
  };
  return JSON.stringify(entry, null, 2);
}

/** A URL as it is compared: neither its letters' case nor a slash at its end makes another one. */
export function normalizeEndpointUrl(address: string): string {
  const url = URL.parse(address.trim());
  if (!url) return address.trim().toLowerCase();
  return `${url.origin}${url.pathname.replace(/\/+$/, "") || "/"}${url.search}`.toLowerCase();
}

/** The address of a connector's service, also of a program that only leads to one elsewhere. */
export function endpointUrlOf(transport: Pick<McpConnection, "url" | "args">): string | undefined {
  return transport.url?.trim() || transport.args?.find((argument) => /^https?:\/\//i.test(argument));
}

export function endpointHostLabel(transport: Pick<McpConnection, "url" | "args">): string {
  return URL.parse(endpointUrlOf(transport) ?? "")?.hostname || "官方域名";
}

/** The same for two configurations that differ in nothing but their keys, or in a package's version. */
export function transportIdentityKey(transport: McpTransport): string {
  if (transport.kind === "http") return ["http", normalizeEndpointUrl(transport.url)].join("\0");
  return ["stdio", stdioIdentity(transport.command, transport.args)].join("\0");
}

export function stdioIdentity(command: string, args: readonly string[] = []): string {
  const parts = [command];
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]!;
    if (FLAGS_WITH_VALUE.has(argument)) at++;
    else if (!/^(Authorization|X-api-key):/i.test(argument)) parts.push(withoutVersion(argument));
  }
  return parts.join("\0");
}

/** Options that say who asks, and not what is asked. */
const FLAGS_WITH_VALUE = new Set([
  "-a",
  "--app-id",
  "-s",
  "--app-secret",
  "-u",
  "--user-access-token",
  "--token",
  "--token-mode",
  "--scope",
  "--config",
  "--access-token",
  "--header",
  "start",
  "--static-oauth-client-metadata",
  "--auth-timeout",
]);

/**
 * The name of a package without its version: "dingtalk-mcp" for "dingtalk-mcp@latest", whose scope may begin with an
 * "@" of its own.
 */
function withoutVersion(argument: string): string {
  if (/^https?:\/\//i.test(argument)) return argument;
  const [scope, ...rest] = argument.startsWith("@") ? argument.split("/") : [];
  if (scope && rest.length === 0) return argument;
  const name = scope ? rest.join("/") : argument;
  const plain = name.includes("@") ? name.slice(0, name.lastIndexOf("@")) : name;
  return scope ? `${scope}/${plain}` : plain;
}

/** A connector's transport in one line, as a person would type it. */
export function describeTransport({
  url,
  command,
  args = [],
}: Pick<McpConnection, "url" | "command" | "args">) {
  return (
    url ??
    [command, ...args].map((part) => (/\s|^$/.test(part ?? "") ? JSON.stringify(part) : part)).join(" ")
  );
}

const nameIn = (entry: unknown) =>
  isRecord(entry) && isFilled(entry.name) ? { name: entry.name.trim() } : {};

function withTexts<Name extends "headers" | "env">(
  name: Name,
  value: unknown,
): { [Key in Name]?: Record<string, string> } {
  if (!isRecord(value)) return {};
  const texts = Object.entries(value).flatMap(([key, each]) => (isScalar(each) ? [[key, String(each)]] : []));
  return (texts.length > 0 ? { [name]: Object.fromEntries(texts) } : {}) as {
    [Key in Name]?: Record<string, string>;
  };
}

/** Whether a setting is a plain value: ports and switches are often written as what they are. */
const isScalar = (value: unknown) => ["string", "number", "boolean"].includes(typeof value);
