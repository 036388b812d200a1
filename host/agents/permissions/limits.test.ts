import { expect, test } from "vitest";
import { limitOf, limitsIn } from "./limits.ts";

const shell = [{ kind: "command", command: "ls" }] as const;

test.each([
  ["an agent's switch", { shell: { operation_switches: { shell: "off" } } }, "deny"],
  ["its permissions", { device_permissions: { shell: "confirm" } }, "ask"],
  [
    "those for this device before its own",
    {
      device_permissions: { shell: "allow" },
      capabilities: { overrides: { device: { device_permissions: { shell: "block" } } } },
    },
    "deny",
  ],
  ["nothing where nothing is set", {}, undefined],
] as const)("a call is limited by %s", (_what, agent_config, action) => {
  // whoever hands their work to another one lends them nothing
  for (const agents of [[limitsIn({ agent_config })], [{}, limitsIn({ agent_config })]])
    expect(limitOf("run_terminal_command", shell, agents)?.action).toBe(action);
});

test("a connector's tool is limited also where another tool calls it", () => {
  const agents = [limitsIn({ agent_config: { device_permissions: { mail__send: "block" } } })];
  const call = (callName: string) => [{ kind: "connector", callName }];
  expect(limitOf("use_connector_tool", call("mail__send"), agents)?.action).toBe("deny");
  expect(limitOf("use_connector_tool", call("mail__read"), agents)).toBeUndefined();
});
