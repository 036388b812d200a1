/**
 * What happened in the backend, for whoever tells the windows about it. Routes publish; the gateway and the
 * IM server listen. Nothing here is kept: the listeners keep what must be caught up on.
 */
export interface BackendEvent {
  /** Message type on the wire, such as "organization.updated". */
  type: string;
  payload: Record<string, unknown>;
  /** Exactly one of these says who hears it. */
  audience:
    | { userId: string }
    | { userIds: readonly string[] }
    | { organizationId: string }
    | { topic: string };
  /** The organisation that the event concerns, shown in the envelope. */
  organizationId?: string;
  /** What else the event concerns, shown in the envelope. */
  about?: { thread_id?: string; session_id?: string; table_id?: string };
  /** Whether the event is told to those who hear it now and kept for nobody, as where the next one says it all anew. */
  isPassing?: boolean;
}

/** The people for whom an event is, where it isn't for a topic. */
export function peopleOf(
  audience: Exclude<BackendEvent["audience"], { topic: string }>,
  membersOf: (organizationId: string) => string[],
): readonly string[] {
  if ("userId" in audience) return [audience.userId];
  return "userIds" in audience ? audience.userIds : membersOf(audience.organizationId);
}

type Listener = (event: BackendEvent) => void;

export function createEvents() {
  const listeners = new Set<Listener>();
  return {
    publish(event: BackendEvent) {
      for (const listener of listeners) listener(event);
    },
    subscribe(listener: Listener): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

export type BackendEvents = ReturnType<typeof createEvents>;
