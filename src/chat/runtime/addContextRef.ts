import { changeComposer } from "./composerState.ts";
import type { ComposerContextRef } from "./types.ts";

/** Points the agent to something with the next message; once only, however often it is added. */
export function addContextRef(scopeKey: string, ref: ComposerContextRef): void {
  changeComposer(scopeKey, (content) => ({
    ...content,
    contextRefs: [...content.contextRefs.filter(({ id }) => id !== ref.id), ref],
  }));
}
