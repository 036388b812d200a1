import { useMemo } from "react";
import { useComposerContent } from "#src/chat/runtime/composerState.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { openTabRefs } from "./openTabRefs.ts";

/** What the agent can be pointed to of all that stands open beside the conversation, and isn't yet. */
export function useMentionable(scopeKey: string, spaceId: string): readonly ComposerContextRef[] {
  const tabs = useTabScope(scopeKey);
  const chosen = useComposerContent(scopeKey, (content) => content.contextRefs);
  const spaceName = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.name);
  return useMemo(
    () =>
      openTabRefs(tabs, { id: spaceId, name: spaceName }).filter(
        ({ id }) => !chosen.some((ref) => ref.id === id),
      ),
    [tabs, chosen, spaceId, spaceName],
  );
}
