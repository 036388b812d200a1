/**
 * Who may change the active tab. The person always may; a late answer may not undo what the person has chosen
 * meanwhile, and a source that is only in step with the tabs takes nobody away from theirs.
 */

export type ActiveKeyWriter =
  | "user"
  /** The end of something that began earlier, as a page that has loaded. */
  | "async_completion"
  | "restore"
  | "source_sync"
  | "fallback"
  | "self_heal";

/** The last decision about a scope's active tab. */
export interface NavigationIntent {
  writer: ActiveKeyWriter;
  /** The tab to show; nothing stands for the scope's home. */
  targetKey: string | null;
  /** Grows with every decision that makes pending answers stale. */
  revision: number;
}

interface Change {
  writer: ActiveKeyWriter;
  currentActive: string | null;
  nextActive: string | null;
  intent?: NavigationIntent;
  /** The revision when the writer's work began. */
  expectedRevision?: number;
  /** Whether the current tab stands in the order and has its item, or there is none. */
  currentActiveStructurallyValid: boolean;
}

interface Verdict {
  allow: boolean;
  reason: string;
  bumpRevision: boolean;
}

export function arbitrateActiveKeyChange(change: Change): Verdict {
  const { writer, currentActive, nextActive, intent, expectedRevision } = change;
  const isValid = change.currentActiveStructurallyValid;
  if (currentActive === nextActive) return allowed("noop-same-active");

  switch (writer) {
    case "user":
      return { ...allowed("user-intent"), bumpRevision: true };
    case "async_completion":
      return expectedRevision !== undefined && intent && intent.revision !== expectedRevision
        ? refused("async-stale-revision")
        : allowed("async-still-current");
    case "restore":
    case "source_sync":
      if (!isValid) return allowed(`${writer}-repair-invalid-active`);
      // the browser moves between its own pages
      if (isWebPage(currentActive) && isWebPage(nextActive)) return allowed(`${writer}-browser-view-follow`);
      return intent?.writer === "user" && intent.targetKey === currentActive
        ? refused(`${writer}-blocked-by-user-intent`)
        : allowed(`${writer}-structure-reconcile`);
    case "fallback":
      return isValid ? refused("fallback-blocked-valid-active") : allowed("fallback-invalid-active");
    case "self_heal":
      return isValid ? refused("self-heal-keep-user-target") : allowed("self-heal-invalid-active");
    default:
      return refused("unknown-writer");
  }
}

const allowed = (reason: string): Verdict => ({ allow: true, reason, bumpRevision: false });
const refused = (reason: string): Verdict => ({ allow: false, reason, bumpRevision: false });
const isWebPage = (tabKey: string | null) => tabKey?.startsWith("kivweb:") ?? false;
