/*
 * Joins two sources of references into one list, open tabs before further mentions, and drops
 * those the composer already holds. Each source is read through a hook, so the list follows
 * changes in tabs, choices or the space's name.
 */
import { useMemo } from "react";
import { useComposerContent } from "#src/chat/runtime/composerState.ts";
import { useFurtherMentions } from "#src/chat/runtime/useFurtherMentions.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { buildOpenTabContextItems } from "./buildOpenTabContextItems.ts";

/** What the agent can be pointed to, and isn't yet: all that stands open beside the conversation, then what rooms know. */
export function useMentionable(scopeKey: string, spaceId: string): readonly ComposerContextRef[] {
  const tabs = useTabScope(scopeKey);
  const chosen = useComposerContent(scopeKey, (content) => content.contextRefs);
  // Undefined while no space with this id is in the store.
  const spaceName = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.name);
  const further = useFurtherMentions();
  // A reference counts as chosen by its id alone, whatever its label or meta.
  return useMemo(
    () =>
      [
        ...buildOpenTabContextItems(tabs, { id: spaceId, name: spaceName }),
        ...Object.values(further).flat(),
      ].filter(({ id }) => !chosen.some((ref) => ref.id === id)),
    [tabs, chosen, spaceId, spaceName, further],
  );
}
