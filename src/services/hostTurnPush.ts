import type { HostTurnState } from "#protocol/host/agentEngine.ts";
import { upsertHostTurnState } from "#src/bridge/agentEngine.ts";
import { createHostState } from "./hostState.ts";

/** What the host's agents know of the place they work in, put together from what several rooms say. */
let state: HostTurnState = {};
const hostTurn = createHostState("the turn's state", upsertHostTurnState);

export function pushHostTurnState(change: HostTurnState): void {
  state = { ...state, ...change };
  hostTurn.tell(state);
}

/** Tells a host again what it has forgotten with the identity before. */
export function repeatHostTurnState(): void {
  hostTurn.forget();
  if (Object.keys(state).length > 0) hostTurn.tell(state);
}

export function resetHostTurnPush(): void {
  state = {};
  hostTurn.forget();
}
