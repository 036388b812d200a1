/*
 * Holds what is known of agents' terminals by session id, apart from the list of sessions.
 * `upsertTranscript` may run many times for one session, and markTranscriptClosed changes the
 * status one way, from open to closed. Updates copy the map, so subscribers can compare by
 * reference.
 */
import { create } from "zustand";
import type { ById } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** A command that an agent runs, or ran while this window was open. */
interface AgentTerminalTranscript {
  id: string;
  spaceId: string;
  title?: string;
  cwd?: string;
  status: "open" | "closed";
  createdAt: number;
}

interface TranscriptState {
  transcriptsById: ById<AgentTerminalTranscript>;
  upsertTranscript(spaceId: string, sessionId: string, title?: string, cwd?: string): void;
  markTranscriptClosed(spaceId: string, sessionId: string): void;
}

export const useAgentTerminalTranscriptStore = create<TranscriptState>()((set, get) => ({
  transcriptsById: {},
  upsertTranscript(spaceId, id, title, cwd) {
    // A known transcript keeps its space, status and creation time, so a late update does not open
    // a closed one again.
    const known = get().transcriptsById[id] ?? { id, spaceId, status: "open", createdAt: Date.now() };
    // Missing or empty values leave the title and folder known so far.
    const next = { ...known, ...(title && { title }), ...(cwd && { cwd }) };
    set(({ transcriptsById }) => ({ transcriptsById: { ...transcriptsById, [id]: next } }));
  },
  markTranscriptClosed(spaceId, id) {
    const known = get().transcriptsById[id];
    // An unknown id fails the first test. Closing twice sets nothing, so subscribers are not
    // woken.
    if (known?.spaceId !== spaceId || known.status === "closed") return;
    set(({ transcriptsById }) => ({
      transcriptsById: { ...transcriptsById, [id]: { ...known, status: "closed" } },
    }));
  },
}));

registerStoreReset("agent-terminal-transcripts", useAgentTerminalTranscriptStore);
