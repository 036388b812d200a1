import type { AccountUser } from "#protocol/api/auth.ts";
import type { AuthChange } from "#protocol/host/auth.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane, onHostBack } from "#src/bridge/host.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { loadAllTexts } from "#src/services/i18n.ts";
import { continueSession, log, startSession } from "./session.ts";
import { followSignOut } from "./signOut.ts";
import type { AuthStore } from "./state.ts";

/** All windows of this installation share one account: what one does with it, the host tells the others. */
export function followOtherWindows(store: AuthStore): Unsubscribe {
  const inOrder = keyedQueue();
  const endings = [
    norvane()?.auth?.onChanged?.((change) => void inOrder("", () => follow(store, change))),
    onHostBack(({ isNew }) => isNew && giveSessionBack(store)),
  ];
  return () => endings.forEach((end) => end?.());
}

/** A session that isn't remembered lies in the host's memory alone: one that was started anew gets it back. */
function giveSessionBack({ getState }: AuthStore): void {
  const { accessToken, refreshToken, user } = getState();
  if (!accessToken || !refreshToken) return;
  const given = norvane()?.auth?.giveBack?.(accessToken, refreshToken, user && { ...user });
  given?.catch((error: unknown) => log.warn("the host did not take the session back:", error));
}

async function follow(store: AuthStore, change: AuthChange): Promise<void> {
  if (change.kind === "signed-out") return followSignOut(store, change.reason);

  const { authPhase, user } = store.getState();
  const isSameUser = authPhase === "authenticated" && (!user || user.id === change.user?.id);
  if (isSameUser) return continueSession(store, change);
  // of a session that this window has left
  if (change.kind === "refreshed") return;

  await followSignOut(store, "manual");
  await loadAllTexts();
  const { accessToken, refreshToken } = change;
  startSession(store, { accessToken, refreshToken, user: change.user as AccountUser | null });
  log.info("Signed in with another window:", change.user?.id);
}
