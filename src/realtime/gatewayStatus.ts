import { create } from "zustand";
import type { GatewayStatus } from "./gateway/types.ts";

interface GatewayStatusState {
  status: GatewayStatus;
  /** The organisations in which the server knows this user; null before it has said so. */
  organizationIds: readonly string[] | null;
}

/** The gateway connection as it is now. */
export const useGatewayStatusStore = create<GatewayStatusState>()(() => ({
  status: "idle",
  organizationIds: null,
}));
