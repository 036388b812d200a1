import { addPreset } from "#src/chat/runtime/addPreset.ts";
import { addContextRef } from "#src/chat/runtime/addContextRef.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer } from "#src/chat/runtime/composerState.ts";
import type { ExpertSelection } from "#src/chat/runtime/experts.ts";
import type { PresetActivation } from "#src/chat/runtime/presets.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { openNewTask } from "./newTask.ts";
import { useDraftMessageStore } from "./useDraftMessageStore.ts";

interface TaskBeginning {
  prompt?: string;
  /** The things that the task is about. */
  refs?: readonly ComposerContextRef[];
  /** A form that says what is wanted. */
  preset?: PresetActivation;
  /** The agent that shall do the task. */
  agent?: Agent;
  /** The expert as whom the agent works. */
  expert?: ExpertSelection;
}

/**
 * A new task that begins with these words, for the person to change and send. What they had written for one already
 * stands before them. False while there is no workspace.
 */
export function openTaskWith({ prompt, refs = [], preset, agent, expert }: TaskBeginning): boolean {
  if (!openNewTask()) return false;
  const scopeKey = resolveSpaceTabScopeKey(useSpaceStore.getState().selectedSpace!.id);
  if (agent) {
    useDraftMessageStore.getState().changeDraftMessage(scopeKey, { agentId: agent.id });
    useAgentStore.getState().selectAgent(agent);
  }
  // it asks for something to be done, also of an agent that mostly plans or answers
  const { draftMessages, changeDraftMessage } = useDraftMessageStore.getState();
  if ((prompt || preset) && !draftMessages[scopeKey]?.mode) changeDraftMessage(scopeKey, { mode: "agent" });
  if (prompt)
    changeComposer(scopeKey, (content) => ({
      ...content,
      text: [content.text.trimEnd(), prompt].filter(Boolean).join("\n\n"),
    }));
  if (expert) changeComposer(scopeKey, { expert });
  if (preset) addPreset(scopeKey, preset);
  for (const ref of refs) addContextRef(scopeKey, ref);
  workbench().revealConversation(scopeKey);
  requestAnimationFrame(() => chatActions().focusComposer(null));
  return true;
}
