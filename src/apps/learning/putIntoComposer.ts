import { addPreset } from "#src/chat/runtime/addPreset.ts";
import type { PresetActivation } from "#src/chat/runtime/presets.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { isDraftScopeKey, scopeSessionId } from "#src/shell/conversationScopes.ts";
import { openTab } from "#src/shell/openTab.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";

/**
 * Puts a form where the person can send it. A tab that stands beside no conversation goes along into a new task; false
 * while there is no workspace for one.
 */
export function putIntoComposer(scopeKey: string, tabType: string, preset: PresetActivation): boolean {
  if (isDraftScopeKey(scopeKey) || scopeSessionId(scopeKey)) {
    addPreset(scopeKey, preset);
    workbench().revealConversation(scopeKey);
    return true;
  }
  if (!openTaskWith({ preset })) return false;
  openTab(resolveSpaceTabScopeKey(useSpaceStore.getState().selectedSpace!.id), {
    type: tabType,
    id: tabType,
  });
  return true;
}
