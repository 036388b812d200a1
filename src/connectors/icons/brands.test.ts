/*
 * Checks how a connector's service is recognised, which clue wins over another, and that
 * unapproved brands stay hidden.
 */
import { expect, it } from "vitest";
import { type ConnectorIconQuery, resolveConnectorBrand } from "./brands.ts";

// "evilnotion.com" fails because a host must equal "notion.com" or end in ".notion.com", and
// having a host rules the name out.
it.each<[string | undefined, ConnectorIconQuery]>([
  ["github", { brandKey: " GitHub " }],
  ["supabase", { catalogId: "supabase", name: "Neon" }],
  ["notion", { endpointUrl: "MCP.notion.com/mcp" }],
  [undefined, { endpointUrl: "https://evilnotion.com", name: "Notion" }],
  ["dingtalk", { commandArgs: ["-y", "dingtalk-mcp@latest"] }],
  [undefined, { commandArgs: ["--mcp-github", "@stranger/github-mcp"], name: "GitHub helper" }],
  ["stripe", { name: "Stripe · Test" }],
  [undefined, { name: "My Stripe" }],
])("knows a connector's service: %s", (key, query) => {
  expect(resolveConnectorBrand(query)?.key).toBe(key);
});

it("never shows a brand that isn't approved", () => {
  // It has a file, so only its status keeps it out.
  const brands = { shop: { status: "pending" as const, file: "shop.svg", title: "Shop", match: {} } };
  expect(resolveConnectorBrand({ brandKey: "shop" }, { brands })).toBeUndefined();
});
