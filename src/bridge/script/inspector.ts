import type { DevInspector, InspectedIpcCall } from "#protocol/host/bridge.ts";
import type { HttpCallNotice } from "#protocol/host/http.ts";
import type { HostConnection } from "./connection.ts";
import { createListeners } from "./listeners.ts";

/** Lets a developer watch the calls of a page. Released builds have none: calls carry what people work on. */
export function createInspector(isEnabled: boolean, connection: Pick<HostConnection, "listen">) {
  const ipcCalls = createListeners<InspectedIpcCall>("devInspector");
  const devInspector: DevInspector = {
    subscribeIpcCalls: ipcCalls.add,
    subscribeHttpCalls: (listener) =>
      connection.listen("http:call", (notice) => listener(notice as HttpCallNotice)),
  };
  return {
    devInspector: isEnabled ? devInspector : null,
    inspect: isEnabled ? (call: InspectedIpcCall) => ipcCalls.tell(call) : undefined,
  };
}
