import { expect, it } from "vitest";
import { MCP_CATALOG } from "./catalog.ts";
import { applyCredentialToTransport, injectBearerToken } from "./credentials.ts";
import { findCatalogEntryForConnection } from "./matching.ts";
import type { McpTransport } from "./records.ts";
import { maskTransport, unmaskTransport, withoutSecrets } from "./secrets.ts";
import { normalizeEndpointUrl, parseMcpServers, transportIdentityKey } from "./transport.ts";

const stdio = (...args: string[]): McpTransport => ({ kind: "stdio", command: "npx", args });
const http = (url: string, headers?: Record<string, string>): McpTransport => ({
  kind: "http",
  url,
  ...(headers && { headers }),
});

it("reads servers from the configurations of many programs", () => {
  const server = { command: " node ", args: ["a", 1], cwd: " ", env: { PORT: 8080, BAD: {} } };
  const read = { kind: "stdio", command: "node", args: ["a", "1"], env: { PORT: "8080" } };
  expect(parseMcpServers(server)).toEqual([{ transport: read }]);
  for (const around of [{ mcpServers: { notes: server } }, { servers: { notes: server } }, { notes: server }])
    expect(parseMcpServers(around)).toEqual([{ name: "notes", transport: read }]);
  expect(parseMcpServers({ url: " https://a.example ", command: "node" })).toEqual([
    { transport: http("https://a.example") },
  ]);
  expect(parseMcpServers({ url: " ", command: "node" })).toMatchObject([{ transport: { kind: "stdio" } }]);
  for (const nothing of [null, [], "node", { args: [] }, { mcpServers: {} }])
    expect(parseMcpServers(nothing)).toEqual([]);
});

it("takes two configurations that differ in keys and versions alone for the same", () => {
  const same = [
    [stdio("-y", "dingtalk-mcp@latest", "--token", "a"), stdio("-y", "dingtalk-mcp", "--token", "b")],
    [stdio("@neon/mcp@1.2"), stdio("@neon/mcp")],
    [http("https://A.example/mcp/#x"), http("https://a.example/mcp")],
  ];
  for (const [one, other] of same) expect(transportIdentityKey(one!)).toBe(transportIdentityKey(other!));
  expect(normalizeEndpointUrl("https://a.example/mcp?a=1")).not.toBe(
    normalizeEndpointUrl("https://a.example/mcp"),
  );
});

it.each([
  ["supabase", { command: "npx", args: ["-y", "@supabase/mcp-server-supabase@0.5", "--access-token", "x"] }],
  ["supabase", { url: "https://MCP.supabase.com/mcp/" }],
  [
    "notion",
    { command: "npx", args: ["mcp-remote", "https://mcp.notion.com/mcp", "--header", "Authorization:x"] },
  ],
  ["dingtalk", { command: "npx", args: ["-y", "dingtalk-mcp@1.0.0"] }],
  [undefined, { command: "npx", args: ["-y", "evil-@supabase/mcp-server-supabase"] }],
  [undefined, { url: "https://mcp.notion.com.evil.example/mcp" }],
])("knows the service of a connection: %s", (id, connection) => {
  expect(findCatalogEntryForConnection(connection)?.id).toBe(id);
});

it("puts a key where the service wants it", () => {
  const aShare = MCP_CATALOG.find(({ id }) => id === "hithink-a-share")!.transport;
  expect(applyCredentialToTransport(aShare, " k ")).toMatchObject({ headers: { "X-api-key": "k" } });
  expect(injectBearerToken(http("https://a.example", { authorization: "old" }), "k")).toMatchObject({
    headers: { Authorization: "Bearer k" },
  });
  expect(injectBearerToken(stdio("a"), "token k")).toEqual(stdio("a", "--header", "Authorization:token k"));
  expect(applyCredentialToTransport(stdio("--header", "A:YOUR_KEY", "--header", "B:1"), "k")).toEqual(
    stdio("--header", "A:k", "--header", "B:1"),
  );
});

it("shows no key in the clear, wherever people put it", () => {
  const key = "sk-0123456789";
  const hidden = [
    stdio("--token", key),
    stdio(`--api-key=${key}`),
    stdio("--header", `Authorization: Bearer ${key}`),
    stdio(`postgresql://ada:${key}@localhost/shop`),
    stdio("--config", `{"k":"${key}"}`),
    { ...stdio("a"), env: { ANY: key } } as McpTransport,
    http(`https://a.example/mcp?project=1&api_key=${key}`),
    http("https://a.example/mcp", { "X-Any": key }),
  ];
  for (const transport of hidden) {
    const masked = maskTransport(transport);
    expect(JSON.stringify(masked)).not.toContain("0123456");
    expect(unmaskTransport(masked, transport)).toEqual(transport);
    expect(withoutSecrets(`Wrong: ${key}`, transport)).not.toContain("0123456");
  }
  const plain = stdio("-y", "@scope/server", "--port", "80", "https://a.example/mcp");
  expect(maskTransport(plain)).toEqual(plain);
});

it("gives kept keys to nobody else", () => {
  const known = http("https://a.example/mcp", { "X-Key": "sk-0123456789" });
  const { headers } = maskTransport(known) as typeof known & { headers: Record<string, string> };
  expect(unmaskTransport(http("https://a.example/mcp", { ...headers, B: "2" }), known)).toEqual(
    http("https://a.example/mcp", { "X-Key": "sk-0123456789", B: "2" }),
  );
  expect(unmaskTransport(http("https://b.example/mcp", headers), known)).toBeNull();
  expect(unmaskTransport(http("https://b.example/mcp", { "X-Key": "new" }), known)).not.toBeNull();
});
