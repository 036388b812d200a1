import { registerResetAction } from "#src/services/resets.ts";

/**
 * A list that the server began to write before something in it changed here would undo that change: whoever asks for
 * one takes the number first, and asks again if it has risen.
 */
let changes = 0;

export function noteListChange(): void {
  changes++;
}

registerResetAction("session-list-changes", "organizationLost", noteListChange);
registerResetAction("session-list-changes", "spaceGone", noteListChange);

export function watchLists(): () => boolean {
  const before = changes;
  return () => changes === before;
}
