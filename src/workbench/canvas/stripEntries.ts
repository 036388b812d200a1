import { splitKeys } from "#src/shell/splits.ts";
import { splitOf, type TabScope } from "#src/shell/useSpaceContextTabsStore.ts";

/** The strip from left to right: a tab alone, or those that show side by side as one. */
export const stripEntries = (scope: TabScope): readonly (readonly string[])[] =>
  scope.order.flatMap((tabKey) => {
    const split = splitOf(scope, tabKey);
    if (!split) return [[tabKey]];
    const keys = splitKeys(split);
    return keys[0] === tabKey ? [keys] : [];
  });
