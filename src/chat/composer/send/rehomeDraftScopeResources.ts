import { moveComposer } from "#src/chat/runtime/composerState.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { chosenViewMode, useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";

/** A new task has become a conversation: everything that was laid out and written for it goes along. */
export function rehomeDraftScopeResources(from: string, to: string): void {
  moveComposer(from, to);
  useSpaceContextTabsStore.getState().rehomeScopeTabs(from, to);
  const state = useSpaceViewPrefsStore.getState();
  const { setTaskViewMode } = state;
  setTaskViewMode(to, chosenViewMode(state, from));
  setTaskViewMode(from, null);
}
