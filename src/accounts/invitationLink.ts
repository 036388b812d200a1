import { create } from "zustand";
import { registerResetAction } from "#src/services/resets.ts";
import { isValidInvitationToken } from "#src/services/runtimeEndpointConfig.ts";
import { useAuthStore } from "./authStore.ts";

interface InvitationLinkState {
  /** The token of the invitation link that waits for the user, also over a sign-in. */
  token: string | null;
  /** Whether the user is asked for a link. */
  isAsking: boolean;
  open(token: string): void;
  askForLink(): void;
  close(): void;
}

/** An invitation that comes with the page's address, where it stays until it is closed and so survives a reload. */
const PARAMETER = "invite";

/** Invitation links that lead into this window. */
export const useInvitationLinkStore = create<InvitationLinkState>()((set) => ({
  token: tokenInAddress(),
  isAsking: false,
  open: (token) => set({ token, isAsking: false }),
  askForLink: () => set({ token: null, isAsking: true }),
  close() {
    forgetAddress();
    set({ token: null, isAsking: false });
  },
}));

/** The token in what somebody copied: a link, a message around it, or the token alone. */
export function findInvitationToken(text: string): string | null {
  const trimmed = text.trim();
  if (isValidInvitationToken(trimmed)) return trimmed;
  const [, token] = /(?:\/invite\/|[?&]invite=)([\w-]+)/.exec(trimmed) ?? [];
  return isValidInvitationToken(token) ? token : null;
}

function tokenInAddress(): string | null {
  const token = new URLSearchParams(location.search).get(PARAMETER);
  return isValidInvitationToken(token) ? token : null;
}

function forgetAddress(): void {
  const address = new URL(location.href);
  if (!address.searchParams.has(PARAMETER)) return;
  address.searchParams.delete(PARAMETER);
  history.replaceState(history.state, "", address);
}

registerResetAction("invitation-link", "reset", () => {
  // a session that ended by itself is taken up again; whoever signs out leaves the window to others
  if (useAuthStore.getState().logoutReason === "manual") useInvitationLinkStore.getState().close();
});
