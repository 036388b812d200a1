/*
 * Checks which of several connections to one address count as shared by a given user.
 */
import { expect, test } from "vitest";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { isSharedBy } from "./relations.ts";

/**
 * All have the address of the shared record, so name and creator alone decide.
 */
const at = (id: string, name: string): McpConnection => ({
  id,
  name,
  enabled: true,
  attachedAgentIds: [],
  transportKind: "http",
  url: "https://shop.example/mcp",
  source: { kind: "manual", label: "" },
});
const shared: OrgMcpConnection = {
  id: "shared",
  name: "Shop",
  description: "",
  endpoint: "https://shop.example/mcp",
  enabled: true,
  has_credential: false,
  config: { headers: {} },
  created_by: "ada",
};

// In the first case the namesake rules out the other account. In the second nobody bears the name
// "Shop", so the address suffices. In the third the creator is "ada", not "ben", so nothing is
// marked.
test.each([
  ["the one that was shared, beside another account", "ada", ["Shop", "Shop of Ben"], ["Shop"]],
  ["one that has another name by now", "ada", ["My shop"], ["My shop"]],
  ["what somebody else has shared", "ben", ["Shop"], []],
])("shared by oneself: %s", (_, userId, names, marked) => {
  const own = names.map((name, index) => at(String(index), name));
  expect(own.filter((each) => isSharedBy(userId, each, own, [shared])).map(({ name }) => name)).toEqual(
    marked,
  );
});
