import { composerContent, forgetComposer, returnToComposer } from "#src/chat/runtime/composerState.ts";
import { listKeptDrafts } from "#src/services/keptDrafts.ts";
import { openWindowNumbers } from "#src/services/windowNumber.ts";
import { draftScopeKey, draftSpaceId, draftWindowNumber } from "#src/shell/conversationScopes.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";

/** New tasks that were begun in windows which are closed by now go on in this one. Called once, when it starts. */
export async function takeLeftNewTasks(): Promise<void> {
  const isOpen = await openWindowNumbers();
  const { scopes, rehomeScopeTabs } = useSpaceContextTabsStore.getState();
  const written = listKeptDrafts().map(({ id }) => id);
  for (const scopeKey of new Set([...written, ...Object.keys(scopes)])) {
    const spaceId = draftSpaceId(scopeKey);
    if (!spaceId || isOpen.has(draftWindowNumber(scopeKey))) continue;
    const { returned, ...message } = composerContent(scopeKey);
    for (const each of [...returned, message]) returnToComposer(draftScopeKey(spaceId), each);
    forgetComposer(scopeKey);
    rehomeScopeTabs(scopeKey, draftScopeKey(spaceId));
  }
}
