/*
 * Checks how permissions are read from an agent's record, and that a push to the host is repeated
 * after a failure but not after a success. Fake timers let the repeat run without real waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { followDevicePermissions, permissionsOf } from "./devicePermissions.ts";

const setDevicePermissions = vi.fn(async (_permissions: unknown) => ({ success: true }));
const agentWith = (device_permissions: unknown) =>
  ({ id: "a", agent_config: { device_permissions } }) as unknown as Agent;

beforeEach(() => {
  vi.useFakeTimers();
  window.Norvane = { desktop: { setDevicePermissions } };
});
afterEach(() => {
  vi.useRealTimers();
  delete window.Norvane;
});

// The cases cover an unknown value that is dropped, a list where a record is expected, a null
// configuration, and a device override that wins over the agent's own value.
test.each([
  [agentWith({ shell: "block", files: "maybe" }), { shell: "block" }],
  [agentWith(["block"]), null],
  [{ agent_config: null }, null],
  [
    {
      agent_config: {
        device_permissions: { shell: "allow" },
        capabilities: { overrides: { device: { device_permissions: { shell: "block" } } } },
      },
    },
    { shell: "block" },
  ],
])("reads what an agent may do on this device (%#)", (agent, permissions) => {
  expect(permissionsOf(agent)).toEqual(permissions);
});

test("a block that the host did not take is sent until it has it", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  followDevicePermissions();
  expect(setDevicePermissions).not.toHaveBeenCalled();

  // The first push fails once, so two equal calls are expected: the failed one and its repeat.
  setDevicePermissions.mockRejectedValueOnce(new Error("host is busy"));
  useAgentStore.setState({ selectedAgent: agentWith({ shell: "block" }) });
  await vi.runAllTimersAsync();
  expect(setDevicePermissions.mock.calls).toEqual([[{ shell: "block" }], [{ shell: "block" }]]);

  // A new object with equal permissions fires the subscription again, yet the count stays at 2.
  useAgentStore.setState({ selectedAgent: agentWith({ shell: "block" }) });
  await vi.runAllTimersAsync();
  expect(setDevicePermissions).toHaveBeenCalledTimes(2);
});
