/*
 * Checks which of two places in an agent's config decides its permissions: a record under the
 * capability overrides wins, a null there falls back to the top-level field, and neither gives an
 * empty record.
 */
import { expect, test } from "vitest";
import { permissionsOf } from "./agentPermission.tsx";
import type { Agent } from "./useAgentStore.ts";

const own = { shell: "block" };
const overriding = { shell: "confirm" };

test.each([
  [{ device_permissions: own }, own],
  [{ device_permissions: own, capabilities: { overrides: { device: { device_permissions: null } } } }, own],
  [
    { device_permissions: own, capabilities: { overrides: { device: { device_permissions: overriding } } } },
    overriding,
  ],
  [{}, {}],
])("what an agent of %j may do shows as it holds", (agent_config, permissions) =>
  expect(permissionsOf({ agent_config } as unknown as Agent)).toEqual(permissions),
);
