import { create } from "zustand";
import type { ById } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** How this person takes part in a session that somebody shares with others. */
export interface SharedSessionAccess {
  role: "owner" | "grantee";
  shareId: string;
}

interface SharedSessionAccessState {
  bySessionId: ById<SharedSessionAccess>;
  setSharedAccess(sessionId: string, access: SharedSessionAccess): void;
}

export const useSharedSessionAccessStore = create<SharedSessionAccessState>()((set) => ({
  bySessionId: {},
  setSharedAccess: (sessionId, access) =>
    set(({ bySessionId }) => ({ bySessionId: { ...bySessionId, [sessionId]: access } })),
}));

registerStoreReset("shared-session-access", useSharedSessionAccessStore);
