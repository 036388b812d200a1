import type { PageScriptCall } from "#protocol/host/nimlets.ts";
import { norvane } from "#src/bridge/host.ts";
import { answerNimlet } from "./answerNimlet.ts";
import { loadInstances, noteEvent } from "./instances.ts";

const noted = new Set<string>();

/** A script may speak before this window has heard of its Nimlet. */
export async function answerPageScript({ instanceId, viewId, spaceId, call, url }: PageScriptCall) {
  if (call) {
    if (spaceId) await loadInstances(spaceId);
    return norvane()?.nimlets?.tell?.({ instanceId, viewId, word: await answerNimlet(instanceId, call) });
  }
  // where it works, once for each start of this window
  const site = URL.parse(url)?.host ?? "";
  const key = `${instanceId} ${site}`;
  if (!noted.has(key))
    noteEvent({ extension_id: instanceId, event_type: "page", status: "done", detail: site });
  noted.add(key);
}
