/*
 * Sets up the shared gateway with a stubbed `WebSocket`, fake timers and a signed-in account, and
 * hands back the server with ways to switch organisation and close.
 */
import { vi } from "vitest";
import { accounts, type AccountsPort, fillAccountsPort } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { getGateway } from "../gateway.ts";
import { FakeGateway, socketsOf } from "./fakeGateway.ts";

const SOMEBODY: AccountsPort = {
  ...accounts(),
  userId: () => "user-1",
  deviceId: () => "device-1",
  organizationId: () => "org-1",
};

/** Opens a window for tests in which somebody is signed in, connected to a server that the test plays. */
export async function openTestWindow() {
  vi.useFakeTimers();
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  const server = new FakeGateway();
  vi.stubGlobal("WebSocket", socketsOf(server));
  // Token and account are in place before `connect`, so that the sign-in can find them.
  apiService.setAuthToken("token-1");
  fillAccountsPort(SOMEBODY);
  await getGateway().connect();
  return {
    server,
    enterOrganization: (organizationId: string | null) =>
      fillAccountsPort({ ...SOMEBODY, organizationId: () => organizationId }),
    // The reset runs first, while the stubbed socket and fake timers are still there to receive
    // its effects.
    async close() {
      await runAllResetActions("logout");
      vi.unstubAllGlobals();
      vi.useRealTimers();
    },
  };
}
