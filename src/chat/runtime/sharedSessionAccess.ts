import { create } from "zustand";
import { type ById, without } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** How this person takes part in a session that somebody shares with others. */
interface SharedSessionAccess {
  role: "owner" | "grantee";
  shareId: string;
  organizationId?: string;
  workspaceId?: string | null;
  workspaceName?: string;
  ownerUserId?: string;
  ownerDisplayName?: string;
}

interface SharedSessionAccessState {
  bySessionId: ById<SharedSessionAccess>;
  setSharedAccess(sessionId: string, access: SharedSessionAccess): void;
  clearSharedAccess(sessionId: string): void;
}

export const useSharedSessionAccessStore = create<SharedSessionAccessState>()((set) => ({
  bySessionId: {},
  setSharedAccess: (sessionId, access) =>
    set(({ bySessionId }) => ({ bySessionId: { ...bySessionId, [sessionId]: access } })),
  clearSharedAccess: (sessionId) =>
    set(({ bySessionId }) => ({ bySessionId: without(bySessionId, sessionId) })),
}));

registerStoreReset("shared-session-access", useSharedSessionAccessStore);

/** The share by which this person reads a colleague's session; nothing for their own. */
export function guestShareOf(sessionId: string): string | undefined {
  const access = useSharedSessionAccessStore.getState().bySessionId[sessionId];
  return access?.role === "grantee" ? access.shareId : undefined;
}
