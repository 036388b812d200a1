import { resolveWorkFolder } from "#src/opening/workFolder.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import type { TerminalSessionEntry } from "./readSessions.ts";
import { newSessionId } from "./sessionIds.ts";
import { defaultTerminalTitle, useTerminalSessionsStore } from "./useTerminalSessionsStore.ts";

interface TerminalTabRequest {
  spaceId?: string | null;
  /** The scope of the terminal's tab. */
  storageKey: string;
  title?: string;
  source?: TerminalSessionEntry["source"];
  cwd?: string;
}

/** The message of the failure when the workspace lies on another device. */
export const NOT_ON_THIS_DEVICE = "TERMINAL_NOT_ON_CONTROL_DEVICE";

/** Opens a new terminal in the workspace's folder, which must lie on this device. */
export function createTerminalSessionTab({
  spaceId,
  storageKey,
  title = freeTitle(storageKey),
  source = "user",
  cwd,
}: TerminalTabRequest): { sessionId: string; tabKey: string; title: string } {
  const sessionId = newSessionId(spaceId || "desktop");
  const isOfConversation = storageKey.startsWith("conversation:");
  const space = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);
  if (isOfConversation && space?.type === "workspace" && resolveRunLocation({ spaceId }) !== "local")
    throw new Error(NOT_ON_THIS_DEVICE);
  const folder = cwd ?? (isOfConversation ? resolveWorkFolder(spaceId ?? null, storageKey) : undefined);
  const executionSpaceId = (isOfConversation && spaceId) || undefined;
  useTerminalSessionsStore
    .getState()
    .addSpaceSession(storageKey, sessionId, title, source, folder, executionSpaceId);
  return { sessionId, tabKey: openTerminalTab(storageKey, sessionId, { title }), title };
}

/** A free title: terminals that stand beside each other are told apart by a number. */
function freeTitle(scopeKey: string): string {
  const taken = new Set(Object.values(tabScope(scopeKey).items).map(({ title }) => title));
  const first = defaultTerminalTitle();
  let title = first;
  for (let number = 2; taken.has(title); number++) title = `${first} ${number}`;
  return title;
}

/** Opens a terminal, and answers its tab's key. */
export function openTerminalTab(
  scopeKey: string,
  sessionId: string,
  { title }: { title?: string } = {},
): string {
  const entry = useTerminalSessionsStore.getState().getSessionEntry(sessionId)?.session;
  const { createdAt, source = "user", status = "active", cwd } = entry ?? {};
  openTab(scopeKey, {
    type: "terminal",
    id: sessionId,
    title: entry?.title || title || defaultTerminalTitle(),
    meta: { createdAt, source, status, cwd },
  });
  return contextRegistry.buildTabKey("terminal", sessionId);
}
