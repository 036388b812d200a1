import { CONTEXT_ITEM, RESOURCE_TYPES } from "#protocol/api/resource.ts";
import { text } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import { tellLists } from "./serverChanges.ts";

const log = createLogger("Visits");
/** How soon after a visit another one counts as the same: whoever steps through their tabs visits none anew. */
const SAME_VISIT_MS = 60_000;
const lastVisits = new Map<string, number>();

/** The tab has come into sight: "Recent" lists what it shows. */
export function recordResourceVisit({ tabKey, type, id, meta }: ContextTabItem): void {
  const isListed =
    type === "file" ? text(meta?.["resource_id"]) : (RESOURCE_TYPES as readonly string[]).includes(type);
  if (!isListed || Date.now() - (lastVisits.get(tabKey) ?? 0) < SAME_VISIT_MS) return;
  lastVisits.set(tabKey, Date.now());
  apiService
    .call(CONTEXT_ITEM.VISIT(id), { method: "POST" })
    .then(tellLists)
    // it may have gone, which its pane says
    .catch((error) => log.debug("a visit was not noted:", error));
}
