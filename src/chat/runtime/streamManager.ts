import { create } from "zustand";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

/** The answers of agents that this window is receiving, by chat session. */
export interface StreamSlot {
  phase: "active" | "suspended" | "completed";
  topic: string;
  /** Milliseconds; a stream that stays silent too long is asked about. */
  lastEnvelopeAt: number;
  lastChunkAt: number;
  suspendedAt?: number;
}

export const useStreamSlots = create<{ slots: Readonly<Record<string, StreamSlot>> }>()(() => ({
  slots: {},
}));

registerStoreReset("stream-slots", useStreamSlots);
registerResetAction("stream-slots", "awake", refreshAllSlotTimers);

/** After a sleep nobody was there to be silent. */
export function refreshAllSlotTimers(): void {
  const now = Date.now();
  useStreamSlots.setState(({ slots }) => ({
    slots: mapSlots(slots, ({ suspendedAt: _over, ...slot }) =>
      slot.phase === "completed" ? slot : { ...slot, phase: "active", lastEnvelopeAt: now, lastChunkAt: now },
    ),
  }));
}

/** The sessions whose answer is on its way: they wait while the gateway is down. */
export function getStreamingSessionIds(): string[] {
  const { slots } = useStreamSlots.getState();
  return Object.keys(slots).filter((sessionId) => slots[sessionId]!.phase === "active");
}

const mapSlots = (slots: Readonly<Record<string, StreamSlot>>, change: (slot: StreamSlot) => StreamSlot) =>
  Object.fromEntries(Object.entries(slots).map(([sessionId, slot]) => [sessionId, change(slot)]));
