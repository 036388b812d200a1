import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import type { TabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** What stands open beside the conversation and an agent can be pointed to, the one in sight first. */
export function openTabRefs(
  { activeKey, order, items }: Pick<TabScope, "activeKey" | "order" | "items">,
  space: { id: string; name?: string | undefined },
): ComposerContextRef[] {
  const keys = [...(activeKey ? [activeKey] : []), ...order.filter((key) => key !== activeKey)];
  const refs = keys.flatMap((tabKey): ComposerContextRef[] => {
    const tab = items[tabKey];
    const attachment = tab && contextRegistry.buildContextAttachment(tab);
    if (!attachment) return [];
    const { refType, ...reference } = attachment;
    return [
      {
        id: `${refType}:${reference.resourceId}`,
        type: refType,
        spaceId: space.id,
        ...(space.name && { spaceName: space.name }),
        tabType: tab.type,
        ...reference,
      },
    ];
  });
  return [...new Map(refs.map((ref) => [ref.id, ref])).values()];
}
