import { isHostAway, norvane, onHostBack } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { createLogger } from "#src/services/log.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import type { WorkbenchRequest, WorkbenchResult } from "#protocol/host/workbench.ts";

const log = createLogger("AgentRequests");

/** Called once, when the window starts: from then on agents reach the tabs of its conversations. */
export function start(): void {
  norvane()?.workbench?.onRequest?.((request) => void answer(request));
  let told: string | null | undefined;
  const tell = () => {
    told = shownSession();
    norvane()
      ?.workbench?.use?.(told)
      // a host that went away is told when it is back
      .catch((error) => isHostAway() || log.warn("the host doesn't know what this window shows:", error));
  };
  const tellChange = () => shownSession() !== told && tell();
  useSpaceStore.subscribe(tellChange);
  useChatStore.subscribe(tellChange);
  window.addEventListener("focus", tell);
  onHostBack(tell);
  tell();
}

function shownSession(): string | null {
  const spaceId = useSpaceStore.getState().selectedSpace?.id;
  return (spaceId && useChatStore.getState().currentSessionIdBySpaceId[spaceId]) || null;
}

async function answer(request: WorkbenchRequest): Promise<void> {
  const loading = loadAgain(() => import("./carryOut.ts"));
  const result = await loading
    .then(({ carryOut }) => carryOut(request))
    .catch((error): WorkbenchResult => {
      log.warn(`${request.action}:`, error);
      return { success: false, error: messageOf(error) };
    });
  await norvane()?.workbench?.answer?.(request.requestId, result);
}
