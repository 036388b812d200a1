import type { ChatSession } from "#protocol/api/chat.ts";
import { inSessionOrder } from "#src/chat/runtime/sessionOrder.ts";
import { cx } from "#src/ui/className.ts";

export interface ForkIndex {
  /** All forks that lead to a session, also by way of other forks. */
  childrenByParentId: ReadonlyMap<string, readonly ChatSession[]>;
  nestedChildIds: ReadonlySet<string>;
}

/** Forks stand below the session that their chain began with, as far as it is known. */
export function groupForkedSessions(sessions: readonly ChatSession[]): ForkIndex {
  const forks = sessions.filter(({ forked_from_id: from }) => from);
  if (forks.length === 0) return NO_FORKS;
  const known = new Map(sessions.map((session) => [session.id, session]));
  const rootOf = (session: ChatSession): string => {
    const visited = new Set<string>();
    let current = session;
    while (!visited.has(current.id)) {
      visited.add(current.id);
      const parent = known.get(current.forked_from_id ?? "");
      if (!parent) break;
      current = parent;
    }
    return current.id;
  };
  const nested = forks.filter((fork) => rootOf(fork) !== fork.id);
  const groups = Map.groupBy(nested, rootOf);
  return {
    childrenByParentId: new Map([...groups].map(([id, children]) => [id, inSessionOrder(children)])),
    nestedChildIds: new Set(nested.map(({ id }) => id)),
  };
}

const NO_FORKS: ForkIndex = { childrenByParentId: new Map(), nestedChildIds: new Set() };

/** Under which it is kept that a session's forks are folded away. */
export const forkBranchKey = (sessionId: string): string => `forks:${sessionId}`;

const LINES = { fill: "none", stroke: "currentColor", strokeWidth: 1.25, "aria-hidden": true } as const;

export const ForkBranchIcon = ({ className }: { className?: string }) => (
  <svg viewBox="0 0 16 16" {...LINES} className={cx("size-4", className)}>
    <rect x="2.5" y="6.5" width="3" height="3" rx="0.75" />
    <rect x="11" y="2.5" width="3" height="3" rx="0.75" />
    <rect x="11" y="10.5" width="3" height="3" rx="0.75" />
    <path d="M1 8h1.5M5.5 8H8M8 8V4h3M8 8v4h3" />
  </svg>
);

/** Leads from the session above to its fork. */
export const ForkConnectorGlyph = () => (
  <svg
    viewBox="0 0 16 16"
    {...LINES}
    strokeLinecap="square"
    className="pointer-events-none absolute top-1.5 left-2 size-4 text-faint"
  >
    <path d="M8 0v8h8" />
  </svg>
);
