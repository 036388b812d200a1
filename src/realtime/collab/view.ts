import type { CollabProvider } from "./provider.ts";
import { type CollabLease, acquireSharedCollabProvider } from "./registry.ts";
import type { CollabProviderOptions, CollabProviderState } from "./state.ts";

/** One view's share of whichever document it shows, for React to follow. */
export class CollabView {
  private shown: { key: string; lease: CollabLease } | undefined;
  private readonly listeners = new Set<() => void>();

  /** Answers the function that lets go of the document again. */
  show(key: string, options: CollabProviderOptions): () => void {
    const lease = acquireSharedCollabProvider(key, options);
    const unfollow = lease.provider.subscribe(this.announce);
    this.shown = { key, lease };
    this.announce();
    return () => {
      unfollow();
      lease.release();
      this.shown = undefined;
      this.announce();
    };
  }

  update(options: CollabProviderOptions): void {
    this.shown?.lease.update(options);
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Nothing while the view still holds another document than the one asked for. */
  providerOf(key: string | null): CollabProvider | null {
    return this.shown && this.shown.key === key ? this.shown.lease.provider : null;
  }

  stateOf(key: string | null): CollabProviderState | null {
    return this.providerOf(key)?.getState() ?? null;
  }

  private announce = (): void => {
    for (const listener of this.listeners) listener();
  };
}
