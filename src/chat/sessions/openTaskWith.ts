import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer } from "#src/chat/runtime/composerState.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { openNewTask } from "./newTask.ts";

interface TaskBeginning {
  prompt: string;
  /** What it is about. */
  refs?: readonly ComposerContextRef[];
}

/**
 * A new task that begins with these words, for the person to change and send. What they had written for one already
 * stands before them. False while there is no workspace.
 */
export function openTaskWith({ prompt, refs = [] }: TaskBeginning): boolean {
  if (!openNewTask()) return false;
  const scopeKey = resolveSpaceTabScopeKey(useSpaceStore.getState().selectedSpace!.id);
  changeComposer(scopeKey, (content) => ({
    ...content,
    text: [content.text.trimEnd(), prompt].filter(Boolean).join("\n\n"),
  }));
  for (const ref of refs) addContextRef(scopeKey, ref);
  workbench().revealConversation(scopeKey);
  requestAnimationFrame(() => chatActions().focusComposer(null));
  return true;
}
