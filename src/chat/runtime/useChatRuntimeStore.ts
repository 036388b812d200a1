import { create } from "zustand";
import type { BackgroundCommands, ModelRetry } from "#protocol/agent/events.ts";
import { type ById, keepEntries } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import type { LiveSubagent } from "./subagents.ts";
import type { StatusLine } from "./statusLine.ts";
import type { CapabilityBanner, OpenMessage, RunPhase, RunProjection, ToolEvent } from "./types.ts";

/** What agents do in the sessions right now, as far as it isn't a message. */
export interface ChatRuntimeState {
  runProjectionBySessionId: ById<RunProjection>;
  runStateBySessionId: ById<RunPhase>;
  /** The events of tools, one for each call of the last turns; whichever changed last comes last. */
  toolEventsBySessionId: ById<readonly ToolEvent[]>;
  /** Messages by id, while they come in. A complete one has its blocks itself. */
  openMessagesBySessionId: ById<ById<OpenMessage>>;
  /** What the session's model can't do, oldest first. */
  capabilityBannersBySessionId: ById<readonly CapabilityBanner[]>;
  /** The last time that the model had to be asked again, also once that has helped. */
  modelRetryBySessionId: ById<ModelRetry>;
  /** Subagents by the session of whoever has started them. */
  subagentRunsBySessionId: ById<readonly LiveSubagent[]>;
  statusLineBySessionId: ById<StatusLine>;
  backgroundCommandsBySessionId: ById<BackgroundCommands>;
}

export const useChatRuntimeStore = create<ChatRuntimeState>()(() => ({
  runProjectionBySessionId: {},
  runStateBySessionId: {},
  toolEventsBySessionId: {},
  openMessagesBySessionId: {},
  capabilityBannersBySessionId: {},
  modelRetryBySessionId: {},
  subagentRunsBySessionId: {},
  statusLineBySessionId: {},
  backgroundCommandsBySessionId: {},
}));

registerStoreReset("chat-runtime", useChatRuntimeStore);

type Change = (state: ChatRuntimeState) => Partial<ChatRuntimeState>;

/** What the events of this moment have changed so far. */
let collected: ChatRuntimeState | undefined;

/** The state with everything that is about to be written. */
export const runtimeState = (): ChatRuntimeState => collected ?? useChatRuntimeStore.getState();

export function changeRuntime(change: Change): void {
  if (!collected) return useChatRuntimeStore.setState(change);
  const patch = change(collected);
  if (patch !== collected) collected = { ...collected, ...patch };
}

/** However many events `work` goes through, the screen hears of them once. */
export function inOneWrite(work: () => void): void {
  if (collected) return work();
  const before = useChatRuntimeStore.getState();
  collected = before;
  try {
    work();
  } finally {
    const after = collected;
    collected = undefined;
    if (after !== before) useChatRuntimeStore.setState(after);
  }
}

/** Drops what is known of these sessions: all that the store keeps stands by session. */
export function evictSessionBatch(sessionIds: readonly string[]): void {
  const isKept = (id: string) => !sessionIds.includes(id);
  changeRuntime((state) => {
    const maps = Object.entries<ById<unknown>>({ ...state });
    return changeOnly(
      state,
      Object.fromEntries(
        maps.map(([name, map]) => [name, keepEntries(map, isKept)]),
      ) as Partial<ChatRuntimeState>,
    );
  });
}
