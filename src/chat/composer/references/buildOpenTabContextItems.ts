import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { type NamedSpace, refOfTab } from "#src/opening/injectContext.ts";
import type { TabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** What stands open beside the conversation and an agent can be pointed to, the one in sight first. */
export function buildOpenTabContextItems(
  { activeKey, order, items }: Pick<TabScope, "activeKey" | "order" | "items">,
  space: NamedSpace,
): ComposerContextRef[] {
  const keys = [...(activeKey ? [activeKey] : []), ...order.filter((key) => key !== activeKey)];
  const refs = keys.flatMap((tabKey) => (items[tabKey] && refOfTab(items[tabKey], space)) ?? []);
  return [...new Map(refs.map((ref) => [ref.id, ref])).values()];
}
