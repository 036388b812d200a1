import type { HocuspocusProvider } from "@hocuspocus/provider";
import type { Doc } from "yjs";
import {
  COLLAB_MESSAGE,
  COLLAB_TOKEN_REJECTED,
  CollabCloseCode,
  type ForceCloseMessage,
} from "#protocol/collab.ts";
import { messageOf } from "#src/bridge/values.ts";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { isCollabCloseCode, isPermissionDeniedText } from "../collabCloseCodes.ts";
import { nameOfCopy } from "../collabCopies.ts";
import { deleteCopy } from "./cache.ts";
import { CONFIRMATION_MS, LONG_OFFLINE_MS, SHUTDOWN_NOTICE_MS, TYPING_PAUSE_MS } from "./constants.ts";
import { Credentials } from "./credentials.ts";
import { DocumentLink } from "./link.ts";
import { Listeners, StatelessListeners, type StatelessMessage } from "./listeners.ts";
import { LocalDocument } from "./localDocument.ts";
import { type CollabPeer, OwnPresence, computePeersFingerprint } from "./presence.ts";
import { closeMessage, parseMessage } from "./serverMessage.ts";
import {
  AUTH_FAILED,
  type CollabProviderOptions,
  type CollabProviderState,
  INIT_FAILED,
  MISSING_TOKEN,
  MISSING_URL,
  PERMISSION_DENIED,
  initialState,
  isNonRetryableCollabError,
} from "./state.ts";
import { CollabConnectionStatus, CollabStatus, isOnline } from "../collabStatus.ts";
import { announceStuckConnection } from "./stuckEvent.ts";

const log = createLogger("CollabProvider");

/** How a socket ends that was sent more than the server takes at once. */
const MESSAGE_TOO_BIG = 1009;

/**
 * One collaborative document and its connection. The document outlives every connection that is built for it:
 * what somebody typed meanwhile goes out with the next one.
 */
export class CollabProvider {
  private readonly options: CollabProviderOptions;
  private readonly presence: OwnPresence;
  private document = this.createDocument();
  private link: DocumentLink | undefined;
  private state: CollabProviderState;

  private readonly credentials: Credentials;
  private isAuthRebuildScheduled = false;
  private peers: readonly CollabPeer[] = [];
  private generation = 0;
  private retryCount = 0;
  private offlineSince = 0;
  private readonly reloads = latestOnly();
  private shutdownNotice: ReturnType<typeof setTimeout> | undefined;
  private delayedReload: ReturnType<typeof setTimeout> | undefined;
  private editTimer: ReturnType<typeof setTimeout> | undefined;

  private readonly stateListeners = new Listeners<CollabProviderState>("State");
  private readonly awarenessListeners = new Listeners<readonly CollabPeer[]>("Awareness");
  private readonly statelessListeners = new StatelessListeners();

  constructor(options: CollabProviderOptions) {
    this.options = options;
    this.credentials = new Credentials(options.token);
    this.presence = new OwnPresence(options.user);
    this.state = initialState(this.document.ydoc, this.generation);
  }

  getState = (): CollabProviderState => this.state;

  getYDoc(): Doc {
    return this.document.ydoc;
  }

  getProvider(): HocuspocusProvider | undefined {
    return this.link?.provider;
  }

  subscribe = (listener: (state: CollabProviderState) => void): (() => void) =>
    this.stateListeners.add(listener);

  getPeers = (): readonly CollabPeer[] => this.peers;

  /** Tells who else is there after every change of theirs, also while they only move about. */
  subscribeAwareness = (listener: (peers: readonly CollabPeer[]) => void): (() => void) =>
    this.awarenessListeners.add(listener);

  setAwarenessField(field: string, value: unknown): void {
    this.presence.set(field, value);
  }

  onStatelessEvent(type: string, listener: (message: StatelessMessage) => void): () => void {
    return this.statelessListeners.add(listener, type);
  }

  onAnyStatelessEvent(listener: (message: StatelessMessage) => void): () => void {
    return this.statelessListeners.add(listener);
  }

  sendStateless(message: object): void {
    this.getProvider()?.sendStateless(JSON.stringify(message));
  }

  /**
   * Brings an edit to the server before it gets into the document here, where a deletion takes along what others have
   * written since: the server could no longer tell that its author never saw that.
   */
  sendAsMade = (edit: Uint8Array): void => this.getProvider()?.documentUpdateHandler(edit, undefined);

  acknowledgeLongOffline(): void {
    this.updateState({ longOfflineDetected: false });
  }

  /** Whether the document holds changes that the server has not confirmed. */
  hasUnsyncedEdits(): boolean {
    return this.document.hasUnsyncedEdits;
  }

  /** Whether changes are on no disk yet, neither here nor there, and may still get to one. */
  mustStayOpen(): boolean {
    const { status, readOnly, storeFailed } = this.state;
    const isStored = this.document.isKept || !(this.document.hasUnsyncedEdits || storeFailed);
    return !isStored && !readOnly && status !== CollabStatus.FORCE_CLOSED;
  }

  flushToIndexedDB(): Promise<void> {
    return this.document.flush();
  }

  connect(): void {
    if (this.link || this.failWithoutAddress()) return;
    if (this.document.isOver) this.openNewDocument();
    this.updateState({
      status: CollabStatus.CONNECTING,
      connectionStatus: CollabConnectionStatus.CONNECTING,
      lastError: null,
    });
    if (this.attachProvider()) this.setupIndexedDB();
  }

  /**
   * Ends the connection. Changes that the server has not confirmed stay in the local copy; settles once they are
   * there.
   */
  disconnect(): Promise<void> {
    this.endWaiting();
    this.destroyProviderOnly();
    const copied = this.document.end();
    this.offlineSince = 0;
    this.publish(initialState(this.document.ydoc, this.generation));
    return copied;
  }

  /** Goes on after a disconnection, with the content of the local copy. */
  reconnect(): void {
    const { status } = this.state;
    if (status === CollabStatus.FORCE_CLOSED) return;
    if (this.credentials.isRefused) {
      this.credentials.allowRetry();
      return this.scheduleAuthRebuild();
    }
    if (status === CollabStatus.CONNECTING || isOnline(status)) return;

    this.retryCount += 1;
    if (this.link) {
      this.link.retryNow();
      this.logRetry("disconnect_backoff");
      return this.showReconnecting();
    }
    this.connect();
    if (this.state.status !== CollabStatus.CONNECTING) return;
    this.logRetry("provider_missing");
    this.showReconnecting();
  }

  /** Starts over from what the server has. Whatever only this machine knows of the document is dropped. */
  async forceReconnect(): Promise<void> {
    this.endWaiting();
    const isLatest = this.reloads.start();
    const { document } = this;
    this.offlineSince = 0;
    this.generation += 1;
    // before the others disappear: an editor that hears once more of the old document carries it over into the new one
    this.openNewDocument();
    this.destroyProviderOnly();
    void document.end();
    this.showReconnecting();
    await deleteCopy(this.nameOfCopy);
    if (!isLatest()) return;
    this.connect();
    if (this.link) this.showReconnecting();
  }

  /** Opens a document again that the server closed. What was edited here is kept, unless it belongs to the past. */
  reload(): void {
    const { hasUnsyncedEdits, isKept } = this.document;
    if (this.state.forceCloseMessage?.reason === "document_restored") return void this.forceReconnect();
    if (hasUnsyncedEdits && !isKept) {
      // without a copy to load, the document itself has to go on
      this.updateState({ status: CollabStatus.DISCONNECTED, forceCloseMessage: undefined });
      return this.forceRebuildProvider("manual");
    }
    void this.disconnect();
    this.reconnect();
  }

  /** Builds a stuck or failed connection anew; false when that would not help. */
  recoverConnection(reason: "manual" | "watchdog" | (string & {})): boolean {
    const { status, serverShutdown, connectionStatus, lastError } = this.state;
    if (status === CollabStatus.FORCE_CLOSED || serverShutdown) return false;
    if (connectionStatus === CollabConnectionStatus.CONNECTED) return false;
    if (reason !== "manual" && isNonRetryableCollabError(lastError)) return false;

    if (reason === "watchdog") this.reportStuck();
    // the user's own wish deserves a full attempt, with a renewed token if it takes one
    if (reason === "manual") this.credentials.allowRetry();
    this.forceRebuildProvider(reason);
    return true;
  }

  /** Puts a new connection in the place of the old one, for the same document. */
  forceRebuildProvider(reason = "auth_recovery"): void {
    const { status, connectionStatus } = this.state;
    if (status === CollabStatus.FORCE_CLOSED || this.failWithoutAddress()) return;
    this.destroyProviderOnly();
    this.retryCount += 1;
    this.generation += 1;
    this.logRetry(reason, { generation: this.generation });
    const isStillStuck = connectionStatus === CollabConnectionStatus.STUCK_CONNECTING && reason !== "manual";
    this.updateState({
      status: CollabStatus.CONNECTING,
      connectionStatus: isStillStuck ? connectionStatus : CollabConnectionStatus.RECONNECTING,
      lastError: null,
    });
    this.attachProvider();
  }

  updateToken(token: string): void {
    if (!token) return;
    const isNew = this.credentials.replace(token);
    if (this.credentials.isRefused) return this.scheduleAuthRebuild();
    if (!this.link && this.state.lastError === MISSING_TOKEN) {
      // editors have met the document without a connection
      this.generation += 1;
      return this.connect();
    }
    if (!isNew || !this.credentials.isRenewalDue || !this.link) return;
    this.credentials.isRenewalDue = false;
    this.sendToken();
  }

  /** The server refused the token: tries once more with it, and again as soon as there is another one. */
  beginAuthRecovery(reason: string): void {
    if (this.state.status === CollabStatus.FORCE_CLOSED) return;
    const isRepeated = this.credentials.isSpent;
    log.warn(`auth recovery (${reason}): rebuild provider, keep Y.Doc`);
    this.destroyProviderOnly();
    this.offlineSince ||= Date.now();
    this.credentials.refuse();
    this.showFailure(AUTH_FAILED);
    if (isRepeated) return;
    this.askForToken("onTokenRefreshRequired during auth recovery failed:");
    this.scheduleAuthRebuild();
  }

  /** Builds the connection anew in a moment, so that everything that asks for it now gets one new one. */
  scheduleAuthRebuild(): void {
    const { credentials } = this;
    if (this.isAuthRebuildScheduled || credentials.isMissing || credentials.isSpent) return;
    this.isAuthRebuildScheduled = true;
    credentials.countRebuild();
    queueMicrotask(() => {
      this.isAuthRebuildScheduled = false;
      const isUnderWay = this.state.status === CollabStatus.CONNECTING || isOnline(this.state.status);
      if (credentials.isRefused && !(this.link && isUnderWay)) this.forceRebuildProvider("auth_recovery");
    });
  }

  /** Closes the document for somebody who may not have it open. */
  enterPermissionDeniedState(message?: string): void {
    if (this.state.status === CollabStatus.FORCE_CLOSED) return;
    this.forceClose(closeMessage(CollabCloseCode.PERMISSION_DENIED, message), PERMISSION_DENIED);
  }

  /** Takes what the server says beside the document. */
  handleStatelessMessage(text: string): void {
    const message = parseMessage(text);
    if (!message) return;
    switch (message.type) {
      case COLLAB_MESSAGE.FORCE_CLOSE:
        return this.obeyForceClose(message as unknown as ForceCloseMessage);
      case COLLAB_MESSAGE.SERVER_SHUTDOWN:
        return this.noteShutdown();
      case COLLAB_MESSAGE.TOKEN_REFRESH_REQUIRED:
        // the token sent now may be the old one: a renewed one follows it
        this.credentials.isRenewalDue = true;
        if (!this.credentials.isMissing) this.sendToken();
        this.askForToken("onTokenRefreshRequired callback error:");
        break;
      case COLLAB_MESSAGE.PERMISSION_DOWNGRADE:
        this.updateState({ readOnly: true });
        break;
      case COLLAB_MESSAGE.STORE_FAILED:
        this.noteStoreFailed(message.message);
        break;
      case COLLAB_MESSAGE.STORE_RECOVERED:
        this.noteStored(true);
        break;
    }
    this.statelessListeners.tell(message);
  }

  private noteStored(isStored: boolean): void {
    this.updateState({ storeFailed: !isStored });
    if (!this.document.hasUnsyncedEdits) this.document.confirm({ isStored });
  }

  /** Runs when changes begin to wait for the server, when it has them all, and when it has sent all of its own. */
  private followEdits(): void {
    clearTimeout(this.editTimer);
    const { hasUnsyncedEdits } = this.document;
    if (hasUnsyncedEdits) {
      if (!this.state.hasUnsyncedEdits) this.updateState({ hasUnsyncedEdits });
      this.editTimer = setTimeout(() => this.showWaitingEdits(), CONFIRMATION_MS);
      return;
    }
    this.showProgress(CollabStatus.SYNCED);
    if (this.state.hasUnsyncedEdits)
      this.editTimer = setTimeout(() => this.updateState({ hasUnsyncedEdits }), TYPING_PAUSE_MS);
  }

  private showWaitingEdits(isCompared = false): void {
    if (!this.state.readOnly) return this.showProgress(CollabStatus.SYNCING);
    if (isCompared) return this.showProgress(CollabStatus.EDITS_REFUSED);
    // a reader's local copy arrives like edits, and is refused like them, though the server may have all of it
    this.link?.compare();
    this.editTimer = setTimeout(() => this.showWaitingEdits(true), CONFIRMATION_MS);
  }

  private showProgress(status: CollabStatus): void {
    const isUnderWay = this.link?.isLevel && isOnline(this.state.status);
    if (isUnderWay && this.state.status !== status) this.updateState({ status });
  }

  private noteStoreFailed(text: unknown): void {
    this.noteStored(false);
    if (typeof text !== "string" || !text) return;
    tellOwner("onStoreFailed callback error:", () => this.options.onStoreFailed?.(text));
  }

  private noteShutdown(): void {
    this.updateState({ serverShutdown: true });
    tellOwner("onServerShutdown callback error:", () => this.options.onServerShutdown?.());
    clearTimeout(this.shutdownNotice);
    this.shutdownNotice = setTimeout(() => this.updateState({ serverShutdown: false }), SHUTDOWN_NOTICE_MS);
  }

  private obeyForceClose(message: ForceCloseMessage): void {
    if (message.reason !== "document_restored") return this.forceClose(message, message.message);
    const wait = message.reconnect_delay_ms ?? 0;
    if (wait <= 0) return void this.forceReconnect();
    // what this page still holds would flow back into the restored document
    this.destroyProviderOnly();
    this.showReconnecting();
    clearTimeout(this.delayedReload);
    this.delayedReload = setTimeout(() => void this.forceReconnect(), wait);
  }

  private forceClose(forceCloseMessage: ForceCloseMessage, lastError: string): void {
    this.endWaiting();
    void this.flushToIndexedDB();
    this.destroyProviderOnly();
    this.updateState({
      status: CollabStatus.FORCE_CLOSED,
      connectionStatus: CollabConnectionStatus.FAILED,
      hasUnsyncedEdits: this.document.hasUnsyncedEdits,
      forceCloseMessage,
      lastError,
    });
  }

  /** Connects the document, and answers whether there is a connection to wait for now. */
  private attachProvider(): boolean {
    const options = {
      url: this.options.serverUrl.trim(),
      documentName: this.options.documentName,
      document: this.getYDoc(),
      token: this.credentials.present,
      presence: this.presence,
    };
    try {
      this.link = new DocumentLink(options, {
        onAccepted: (scope) => this.handleAccepted(scope),
        onRefused: (reason) => this.handleRefusal(reason),
        onSynced: () => this.followEdits(),
        onConfirmed: () => {
          this.document.confirm({ isStored: !this.state.storeFailed });
          this.followEdits();
        },
        onLost: (closeCode) => this.handleLoss(closeCode),
        onStuck: () => this.recoverConnection("watchdog"),
        onMessage: (text) => this.handleStatelessMessage(text),
        onPeers: (peers) => this.showPeers(peers),
      });
      this.updateState({ providerGeneration: this.generation });
      return true;
    } catch (error) {
      log.error("the connection could not be built:", error);
      this.showFailure(`${INIT_FAILED} ${messageOf(error)}`);
      return false;
    }
  }

  /** Ends the connection and keeps the document with its local copy. */
  private destroyProviderOnly(): void {
    const { link } = this;
    this.link = undefined;
    try {
      link?.end();
    } catch (error) {
      log.warn("the old connection did not end cleanly:", error);
    }
    if (link) this.showPeers([]);
  }

  private handleAccepted(scope: string): void {
    this.credentials.clearRefusal();
    const wasAwayLong = this.offlineSince !== 0 && Date.now() - this.offlineSince >= LONG_OFFLINE_MS;
    this.offlineSince = 0;
    this.updateState({
      status: CollabStatus.SYNCING,
      connectionStatus: CollabConnectionStatus.CONNECTED,
      lastError: null,
      readOnly: scope === "readonly",
      storeFailed: false,
      watchdogTriggerCount: 0,
      ...(wasAwayLong && { longOfflineDetected: true }),
    });
  }

  /** The reason is a forced close with all there is to tell the user, or says what is wrong with the token. */
  private handleRefusal(reason: string): void {
    const closing = parseMessage(reason);
    const isDenial = closing
      ? closing.code === CollabCloseCode.PERMISSION_DENIED
      : isPermissionDeniedText(reason);
    if (isDenial) this.enterPermissionDeniedState(closing ? String(closing.message) : reason);
    else if (closing) this.handleStatelessMessage(reason);
    else this.beginAuthRecovery(reason);
  }

  private handleLoss(closeCode: number): void {
    if (closeCode === COLLAB_TOKEN_REJECTED) return this.beginAuthRecovery(`close_${closeCode}`);
    if (closeCode === MESSAGE_TOO_BIG)
      return this.obeyForceClose(closeMessage(CollabCloseCode.DOCUMENT_TOO_LARGE));
    if (isCollabCloseCode(closeCode)) return this.obeyForceClose(closeMessage(closeCode));
    this.offlineSince ||= Date.now();
    if (this.state.status === CollabStatus.DISCONNECTED) return;
    this.updateState({
      status: CollabStatus.DISCONNECTED,
      connectionStatus: CollabConnectionStatus.RECONNECTING,
    });
  }

  private reportStuck(): void {
    const { documentName } = this.options;
    const watchdogTriggerCount = this.state.watchdogTriggerCount + 1;
    const { generation, retryCount } = this;
    this.logConnectionEvent("watchdog_trigger", { generation, retryCount, watchdogTriggerCount }, "warn");
    this.updateState({
      connectionStatus: CollabConnectionStatus.STUCK_CONNECTING,
      watchdogTriggerCount,
    });
    announceStuckConnection({ documentName, watchdogTriggerCount });
  }

  private failWithoutAddress(): boolean {
    const hasUrl = this.options.serverUrl.trim() !== "";
    if (hasUrl && !this.credentials.isMissing) return false;
    this.showFailure(hasUrl ? MISSING_TOKEN : MISSING_URL);
    return true;
  }

  private createDocument(): LocalDocument {
    return new LocalDocument(() => this.followEdits());
  }

  private openNewDocument(): void {
    this.document = this.createDocument();
    this.publish(initialState(this.document.ydoc, this.state.providerGeneration));
  }

  private setupIndexedDB(): void {
    if (this.options.enableIndexedDB === false) return this.updateState({ isCacheReady: true });
    try {
      this.document.keepCopy(this.nameOfCopy, {
        onReady: (hasCachedContent) => this.updateState({ isCacheReady: true, hasCachedContent }),
        onProblem: (idbError) => this.updateState({ idbError }),
      });
    } catch (error) {
      log.warn("IndexedDB init failed, proceeding without cache:", error);
      this.updateState({ idbError: `IndexedDB init failed: ${messageOf(error)}`, isCacheReady: true });
    }
  }

  private get nameOfCopy(): string {
    return nameOfCopy(this.options.documentName, this.options.user.id);
  }

  private showReconnecting(): void {
    this.updateState({
      status: CollabStatus.CONNECTING,
      connectionStatus: CollabConnectionStatus.RECONNECTING,
    });
  }

  private showFailure(lastError: string): void {
    this.updateState({
      status: CollabStatus.DISCONNECTED,
      connectionStatus: CollabConnectionStatus.FAILED,
      lastError,
    });
  }

  private showPeers(peers: readonly CollabPeer[]): void {
    this.peers = peers;
    if (computePeersFingerprint(peers) !== computePeersFingerprint(this.state.peers))
      this.updateState({ peers });
    this.awarenessListeners.tell(peers);
  }

  private updateState(patch: Partial<CollabProviderState>): void {
    this.publish({ ...this.state, ...patch });
  }

  private publish(state: CollabProviderState): void {
    this.state = state;
    this.stateListeners.tell(state);
  }

  private sendToken(): void {
    this.sendStateless({ type: COLLAB_MESSAGE.TOKEN_REFRESH, token: this.credentials.current });
  }

  private askForToken(failure: string): void {
    tellOwner(failure, () => this.options.onTokenRefreshRequired?.());
  }

  /** Calls off whatever was to happen later. */
  private endWaiting(): void {
    this.reloads.cancel();
    this.credentials.clearRefusal();
    clearTimeout(this.shutdownNotice);
    clearTimeout(this.delayedReload);
    clearTimeout(this.editTimer);
  }

  private logRetry(reason: string, extra: object = {}): void {
    this.logConnectionEvent("retry", { reason, retryCount: this.retryCount, ...extra });
  }

  private logConnectionEvent(event: string, extra: object, level: "info" | "warn" = "info"): void {
    const { documentName } = this.options;
    const { connectionStatus } = this.state;
    log[level]("connection", { event, documentName, connectionStatus, ...extra });
  }
}

function tellOwner(failure: string, tell: () => void): void {
  try {
    tell();
  } catch (error) {
    log.error(failure, error);
  }
}
