import { createLogger } from "#src/services/log.ts";

/**
 * The tab store alone decides which tab becomes active and in what order the others stand. A tab type that changes
 * this while its tab closes is found here, before two owners move the tabs under the person's hands.
 */

export interface ScopeSnapshot {
  activeKey: string | null;
  tabOrder: readonly string[];
}

export interface CloseFinding {
  /** "sourceSync": the type's own source had let go of the tab before the store did, which does no harm. */
  severity: "sourceSync" | "violation";
  reason: string;
  details: {
    type: string;
    tabKey: string;
    activeKeyBefore: string | null;
    activeKeyAfter: string | null;
    tabOrderBefore: readonly string[];
    tabOrderAfter: readonly string[];
  };
  handlerRemovedFromTabOrder: boolean;
}

interface ClosingTab {
  type: string;
  tabKey: string;
}

export function findBreach(
  { type, tabKey }: ClosingTab,
  before: ScopeSnapshot | undefined,
  after: ScopeSnapshot | undefined,
): CloseFinding | undefined {
  if (!before || !after) return undefined;
  const isActiveChanged = before.activeKey !== after.activeKey;
  const isOrderChanged = !isSameOrder(before.tabOrder, after.tabOrder);
  if (!isActiveChanged && !isOrderChanged) return undefined;

  const withoutSelf = before.tabOrder.filter((key) => key !== tabKey);
  const removedSelf = isOrderChanged && isSameOrder(withoutSelf, after.tabOrder);
  const isActiveBreach = isActiveChanged && before.activeKey !== tabKey;
  const isBreach = isActiveBreach || (isOrderChanged && !removedSelf);

  const orderReason = removedSelf ? "tabOrder(去除自身)" : "tabOrder";
  const breaches = [isActiveBreach && "activeKey", isOrderChanged && orderReason].filter(Boolean);
  return {
    severity: isBreach ? "violation" : "sourceSync",
    reason: isBreach ? breaches.join(" + ") : removedSelf ? orderReason : "activeKey(关闭 active tab)",
    details: {
      type,
      tabKey,
      activeKeyBefore: before.activeKey,
      activeKeyAfter: after.activeKey,
      tabOrderBefore: before.tabOrder,
      tabOrderAfter: after.tabOrder,
    },
    handlerRemovedFromTabOrder: removedSelf,
  };
}

export const isSameOrder = (one: readonly string[], other: readonly string[]) =>
  one === other || (one.length === other.length && one.every((key, index) => key === other[index]));

const log = createLogger("ContextRegistry");

/** Stops whoever develops a tab type; a person at work keeps working. */
export function reportBreach({ type, tabKey }: ClosingTab, { reason, details }: CloseFinding): void {
  const message =
    `handler.onClose 违反契约（修改了 ${reason}）: type=${type} tabKey=${tabKey}\n` +
    "onClose 只能清理自己的资源，不得修改 activeKey / tabOrder（详见 ContextTypeHandler.onClose 文档）";
  if (import.meta.env.DEV) throw Object.assign(new Error(`[ContextRegistry] ${message}`), { details });
  log.warn(message, details);
}
