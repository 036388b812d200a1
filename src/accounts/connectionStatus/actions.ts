import { getGateway } from "#src/realtime/gateway.ts";
import { reconnectCentrifugo } from "#src/realtime/imClient.ts";
import { apiService } from "#src/services/api.ts";
import { withTimeout } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { useAuthStore } from "../authStore.ts";
import { ORGANIZATION_CHECK_MS } from "./constants.ts";
import { checkOrganizationBeforeManualReconnect } from "./organizationCheck.ts";

/** Reconnects for the user who doesn't want to wait for the next attempt. */
export async function reconnectByHand(): Promise<void> {
  const check = checkOrganizationBeforeManualReconnect({ recoverOnRefreshFailure: true });
  if (await withTimeout(check, ORGANIZATION_CHECK_MS, false)) return;
  const gateway = getGateway();
  // an attempt under way may be the one that hangs
  await connectAll(async () => gateway.isConnected() || gateway.forceReconnect());
}

/** Renews the sign-in; true when the window is signed in again. */
export async function renewSignIn(): Promise<boolean> {
  if (!(await apiService.tryRefreshTokens())) return false;
  await connectAll(() => getGateway().forceReconnect());
  return true;
}

export const signInAgain = (): Promise<void> => useAuthStore.getState().logout("token_expired");

async function connectAll(connectGateway: () => Promise<boolean>): Promise<void> {
  const results = await Promise.allSettled([connectGateway(), reconnectCentrifugo()]);
  const hasFailed = results.some((result) => result.status === "rejected" || result.value === false);
  if (hasFailed)
    toast.error(i18n.t("common:ws.reconnectFailed", "重连失败，请稍后重试"), { id: "reconnect" });
}
