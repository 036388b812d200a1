import type { LucideIcon } from "lucide-react";
import type { TextKey } from "#src/locales/textKey.ts";
import type { Preloadable } from "#src/ui/preloadable.tsx";

/** A part of the window of its own, with a button in the rail, beside the tasks. */
export interface Domain {
  /** The domain's id, as in `useMainNavStore.currentTab`. */
  id: string;
  /** The lowest stands first, below the tasks. */
  order: number;
  icon: LucideIcon;
  label: TextKey;
  /**
   * Draws all to the right of the rail. Its code loads when it is opened first. From then on it stays, and what it shows
   * keeps its state: out of sight it draws nothing that takes room.
   */
  Page: Preloadable<{ isInSight: boolean }>;
  /** How many messages there wait to be read. Counted in the rail, also before the page has loaded. */
  useUnread?: () => number;
  /** How many invitations to join something there wait for an answer. Counted as well. */
  useInvited?: () => number;
  /** How many agents there can't go on without the person. Counted as well. */
  useWaiting?: () => number;
  /** Where in the page the person is. Without it, the page is a single place for the way back and forth. */
  place?: DomainPlace;
  /** Whether tabs of this scope stand there: whoever opens one is taken to the domain. */
  holdsScope?: (tabScopeKey: string) => boolean;
}

interface DomainPlace {
  /** Where the person is in the room, as something that can be written as JSON. */
  current(): unknown;
  subscribe(listener: () => void): () => void;
  isThere(place: unknown): boolean;
  goTo(place: unknown): void;
}

const domains: Domain[] = [];

/** Called in the room's `start.ts`. */
export function registerDomain(domain: Domain): void {
  domains.push(domain);
  domains.sort((one, other) => one.order - other.order);
}

export const registeredDomains = (): readonly Domain[] => domains;
