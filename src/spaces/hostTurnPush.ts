import type { HostTurnState } from "#protocol/host/agentEngine.ts";
import { norvane } from "#src/bridge/host.ts";

/** What the host's agents know of the place they work in. The same state is not sent twice. */
let known: string | null = null;

export async function pushHostTurnState(state: HostTurnState): Promise<void> {
  const text = JSON.stringify(state);
  if (text === known) return;
  known = text;
  try {
    const answer = await norvane()?.agentEngine?.upsertHostTurnState?.(state);
    if (answer?.success) return;
  } catch (error) {
    console.warn("[AppShellBridge] pushHostTurnState failed (ignored):", error);
  }
  if (known === text) known = null;
}

export function resetHostTurnPush(): void {
  known = null;
}
