/*
 * Holds who is signed in, as one store put together from starting values and two groups of
 * actions. The port for the accounts is filled while this module loads, so its readers learn the
 * user's id without importing the store.
 */
import { create } from "zustand";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { sessionActions } from "./session/sessionActions.ts";
import { signInActions } from "./session/signInActions.ts";
import type { AuthState } from "./session/state.ts";

export type { LogoutReason } from "#src/services/api.ts";
export { setPreLogoutHook } from "./session/signOut.ts";
export type { AuthState } from "./session/state.ts";

/** Who is signed in to this window. */
export const useAuthStore = create<AuthState>()((setState, getState) => {
  // Both groups get the same pair of functions, so they read and write one state.
  const store = { setState, getState };
  return {
    authPhase: "restoring",
    user: null,
    accessToken: null,
    refreshToken: null,
    isLoading: false,
    error: null,
    logoutReason: null,
    ...signInActions(store),
    ...sessionActions(store),
  };
});

/** Whether somebody is signed in, for `useAuthStore(selectIsSignedIn)`. */
export const selectIsSignedIn = ({ authPhase }: AuthState): boolean => authPhase === "authenticated";

// Looked up at each call, so the answer follows every change of user; null while there is none.
fillAccountsPort({ userId: () => useAuthStore.getState().user?.id ?? null });
