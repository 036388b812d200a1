/*
 * Sets up the stores and then ties them to the gateway's events for as long as the window lives.
 * The events serve only as a signal: the handlers take ids from them and have the stores read the
 * records anew.
 */
import { AGENT_EVENT } from "#protocol/api/agent.ts";
import { DEVICE_EVENT, type DeviceUnboundPayload } from "#protocol/api/device.ts";
import { SPACE_EVENT } from "#protocol/api/workspace.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { initAppShellStores } from "./initAppShellStores.ts";
import { followLocalWorkspace } from "./localWorkspace.ts";
import { followOwnResources } from "./resourceEvents.ts";
import { useAgentStore } from "./useAgentStore.ts";
import { reloadSpacesSoon, useSpaceStore } from "./useSpaceStore.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  initAppShellStores();
  followLocalWorkspace();
  followOwnResources();
  getGateway().on(SPACE_EVENT.LIST_CHANGED, ({ organization_id }) => {
    // an organisation that nobody has opened here loads with its first visit
    const { loadedOrganizationIds } = useSpaceStore.getState();
    if (loadedOrganizationIds.includes(organization_id)) reloadSpacesSoon(organization_id);
  });
  getGateway().on(AGENT_EVENT.CHANGED, ({ organization_id, agent_id }) => {
    const { agents, refreshAgent } = useAgentStore.getState();
    // It is the organisation that must be known, not the agent, so an agent that a colleague has
    // just made is read as well.
    const isKnown = Object.values(agents).some((agent) => agent.organization_id === organization_id);
    if (isKnown) void refreshAgent(agent_id, organization_id);
  });
  getGateway().on(DEVICE_EVENT.DEVICE_UNBOUND, (payload) => void releaseAgent(payload));
}

/** Notes that another device has taken over an agent that worked here. */
async function releaseAgent({ device_id, agent_id }: DeviceUnboundPayload): Promise<void> {
  // While this device isn't known yet, an event that names a device matches nothing and is passed
  // over.
  if (!agent_id || device_id !== useDeviceStore.getState().currentDevice?.id) return;
  const { spaces, refreshSpace } = useSpaceStore.getState();
  const space = spaces.find((candidate) => candidate.agent_id === agent_id);
  // Force is needed, as loadAgent would otherwise answer with the agent it already has. Without a
  // matching workspace only the agent is read.
  await Promise.all([
    useAgentStore.getState().loadAgent(agent_id, { force: true }),
    space && refreshSpace(space.id),
  ]);
}
