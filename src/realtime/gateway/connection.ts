/*
 * Opens a gateway socket, signs in over it, brings it up to date and replaces it after an
 * interruption. ensureReady starts or shares an attempt; connectSocket then goes from open socket
 * through authentication and prepare to becomeReady, checking after each wait that its epoch still
 * holds. Deliberate endings go through disconnect and stay closed, unexpected ones through
 * handleClose, which schedules another attempt unless the sign-in has failed. Both meet in end,
 * which stops the timers, drops the socket and tells the owner.
 */
import { GATEWAY_ERROR, GATEWAY_MESSAGE, GATEWAY_PATH } from "#protocol/gateway.ts";
import { messageOf, strings } from "#src/bridge/values.ts";
import { logTelemetry } from "../telemetry.ts";
import { backoffDelay } from "./backoff.ts";
import { HealthMonitor } from "./healthMonitor.ts";
import { classifyAuthRefusal } from "./refusals.ts";
import type { RequestChannel } from "./requestChannel.ts";
import { failure } from "./results.ts";
import type { SignIn } from "./signIn.ts";
import { closeQuietly, isOpenSocket, waitForOpen } from "./socket.ts";
import type {
  GatewayClientOptions,
  GatewayError,
  GatewayResult,
  GatewayStatus,
  WebSocketConstructor,
  WebSocketLike,
} from "./types.ts";

/**
 * What the owner supplies. The options come through a function and are asked for at each use, so a
 * change counts from the next read on.
 */
interface ConnectionNeeds {
  options(): GatewayClientOptions;
  signIn: SignIn;
  channel: RequestChannel;
  onFrame(frame: unknown): void;
  /**
   * Runs once the new epoch is set but before there is a socket.
   */
  onStart(): void;
  /** Brings a freshly signed-in connection up to date. False when it can't go on. */
  prepare(): Promise<boolean>;
  /**
   * The flag is true when an earlier connection had become ready since creation or the last reset.
   */
  onReady(info: { reconnected: boolean }): void;
  /** Tells whoever waits for this connection why it ended. */
  onEnd(code: string, message: string): void;
  report(error: GatewayError): void;
  topicCounts(): { desiredSubscriptions: number; confirmedSubscriptions: number };
}

/**
 * The life of the socket: opened when wanted, signed in, watched, and opened again after an interruption.
 * Whatever waits in here compares the epoch afterwards and gives up when another connection has taken over.
 */
export class GatewayConnection {
  /**
   * Stays "connecting" through sign-in and catch-up; "ready" comes only after prepare has
   * succeeded.
   */
  status: GatewayStatus = "idle";
  /**
   * Emptied as soon as a connection is given up, not when its close event comes. The socket's
   * listeners compare themselves with it, so late events of an old socket are ignored.
   */
  socket: WebSocketLike | undefined;
  /** Counts connections. */
  epoch = 0;
  readonly health: HealthMonitor;
  private readonly needs: ConnectionNeeds;
  /** Whether the connection was ended on purpose: it stays so until somebody asks for it again. */
  private closing = false;
  /**
   * The attempt under way. A deliberate disconnect clears it, so that the next caller starts
   * afresh instead of sharing one that is bound to fail.
   */
  private attempt: Promise<boolean> | undefined;
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private revalidationTimer: ReturnType<typeof setInterval> | undefined;
  /**
   * Reaching "ready" doesn't zero this: a connection that is accepted and soon lost again keeps
   * getting longer delays.
   */
  private reconnectAttempts = 0;
  private hasConnected = false;
  private connectedAt: number | undefined;
  /**
   * When the interruption began. Failed attempts in between leave it alone, so the logged duration
   * covers the whole gap.
   */
  private disconnectedAt: number | undefined;

  constructor(needs: ConnectionNeeds) {
    this.needs = needs;
    this.health = new HealthMonitor({
      options: needs.options,
      sendPing: (requestId) => needs.channel.sendPing(requestId),
      onDead: (message) => this.failHealthProbe(message),
    });
  }

  /** Whether the connection of that number is still the current one, and open. */
  isOpen(epoch: number): boolean {
    return epoch === this.epoch && !this.closing && isOpenSocket(this.socket);
  }

  /** Makes the connection ready, and answers true once it is. Everybody who asks meanwhile shares the attempt. */
  ensureReady(): Promise<boolean> {
    // Asking is what lifts a deliberate close, so this comes before the checks, even those that
    // answer false.
    this.closing = false;
    const { signIn } = this.needs;
    if (this.status === "ready") return Promise.resolve(true);
    // A refused sign-in is not tried again until its failed flag is cleared.
    if (!signIn.context || signIn.failed) return Promise.resolve(false);
    if (this.attempt) return this.attempt;
    // This attempt takes the place of the one the timer would have started.
    this.stopWaitingToReconnect();
    const attempt = this.connectSocket().finally(() => {
      // After a disconnect a newer attempt may already be stored here, and an old one that
      // finishes late must not erase it.
      if (this.attempt === attempt) this.attempt = undefined;
    });
    this.attempt = attempt;
    return attempt;
  }

  /** Ends the connection because somebody here wants it. */
  disconnect(code: string, message: string, closeCode?: number): void {
    // Raising the epoch first makes a waiting connectSocket give up at its next check, and a late
    // handleClose for the old number do nothing.
    this.epoch++;
    this.closing = true;
    this.attempt = undefined;
    // Without a start of the interruption, the next connection isn't logged as a reconnect.
    // hasConnected stays, so onReady still reports it as one.
    this.connectedAt = this.disconnectedAt = undefined;
    this.stopWaitingToReconnect();
    this.end(code, message, closeCode);
  }

  /** The next connection counts as the first. */
  reset(): void {
    this.hasConnected = false;
    this.reconnectAttempts = 0;
  }

  /** Shows the server a renewed token, so that the connection goes on. If it doesn't take it there, a new one does. */
  async renewSignIn(): Promise<void> {
    const { epoch } = this;
    const reply = await this.sendAuth();
    // A refusal counts only for the connection it was given on; if that one has ended meanwhile,
    // there is nothing left to reset.
    if (reply.ok || !this.isOpen(epoch)) return;
    this.disconnect("WS_AUTH_CHANGED", "auth context changed, connection reset");
    await this.ensureReady();
  }

  /** Signs the connection off for good, until there is another sign-in. */
  refuse(error: GatewayError): void {
    // Must be set before handleClose, which would otherwise schedule a new attempt with the same
    // refused sign-in.
    this.needs.signIn.failed = true;
    logTelemetry("gateway", "auth_failure", { code: error.code });
    this.needs.options().onAuthFailed?.(error);
    this.handleClose(this.epoch, 1000, "auth refused");
  }

  /** Starts the delays from the beginning again, only for a connection that has proved itself. */
  maybeResetReconnectBackoff(): void {
    const { desiredSubscriptions, confirmedSubscriptions } = this.needs.topicCounts();
    // Both must hold: with three topics wanted and two confirmed, the count stays, however healthy
    // the link is.
    const isStable = this.health.healthy && desiredSubscriptions === confirmedSubscriptions;
    if (!isStable || this.reconnectAttempts === 0) return;
    logTelemetry("gateway", "reconnect_stable", {
      previousAttempts: this.reconnectAttempts,
      connectedDuration: this.connectedDuration(),
      desiredSubscriptions,
      confirmedSubscriptions,
    });
    this.reconnectAttempts = 0;
  }

  /**
   * Every wait in here can outlast the connection, so isOpen is asked after each before shared
   * state is touched.
   */
  private async connectSocket(): Promise<boolean> {
    this.needs.signIn.update();
    // The update may have changed the sign-in since ensureReady looked, so the context is checked
    // again.
    if (!this.needs.signIn.context) return false;
    const epoch = ++this.epoch;
    this.needs.onStart();
    // Health shown by the previous connection must not reset the delays for this one.
    this.health.healthy = false;
    const socket = this.openSocket(epoch);
    if (!socket) return false;

    const hasOpened = await waitForOpen(socket, this.needs.options().connectTimeoutMs);
    // If the close event came first, the socket is already gone and this call does nothing, so one
    // failure schedules one reconnect.
    if (!hasOpened) this.handleClose(epoch, 1006, "open failed");
    if (!this.isOpen(epoch)) return false;

    const reply = await this.authenticate(epoch);
    if (!this.isOpen(epoch)) return false;
    if (!reply.ok || reply.type !== GATEWAY_MESSAGE.AUTH_OK) {
      this.handleRefusal(reply);
      return false;
    }
    this.needs.signIn.applyAuthOk(reply.payload);
    // The whole set is replaced, so nothing the previous connection offered carries over.
    this.needs.channel.capabilities = new Set(strings(reply.payload["transport_capabilities"]));
    // Watching begins before the catch-up, so that a link that dies during it can be noticed.
    this.health.start();

    const isPrepared = await this.needs.prepare();
    if (!isPrepared) this.handleClose(epoch, 1006, "catch-up interrupted");
    if (!this.isOpen(epoch)) return false;
    this.becomeReady();
    return true;
  }

  /**
   * Answers undefined when there is no WebSocket or its constructor throws. Both are reported, and
   * neither schedules a reconnect.
   */
  private openSocket(epoch: number): WebSocketLike | undefined {
    const { WebSocketImpl, wsBaseUrl } = this.needs.options();
    const Socket = WebSocketImpl ?? (globalThis.WebSocket as WebSocketConstructor | undefined);
    if (!Socket) {
      this.needs.report({ message: "WebSocket not available in this runtime" });
      return undefined;
    }
    this.setStatus("connecting");
    try {
      // Building the address stays inside the try, since a base that is no valid URL throws here.
      const socket = new Socket(new URL(GATEWAY_PATH, wsBaseUrl).href);
      // Binary frames then arrive as an ArrayBuffer, which can be read at once, unlike a Blob.
      socket.binaryType = "arraybuffer";
      socket.addEventListener("message", ({ data }: { data: unknown }) => {
        if (socket === this.socket) this.needs.onFrame(data);
      });
      socket.addEventListener("close", ({ code, reason }: { code: number; reason: string }) => {
        if (socket === this.socket) this.handleClose(epoch, code, reason);
      });
      this.socket = socket;
      return socket;
    } catch (error) {
      this.needs.report({ message: messageOf(error) || "WebSocket connection failed" });
      this.setStatus("idle");
      return undefined;
    }
  }

  /** An expired token costs one renewal, not the sign-in. */
  private async authenticate(epoch: number): Promise<GatewayResult> {
    const reply = await this.sendAuth();
    if (reply.ok || reply.error.code !== GATEWAY_ERROR.TOKEN_EXPIRED) return reply;
    // The socket stays open during the renewal, and the new token is shown on the same connection.
    // There is one renewal per attempt: a second expiry is returned as it is.
    const renewal = await this.needs.signIn.renew();
    // After a refused renewal the server's original answer goes back, so that handleRefusal judges
    // the expired token itself.
    if (renewal === "refused" || !this.isOpen(epoch)) return reply;
    return renewal === "renewed"
      ? this.sendAuth()
      : failure(reply.requestId, { code: "WS_RENEWAL_UNAVAILABLE", message: "Token renewal is unavailable" });
  }

  private sendAuth(): Promise<GatewayResult> {
    const { signIn, channel } = this.needs;
    // Nothing is sent in this case; the failure has the shape of a server's answer, so callers
    // need no separate path.
    if (!signIn.given) {
      const error = { code: "WS_NO_AUTH_CONTEXT", message: "No auth context provided" };
      return Promise.resolve(failure("req_no_auth", error));
    }
    // Noted before sending, so that it tells which sign-in the server was shown even while the
    // answer is outstanding.
    signIn.presented = signIn.given;
    const { token, organizationId, deviceCredential, device } = signIn.given;
    const { capabilities, connectTimeoutMs, loadingMs } = this.needs.options();
    // Spreading an empty value adds nothing, so absent fields are left out of the message. Loading
    // time is rounded up to whole milliseconds: 1234.2 becomes 1235.
    const payload = {
      access_token: token,
      capabilities,
      ...(loadingMs && { loading_ms: Math.ceil(loadingMs()) }),
      ...(organizationId && { organization_id: organizationId }),
      ...(deviceCredential && { device_credential: deviceCredential }),
      ...(device && { device }),
    };
    // everybody waits for this answer, and a link that carries none has to be opened anew
    return channel.send(GATEWAY_MESSAGE.AUTH, payload, { timeoutMs: connectTimeoutMs });
  }

  private handleRefusal(reply: GatewayResult): void {
    // The refusal concerns a sign-in that has been replaced. Losing the connection leads to a new
    // attempt with the current one, without marking it as failed.
    if (this.needs.signIn.hasMovedOn) return this.lose("signed in anew meanwhile");
    // A positive reply also ends up here when its type isn't AUTH_OK, and it carries no error of
    // its own.
    const error = reply.ok ? { code: "WS_AUTH_FAILED", message: "Authentication failed" } : reply.error;
    switch (classifyAuthRefusal(error)) {
      case "authentication":
        return this.refuse(error);
      case "organization":
        return this.refuseOrganization({ ...error, code: GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED });
      case "connection":
        logTelemetry("gateway", "connect_failure", { code: error.code });
        this.needs.report(error);
        this.lose("auth failed");
    }
  }

  private refuseOrganization(error: GatewayError): void {
    // As in refuse, this has to precede the close to keep a reconnect from being scheduled.
    this.needs.signIn.failed = true;
    logTelemetry("gateway", "auth_failure", { code: error.code });
    this.needs.options().onOrganizationAccessDenied?.(error);
    this.lose("organization refused");
  }

  private becomeReady(): void {
    // Read before the flag is set, or the first connection would count as a reconnect too.
    const reconnected = this.hasConnected;
    this.hasConnected = true;
    this.startRevalidation();
    this.setStatus("ready");
    // Holds only after an unexpected ending, since disconnect clears the time.
    if (this.disconnectedAt !== undefined)
      logTelemetry("gateway", "reconnect", {
        attempt: this.reconnectAttempts,
        reconnectDuration: Date.now() - this.disconnectedAt,
      });
    this.disconnectedAt = undefined;
    this.connectedAt = Date.now();
    // Comes last, so that whatever the owner does in answer already finds the status "ready".
    this.needs.onReady({ reconnected });
  }

  /** Gives the connection up for a new one. */
  lose(reason: string): void {
    this.handleClose(this.epoch, 1006, reason);
  }

  /** The connection ended without anybody here wanting it. Runs once for each. */
  private handleClose(epoch: number, code: number, reason: string): void {
    // The epoch shuts out older connections; the missing socket shuts out a second call for this
    // one, since end has removed it by then.
    if (epoch !== this.epoch || !this.socket) return;
    // Topics and pending requests are counted before end, which lets the owner clear them.
    const { desiredSubscriptions, confirmedSubscriptions } = this.needs.topicCounts();
    logTelemetry("gateway", "disconnect", {
      reasonKind: "transport_disconnect",
      code,
      reason,
      connectedDuration: this.connectedDuration(),
      status: this.status,
      desiredTopics: desiredSubscriptions,
      confirmedTopics: confirmedSubscriptions,
      pendingRequests: this.needs.channel.pending.size,
    });
    this.disconnectedAt ??= Date.now();
    this.connectedAt = undefined;
    this.end("WS_DISCONNECTED", "connection closed unexpectedly");
    this.needs.options().onDisconnect?.();
    // Checked after the callback, which may itself have disconnected on purpose.
    if (!this.closing && !this.needs.signIn.failed) this.scheduleReconnect();
  }

  private end(code: string, message: string, closeCode?: number): void {
    this.health.stop();
    clearInterval(this.revalidationTimer);
    // A close reason goes along only with an explicit close code; otherwise the socket gets
    // neither.
    this.dropSocket(closeCode, closeCode === undefined ? undefined : code);
    this.needs.onEnd(code, message);
    this.setStatus("idle");
  }

  /** Doesn't wait for the close event: on a dead link it can take tens of seconds. */
  private dropSocket(code?: number, reason?: string): void {
    const { socket } = this;
    // Emptied before closing, so that the close event that follows isn't taken for an
    // interruption.
    this.socket = undefined;
    if (socket) closeQuietly(socket, code, reason);
  }

  private scheduleReconnect(): void {
    // One timer at a time: a second one would bring the next attempt forward and raise the count
    // twice.
    if (!this.needs.signIn.context || this.reconnectTimer !== undefined) return;
    // The delay is worked out from the count before it is raised, the callback gets the one after:
    // the first time backoffDelay receives 0 and onReconnecting 1.
    const delayMs = backoffDelay(this.reconnectAttempts++, this.needs.options());
    this.reconnectTimer = setTimeout(() => void this.ensureReady(), delayMs);
    this.needs.options().onReconnecting?.(this.reconnectAttempts, delayMs);
  }

  private stopWaitingToReconnect(): void {
    clearTimeout(this.reconnectTimer);
    this.reconnectTimer = undefined;
  }

  private failHealthProbe(message: string): void {
    // One is added because the count only rises in scheduleReconnect, which lose reaches
    // afterwards.
    logTelemetry("gateway", "heartbeat_timeout", {
      reconnectAttempt: this.reconnectAttempts + 1,
      ...this.needs.topicCounts(),
    });
    this.needs.report({ message });
    this.lose(message);
  }

  private startRevalidation(): void {
    const { tokenRevalidateIntervalMs, refreshAuth } = this.needs.options();
    // Off by default, as the default interval is 0; it also needs a refreshAuth to ask.
    if (tokenRevalidateIntervalMs <= 0 || !refreshAuth) return;
    this.revalidationTimer = setInterval(() => void this.revalidateToken(), tokenRevalidateIntervalMs);
  }

  private async revalidateToken(): Promise<void> {
    const { epoch } = this;
    const outcome = await this.needs.signIn.renew();
    // Only a refusal has consequences here, and only for the connection that was ready when the
    // check began.
    if (outcome === "refused" && epoch === this.epoch && this.status === "ready")
      this.refuse({
        code: "WS_TOKEN_REVALIDATION_FAILED",
        message: "Token revalidation failed: refreshAuth returned null",
      });
  }

  private connectedDuration(): number {
    // The start is set on becoming ready, so an attempt that fails during sign-in counts as 0.
    return this.connectedAt === undefined ? 0 : Date.now() - this.connectedAt;
  }

  private setStatus(status: GatewayStatus): void {
    // Setting the same status again tells nobody, so onStatusChange hears only real changes.
    if (this.status === status) return;
    this.status = status;
    this.needs.options().onStatusChange?.(status);
  }
}
