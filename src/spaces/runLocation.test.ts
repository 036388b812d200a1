/*
 * Fills the device and space stores with fixed records and checks what the two resolvers of
 * runLocation.ts make of them. Both stores are set anew for each row, as the resolvers read them
 * directly instead of taking devices as arguments.
 */
import { expect, test } from "vitest";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { type Device, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { resolveRunLocation, resolveSpaceExecutionControl } from "./runLocation.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

const device = (id: string, fingerprint: string) => ({ id, name: id, fingerprint }) as Device;
const [laptop, server] = [device("laptop", "l"), device("server", "s")];

// A target of blanks is trimmed to nothing, so the workspace's device, "server", decides.
test.each([
  [laptop, { spaceId: "free" }, "local"],
  [laptop, { spaceId: "here" }, "local"],
  [laptop, { spaceId: "here before" }, "local"],
  [laptop, { spaceId: "elsewhere" }, "remote"],
  [laptop, { spaceId: "elsewhere", targetDeviceId: "laptop" }, "local"],
  [laptop, { spaceId: "here", targetDeviceId: "server" }, "remote"],
  [laptop, { spaceId: "elsewhere", targetDeviceId: "  " }, "remote"],
  [null, { spaceId: "here" }, "unresolved"],
  [null, { spaceId: "free" }, "local"],
  [null, {}, "local"],
] as const)("an agent works where its folder is (%#)", (currentDevice, where, location) => {
  // The old laptop has another id but the laptop's fingerprint, which is why "here before" counts
  // as local.
  useDeviceStore.setState({ currentDevice, devices: [laptop, server, device("old laptop", "l")] });
  const space = (id: string, device_id?: string) => ({ id, device_id }) as WorkspaceRecord;
  useSpaceStore.setState({
    spaces: [
      space("free"),
      space("here", "laptop"),
      space("here before", "old laptop"),
      space("elsewhere", "server"),
    ],
  });
  expect(resolveRunLocation(where)).toBe(location);
  // Without a current device the location is unresolved, which isn't remote; the name of the
  // server is found all the same.
  expect(resolveSpaceExecutionControl("elsewhere")).toMatchObject({
    isRemoteViewer: currentDevice !== null,
    controlDeviceName: "server",
  });
});
