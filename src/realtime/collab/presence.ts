import { cssColor } from "#protocol/slides/cssColor.ts";
import type { HocuspocusProvider } from "@hocuspocus/provider";
import { AWARENESS_STALE_MS, HEARTBEAT_MS } from "./constants.ts";

/** A person as the others in the document see them. */
export interface CollabUser {
  id: string;
  name: string;
  color: string;
  avatar?: string | undefined;
  type?: string | undefined;
}

/** Somebody else in the document. Where they are in it (`cursor`, `playhead`) is the editor's own language. */
export interface CollabPeer {
  user: CollabUser;
  clientId: number;
  cursor?: unknown;
  playhead?: unknown;
  selectedNodes?: unknown[];
  /** When the person was last active, in milliseconds since the epoch. */
  lastActive?: number | undefined;
}

export type AwarenessState = { clientId: number; [field: string]: unknown };

/**
 * Tells by this computer's clock when each of the others was last active: theirs may be minutes off, and would make them
 * look as if they had long left.
 */
export function createActivityLog() {
  let seen = new Map<number, { told: unknown; at: number }>();
  return (states: readonly AwarenessState[], now = Date.now()): AwarenessState[] => {
    const before = seen;
    seen = new Map();
    return states.map((state) => {
      const { clientId, lastActive: told } = state;
      if (typeof told !== "number") return state;
      const known = before.get(clientId);
      const at = known?.told === told ? known.at : now;
      seen.set(clientId, { told, at });
      return { ...state, lastActive: at };
    });
  };
}

/** The people in a document, one peer each: of several windows, the one used last. */
export function parseAwarenessStates(
  states: readonly AwarenessState[],
  ownClientId: number,
  now = Date.now(),
): CollabPeer[] {
  const peers = new Map<string, CollabPeer>();
  for (const state of states) {
    const peer = state.clientId === ownClientId ? undefined : toPeer(state);
    if (!peer || (peer.lastActive !== undefined && now - peer.lastActive > AWARENESS_STALE_MS)) continue;
    const known = peers.get(peer.user.id);
    if (!known || (peer.lastActive ?? 0) > (known.lastActive ?? 0)) peers.set(peer.user.id, peer);
  }
  return [...peers.values()];
}

function toPeer({
  clientId,
  user,
  cursor,
  playhead,
  selectedNodes,
  lastActive,
}: AwarenessState): CollabPeer | undefined {
  if (!(user as Partial<CollabUser> | null | undefined)?.id) return undefined;
  return {
    // it goes into styles, and could load something there
    user: { ...(user as CollabUser), color: cssColor((user as CollabUser).color) ?? "" },
    clientId,
    cursor,
    playhead,
    ...(Array.isArray(selectedNodes) && { selectedNodes }),
    lastActive: typeof lastActive === "number" ? lastActive : undefined,
  };
}

/** Changes when people come, go, look different or select something else, not when they only move about. */
export function computePeersFingerprint(peers: readonly CollabPeer[]): string {
  const lines = peers.map(({ user, selectedNodes }) => {
    const { id, name, color, avatar = "", type = "" } = user;
    const selection = selectedNodes ? JSON.stringify(selectedNodes) : "";
    return `${[id, name, color, avatar, type].join(":")}|${selection}`;
  });
  return lines.sort().join("\n");
}

/** What this window tells the others about its user. It outlives the connection, and shows again on the next. */
export class OwnPresence {
  private readonly fields = new Map<string, unknown>();
  private provider: HocuspocusProvider | undefined;
  private heartbeat: ReturnType<typeof setInterval> | undefined;
  private clock = 0;

  constructor(user: CollabUser) {
    this.fields.set("user", user);
  }

  showOn(provider: HocuspocusProvider): void {
    this.provider = provider;
    // everybody counts the changes of a presence, and ignores one that seems to start over
    provider.awareness?.meta.set(provider.document.clientID, { clock: this.clock, lastUpdated: Date.now() });
    for (const [field, value] of this.fields) provider.setAwarenessField(field, value);
    this.markActive();
  }

  hide(): void {
    this.stopHeartbeat();
    const { awareness, document } = this.provider ?? {};
    this.clock = (awareness?.meta.get(document!.clientID)?.clock ?? 0) + 1;
    this.provider = undefined;
  }

  set(field: string, value: unknown): void {
    this.fields.set(field, value);
    this.provider?.setAwarenessField(field, value);
    if (field !== "lastActive") this.markActive();
  }

  /** The connection stands. Of those who were there before, only what is new would count on either side. */
  startHeartbeat(): void {
    this.stopHeartbeat();
    this.forgetOthers();
    this.markActive();
    this.heartbeat = setInterval(() => this.markActive(), HEARTBEAT_MS);
  }

  stopHeartbeat(): void {
    clearInterval(this.heartbeat);
  }

  private forgetOthers(): void {
    const { awareness, document } = this.provider ?? {};
    for (const clientId of awareness?.meta.keys() ?? [])
      if (clientId !== document?.clientID) awareness?.meta.delete(clientId);
  }

  private markActive(): void {
    this.provider?.setAwarenessField("lastActive", Date.now());
  }
}
