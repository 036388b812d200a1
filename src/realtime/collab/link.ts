import { HocuspocusProvider } from "@hocuspocus/provider";
import type { Doc } from "yjs";
import { COLLAB_LANGUAGE } from "#protocol/collab.ts";
import { RECONNECTION, SERVER_SILENCE_AT_FIRST_MS, SERVER_SILENCE_MS, WATCHDOG_MS } from "./constants.ts";
import {
  type AwarenessState,
  type CollabPeer,
  createActivityLog,
  type OwnPresence,
  parseAwarenessStates,
} from "./presence.ts";

interface LinkOptions {
  url: string;
  documentName: string;
  document: Doc;
  /** Asked at every connection, so that an old token is never used again. */
  token: () => string;
  presence: OwnPresence;
}

interface LinkEvents {
  onAccepted(scope: string): void;
  onRefused(reason: string): void;
  onSynced(): void;
  /** The server has every change, as far as the user may make any. */
  onConfirmed(): void;
  /** Called when the connection is lost, also after each attempt that failed; the next one follows by itself. */
  onLost(closeCode: number): void;
  /** An attempt neither succeeds nor fails. */
  onStuck(): void;
  onMessage(text: string): void;
  onPeers(peers: readonly CollabPeer[]): void;
}

/** How a socket ends that broke. */
const ABNORMAL_CLOSURE = 1006;
/** The state of a socket that carries messages. */
const OPEN = 1;

/** One connection of a document to the server, which comes back by itself until it is ended. */
export class DocumentLink {
  readonly provider: HocuspocusProvider;
  private readonly presence: OwnPresence;
  private readonly events: LinkEvents;
  private isOver = false;
  private watchdog: ReturnType<typeof setInterval> | undefined;

  /** Throws when the document's address can't be one. */
  constructor({ url, documentName, document, token, presence }: LinkOptions, events: LinkEvents) {
    const connection = { url: toAddress(url), name: documentName, document, token };
    this.provider = new HocuspocusProvider({ ...RECONNECTION, ...connection });
    this.presence = presence;
    this.events = events;
    this.leaveOfflineEditsToSynchronization();
    this.follow(document.clientID);
    presence.showOn(this.provider);
    this.startWatchdog();
  }

  /** Whether this connection has brought all that the server had. */
  get isLevel(): boolean {
    return this.provider.synced;
  }

  /** Asks whether the server has all that is here. Only a yes is answered, by `onConfirmed`. */
  compare(): void {
    this.provider.forceSync();
  }

  /** Connects now, and doesn't wait for the next attempt. */
  retryNow(): void {
    void this.provider.connect();
  }

  end(): void {
    this.isOver = true;
    this.stopWatchdog();
    this.presence.hide();
    this.provider.disconnect();
    this.provider.destroy();
  }

  /**
   * The library would also keep each edit made offline and send it again beside the synchronisation. The first
   * answer to one of them would then look as if the server had everything.
   */
  private leaveOfflineEditsToSynchronization(): void {
    const { provider } = this;
    const send = provider.send.bind(provider);
    provider.send = (message, content) => {
      const isOpen = provider.configuration.websocketProvider.webSocket?.readyState === OPEN;
      if (isOpen || !("update" in content)) send(message, content);
    };
  }

  private follow(ownClientId: number): void {
    const { events } = this;
    this.on<{ status: string }>("status", ({ status }) => {
      if (status === "connecting") this.startWatchdog();
    });
    this.on<{ scope: string }>("authenticated", ({ scope }) => {
      this.stopWatchdog();
      this.allowSilence(SERVER_SILENCE_AT_FIRST_MS);
      this.presence.startHeartbeat();
      events.onAccepted(scope);
    });
    this.on<{ event: { code?: number } }>("disconnect", ({ event }) => {
      this.stopWatchdog();
      this.presence.stopHeartbeat();
      // the library forgets it only when the server took its leave
      this.provider.synced = false;
      events.onLost(event.code ?? ABNORMAL_CLOSURE);
    });
    this.on<{ reason: string }>("authenticationFailed", ({ reason }) => events.onRefused(reason));
    this.on("synced", () => events.onSynced());
    this.on<{ number: number }>("unsyncedChanges", ({ number }) => {
      if (number > 0) return;
      this.allowSilence(SERVER_SILENCE_MS);
      events.onConfirmed();
    });
    this.on<{ payload: string }>("stateless", ({ payload }) => events.onMessage(payload));
    const byOwnClock = createActivityLog();
    this.on<{ states: AwarenessState[] }>("awarenessChange", ({ states }) =>
      events.onPeers(parseAwarenessStates(byOwnClock(states), ownClientId)),
    );
  }

  private on<Data>(event: string, react: (data: Data) => void): void {
    this.provider.on(event, (data: Data) => {
      if (!this.isOver) react(data);
    });
  }

  /** Sets after which silence the connection counts as dead. */
  private allowSilence(messageReconnectTimeout: number): void {
    this.provider.configuration.websocketProvider.setConfiguration({ messageReconnectTimeout });
  }

  private startWatchdog(): void {
    this.stopWatchdog();
    this.watchdog = setInterval(() => this.events.onStuck(), WATCHDOG_MS);
  }

  private stopWatchdog(): void {
    clearInterval(this.watchdog);
  }
}

function toAddress(url: string): string {
  const address = new URL(url);
  if (!/^wss?:$/.test(address.protocol)) throw new Error(`"${url}" is no websocket address`);
  const language = globalThis.document?.documentElement.lang;
  if (language) address.searchParams.set(COLLAB_LANGUAGE, language);
  return address.href;
}
