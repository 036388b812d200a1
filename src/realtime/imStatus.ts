import { create } from "zustand";
import { changeOnly } from "#src/services/changeOnly.ts";

export type IMConnectionStatus = "connecting" | "connected" | "disconnected";

interface IMStatusState {
  status: IMConnectionStatus;
  /** Whether the server refuses the token, and there is no other one yet. */
  isSignInExpired: boolean;
}

/** The messaging connection as it is now. */
export const useIMStatusStore = create<IMStatusState>()(() => ({
  status: "disconnected",
  isSignInExpired: false,
}));

export const setIMStatus = (patch: Partial<IMStatusState>): void =>
  useIMStatusStore.setState((state) => changeOnly(state, patch));
