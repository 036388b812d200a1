import { moveComposer } from "#src/chat/runtime/composerState.ts";

/** A new task has become a conversation: everything that was laid out and written for it goes along. */
export function carryDraftScope(from: string, to: string): void {
  moveComposer(from, to);
}
