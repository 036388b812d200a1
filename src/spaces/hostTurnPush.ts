import type { HostTurnState } from "#protocol/host/agentEngine.ts";
import { upsertHostTurnState } from "#src/bridge/agentEngine.ts";

/** What the host's agents know of the place they work in. The same state is not sent twice. */
let known: string | null = null;

export async function pushHostTurnState(state: HostTurnState): Promise<void> {
  const text = JSON.stringify(state);
  if (text === known) return;
  known = text;
  const isTaken = await upsertHostTurnState(state);
  if (!isTaken && known === text) known = null;
}

export function resetHostTurnPush(): void {
  known = null;
}
