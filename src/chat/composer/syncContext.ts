/*
 * Turns the open tabs and the current space into a context and passes it on twice: to the
 * session's controller at once, and to the server through a queue keyed by session. A fingerprint
 * of the last context that was written, held in the chat store, spares the server a repeated one.
 * When the write fails, the fingerprint is cleared and a warning is logged instead of an error
 * being thrown.
 */
import { CHAT, type SessionContextPayload } from "#protocol/api/chat.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { useSharedSessionAccessStore } from "#src/chat/runtime/sharedSessionAccess.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { keyedQueue } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { contextRegistry, type ContextTabItem } from "#src/shell/contextRegistry.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";
import type { TabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { validateAppMeta } from "./references/appMeta.ts";

/** Tells a conversation's agent where the person is. Never fails: without it the agent only knows less. */

const log = createLogger("ChatContext");
const writes = keyedQueue();

export async function syncContext(sessionId: string, spaceId: string, tabs: TabScope): Promise<void> {
  // Taken once, before any waiting, so the controller and the server get the same state even if
  // tabs change meanwhile.
  const context = contextAt(spaceId, tabs);
  // Comes before the check of the role, so a grantee's controller gets the context although the
  // server doesn't.
  getSessionController(sessionId).pushContext({ ...context });
  // others read it of their own conversations
  if (useSharedSessionAccessStore.getState().bySessionId[sessionId]?.role === "grantee") return;
  await writes(sessionId, () => write(sessionId, context));
}

/** The last one that arrived counts, so that a way back is written, too. */
async function write(sessionId: string, context: SessionContextPayload): Promise<void> {
  // Comparable as text because contextAt adds the fields in a fixed order.
  const fingerprint = JSON.stringify(context);
  // Read when the write runs, not when it is queued, so it reflects the writes that finished
  // before. For tabs A, B and A again, the last A is compared with B and therefore sent.
  const { lastContextSyncFingerprintBySessionId: written, setContextFingerprint } = useChatStore.getState();
  if (written[sessionId] === fingerprint) return;
  try {
    await apiService.call(CHAT.PUT_CONTEXT(sessionId), { method: "PUT", body: context });
    setContextFingerprint(sessionId, fingerprint);
  } catch (error) {
    // After a failure it is unknown what the server holds, so the next context is written even if
    // it equals an earlier one.
    setContextFingerprint(sessionId, null);
    log.warn("the server doesn't know where the person is", sessionId.slice(0, 8), error);
  }
}

function contextAt(spaceId: string, { order, items, activeKey }: TabScope): SessionContextPayload {
  // A space that isn't in the store counts as no project, and its id goes into current_space_id.
  // Exactly one of the two ids is set.
  const isProject = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId)?.type === "team_space";
  const active = activeKey ? items[activeKey] : undefined;
  // What the tab tells of itself is spread first, so that the fixed fields below win over any of
  // the same name.
  return {
    ...(active && appMetaOf(active)),
    current_space_id: isProject ? null : spaceId,
    current_project_id: isProject ? spaceId : null,
    current_app_type: active?.type ?? null,
    userTimeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    open_tabs: order.flatMap((key) => {
      // A key in the order without an item is skipped. is_unsaved appears only when true, which
      // keeps it out of the fingerprint otherwise.
      const tab = items[key];
      if (!tab) return [];
      const { type, id, title } = tab;
      return [{ type, id, title, is_active: key === activeKey, ...(isUnsaved(key) && { is_unsaved: true }) }];
    }),
  };
}

/** What the tab tells of itself, unless that is more than an agent should hear with every step. */
function appMetaOf(tab: ContextTabItem): Record<string, unknown> | undefined {
  // A resolve function takes precedence over the two field names. A type with none of the three
  // yields an empty object.
  const { idField, titleField, resolve } = contextRegistry.getAppMeta(tab.type) ?? {};
  const meta = resolve
    ? resolve(tab)
    : { ...(idField && { [idField]: tab.id }), ...(titleField && { [titleField]: tab.title }) };
  // A rejected description costs only these extra fields; the tab still appears in open_tabs with
  // its type, id and title.
  try {
    validateAppMeta(meta);
    return meta;
  } catch (error) {
    log.warn("the agent isn't told of a tab", tab.type, error);
    return undefined;
  }
}
