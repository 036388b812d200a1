import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";

interface MemoryFocusRequest {
  /** The request's number; 0 while nobody has asked. */
  nonce: number;
  agentId: string;
  memoryId: string | null;
  clear(): void;
}

/** Which note of which agent the person wants to see; the agents' page takes it as soon as it has the agent. */
export const useAgentMemoryFocusRequest = create<MemoryFocusRequest>()((set) => ({
  nonce: 0,
  agentId: "",
  memoryId: null,
  clear: () => set({ nonce: 0, agentId: "", memoryId: null }),
}));

registerStoreReset("agent-memory-focus", useAgentMemoryFocusRequest);

let requests = 0;

/** Takes the person to what an agent has noted: to one note, or to all. */
export function openAgentMemory({ agentId, memoryId = null }: { agentId: string; memoryId?: string | null }) {
  useAgentMemoryFocusRequest.setState({ nonce: ++requests, agentId, memoryId });
  useMainNavStore.getState().setCurrentTab("agents");
}
