/*
 * Follows one document through the services store, from a lost connection to saving by requests
 * and back, and checks the summary after each step. The translator is replaced by one that returns
 * its key.
 */
import { expect, test } from "vitest";
import {
  describeCollabService,
  reportCollabFallback,
  reportCollabService,
  summarizeCollabServices,
  useCollabServicesStore,
} from "./collabServices.ts";
import { CollabConnectionStatus, CollabStatus } from "./collabStatus.ts";

test("a document that is saved by requests is no lost connection, until that is over", () => {
  const worst = () =>
    summarizeCollabServices(useCollabServicesStore.getState(), ((key: string) => key) as never);
  const lost = { status: CollabStatus.DISCONNECTED, connectionStatus: CollabConnectionStatus.RECONNECTING };
  reportCollabService("plan", describeCollabService(lost));
  // The fallback replaces the service of the same key before the worst is picked, so a warning
  // wins over the more severe lost connection.
  reportCollabFallback("plan", "common:ws.serviceCollabFallback");
  expect(worst()).toEqual({ tone: "warning", detail: "common:ws.serviceCollabFallback" });
  // The service was kept underneath all the while and shows again.
  reportCollabFallback("plan", null);
  expect(worst()).toEqual({ tone: "destructive", detail: "common:collab.statusDisconnected" });
  reportCollabService("plan", null);
  expect(worst()).toBeNull();
});
