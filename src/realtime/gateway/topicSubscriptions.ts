/*
 * Keeps two sets of topics in step: those that holders want and those the current connection has
 * confirmed. New wishes are gathered for one microtask and asked for in a single request. A
 * successful reply confirms the topics and starts their catch-up, a refusal that names topics
 * drops them, and a passing failure leaves them wanted and sets a timer for another try. Wishes
 * outlive a connection while confirmations don't, so whatever is wanted but unconfirmed is the
 * work still to do.
 */
import { GATEWAY_MESSAGE, type GatewayMessage, type GatewayPayload } from "#protocol/gateway.ts";
import { createLogger } from "#src/services/log.ts";
import { logTelemetry } from "../telemetry.ts";
import { backoffDelay } from "./backoff.ts";
import type { ConnectionLink } from "./connectionLink.ts";
import type { EventLedger } from "./eventLedger.ts";
import { isDefinitiveRefusal, isTeardown, refusedTopics } from "./refusals.ts";
import { failure, notReadyResult } from "./results.ts";
import { readCursors, TopicRecovery } from "./topicRecovery.ts";
import type { GatewayResult } from "./types.ts";

const log = createLogger("WsGatewayClient");

interface DesiredTopic {
  /** Those who want the topic. It ends with the last of them. */
  holders: Set<string>;
  /**
   * The last context that was given. A later holder that brings none leaves it as it is.
   */
  context: GatewayPayload | undefined;
}

interface Waiter {
  topics: string[];
  resolve(result: GatewayResult): void;
}

type Refusal = Extract<GatewayResult, { ok: false }>;

/** Keeps the topics that somebody in the window wants subscribed, on this connection and the next ones. */
export class TopicSubscriptions {
  readonly desired = new Map<string, DesiredTopic>();
  /** The topics that are confirmed on the current connection. */
  readonly confirmed = new Set<string>();
  private readonly link: ConnectionLink;
  private readonly ledger: EventLedger;
  private readonly recovery: TopicRecovery;
  /**
   * Callers that no request covers yet. Whoever takes them empties the list with splice, so each
   * is answered from one place.
   */
  private waiters: Waiter[] = [];
  /**
   * Goes back to 0 only when nothing is missing and catch-up succeeded, so the backoff keeps
   * growing over partial successes.
   */
  private retryAttempts = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set only for a run that the retry timer started; while it is set, no further retry is
   * scheduled.
   */
  private reconciliation: Promise<boolean> | undefined;
  /** Whether the server refused for good without naming a topic: asking again would change nothing. */
  private isBlocked = false;

  constructor(link: ConnectionLink, ledger: EventLedger) {
    this.link = link;
    this.ledger = ledger;
    this.recovery = new TopicRecovery(link, ledger);
  }

  get missing(): string[] {
    return [...this.desired.keys()].filter((topic) => !this.confirmed.has(topic));
  }

  /**
   * Records the wish without sending anything. Asking twice as the same holder counts once,
   * because holders form a set.
   */
  want(topics: readonly string[], holder: string, context?: GatewayPayload): void {
    for (const topic of topics) {
      const known = this.desired.get(topic);
      if (known) {
        known.holders.add(holder);
        known.context = context ?? known.context;
      } else this.desired.set(topic, { holders: new Set([holder]), context });
    }
  }

  /** Resolves once the topics are subscribed and caught up. Calls of one moment share one request. */
  subscribe(topics: readonly string[], holder: string, context?: GatewayPayload): Promise<GatewayResult> {
    this.want(topics, holder, context);
    return new Promise((resolve) => {
      this.waiters.push({ topics: [...topics], resolve });
      // Only the first waiter of a batch queues the flush. Two calls in a row make the length 1,
      // then 2, so one flush serves both; the flush empties the list, and the next call begins a
      // new batch.
      if (this.waiters.length === 1) queueMicrotask(() => void this.flushPendingSubscribes());
    });
  }

  /**
   * Forgets the topics before looking at the connection, so that a release while offline also
   * keeps them from being subscribed on the next one.
   */
  async unsubscribe(topics: readonly string[], holder: string): Promise<GatewayResult> {
    // With holders A and B on a topic, A's release leaves it out of this list and B's puts it in.
    const ended = topics.filter((topic) => this.letGo(topic, holder));
    for (const topic of ended) this.forget(topic);
    if (!this.link.isReady()) return notReadyResult();
    if (ended.length === 0)
      return { ok: true, type: `${GATEWAY_MESSAGE.UNSUBSCRIBE}.ok`, requestId: "", payload: { topics: [] } };
    return this.link.send(GATEWAY_MESSAGE.UNSUBSCRIBE, { topics: ended });
  }

  /** Takes an event; true when catch-up holds it back or drops it. */
  routeSubscriptionRecoveryEvent(message: GatewayMessage): boolean {
    return this.recovery.routeSubscriptionRecoveryEvent(message);
  }

  /** A new connection starts with nothing subscribed. Events may arrive before the answer that says so. */
  startConnection(): void {
    this.confirmed.clear();
    this.isBlocked = false;
    this.recovery.prepareSubscriptionRecovery([...this.desired.keys()]);
  }

  /**
   * Subscribes and catches up everything that the connection lacks. Returns false when the connection can't go
   * on; topics that failed for a passing reason are no such case, `scheduleSubscriptionReconciliation` sees to them.
   */
  async reconcileSubscriptions(): Promise<boolean> {
    // Taken before the first await, so that a reply that comes after the connection has changed
    // isn't applied to the new one.
    const epoch = this.link.epoch();
    // Reads the gap anew each round, which picks up topics wanted meanwhile. If a, b and c are
    // missing and b is refused by name, b is dropped and the next round asks for a and c. A round
    // that neither confirms nor drops a topic leaves the loop.
    for (let missing = this.missing; missing.length > 0; missing = this.missing) {
      const reply = await this.request(missing);
      if (!this.link.isOpen(epoch)) return false;
      if (reply.ok) {
        if (!(await this.confirmSubscriptionTopics(missing, reply.payload))) return false;
      } else if (!isDefinitiveRefusal(reply)) {
        // In a run started by the timer this schedules nothing, since that run still counts as
        // under way; the timer's own cleanup schedules the next try. In a direct call the timer is
        // set here.
        this.recordSubscriptionTransientFailure(reply);
        break;
      } else if (this.dropFailedSubscribeTopics(reply, missing, "syncSubscriptions").length === 0) {
        this.isBlocked = true;
        break;
      }
    }
    return this.link.isOpen(epoch);
  }

  /** Tries the missing topics again after a while, when there are any. */
  scheduleSubscriptionReconciliation(): void {
    // At most one timer or timed run exists at a time. A refusal that named no topic stops the
    // retries until a new connection, a success or a refusal with names clears the block.
    const isIdle = this.retryTimer === undefined && !this.reconciliation && !this.isBlocked;
    const retrying = this.missing.length;
    if (!isIdle || retrying === 0 || !this.link.isOpen(this.link.epoch())) return;
    // The delay is worked out from the count before it goes up: the first retry passes 0, while
    // the telemetry below reports attempt 1.
    const backoffMs = backoffDelay(this.retryAttempts++, this.link.options());
    logTelemetry("gateway", "subscription_retry", {
      attempt: this.retryAttempts,
      backoffMs,
      ...this.counts(),
      retrySubscriptions: retrying,
    });
    this.retryTimer = setTimeout(() => {
      this.retryTimer = undefined;
      // The field must be cleared before scheduling again, or the check for a run under way would
      // end the chain of retries.
      this.reconciliation = this.reconcileSubscriptions().finally(() => {
        this.reconciliation = undefined;
        this.scheduleSubscriptionReconciliation();
      });
    }, backoffMs);
  }

  /** The connection is gone: whoever waits for it hears why. The wanted topics stay wanted. */
  endConnection(code: string, message: string): void {
    clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
    this.recovery.discardSubscriptionRecoveryGeneration();
    this.confirmed.clear();
    // Reaches only callers still in the queue. Those that a flush has already taken get their
    // answer from the outcome of its request.
    for (const { resolve } of this.waiters.splice(0)) resolve(failure("", { code, message }));
  }

  /** The server no longer delivers this topic. */
  drop(topic: string): void {
    // Removes the topic whatever holders it has. If one of them unsubscribes later, the topic is
    // unknown and no request goes out for it.
    this.forget(topic);
  }

  counts() {
    return { desiredSubscriptions: this.desired.size, confirmedSubscriptions: this.confirmed.size };
  }

  private async flushPendingSubscribes(): Promise<void> {
    const waiters = this.waiters.splice(0);
    // The queue can be empty here when the connection ended between the call and this microtask.
    if (waiters.length === 0) return;
    if (!this.link.isReady()) return answer(waiters, notReadyResult());

    const asked = new Set(waiters.flatMap(({ topics }) => topics));
    // Asks only for what is missing: with a confirmed and b not, a batch for both sends b alone.
    const topics = this.missing.filter((topic) => asked.has(topic));
    const reply = topics.length > 0 ? await this.request(topics) : alreadySubscribed([...asked]);
    if (reply.ok) {
      // Not awaited, so each waiter depends on its own topics and not on the whole batch. The call
      // runs synchronously until recovery has been started, so the waiters below ask about a
      // catch-up that is already under way.
      void this.confirmSubscriptionTopics(topics, reply.payload);
      for (const waiter of waiters) void this.answerWhenCaughtUp(waiter, reply);
    } else if (isDefinitiveRefusal(reply)) {
      // The refused topics are dropped while the arguments are evaluated, so the retry scheduled
      // inside no longer includes them.
      this.answerRefused(waiters, reply, this.dropFailedSubscribeTopics(reply, topics, "subscribe"));
    } else {
      // The callers hear of the failure at once, but their topics stay wanted and are tried again
      // without them.
      this.recordSubscriptionTransientFailure(reply);
      answer(waiters, reply);
    }
  }

  private async answerWhenCaughtUp({ topics, resolve }: Waiter, reply: GatewayResult): Promise<void> {
    const isCaughtUp = await this.recovery.whenSettled(topics);
    const error = { code: "WS_CATCHUP_FAILED", message: "subscription catch-up did not complete" };
    resolve(isCaughtUp ? reply : failure(reply.requestId, error));
  }

  /** Tells those whose topics were refused; the others come again with the next try. */
  private answerRefused(waiters: Waiter[], refusal: Refusal, dropped: string[]): void {
    if (dropped.length === 0) {
      this.isBlocked = true;
      return answer(waiters, refusal);
    }
    // One refused topic fails the whole request. If one waiter asked for a, another for b, and b
    // is refused, the second gets the refusal and the first a not-ready result, while a stays
    // wanted for the retry.
    for (const { topics, resolve } of waiters)
      resolve(topics.some((topic) => dropped.includes(topic)) ? refusal : notReadyResult());
    this.scheduleSubscriptionReconciliation();
  }

  private request(topics: string[]): Promise<GatewayResult> {
    // Must come before the send, because recovery has to be prepared for events that overtake the
    // reply.
    this.recovery.prepareSubscriptionRecovery(topics);
    const contexts = topics.flatMap((topic) => {
      const context = this.desired.get(topic)?.context;
      return context ? [[topic, context] as const] : [];
    });
    return this.link.send(GATEWAY_MESSAGE.SUBSCRIBE, {
      topics,
      ...(contexts.length > 0 && { contexts: Object.fromEntries(contexts) }),
    });
  }

  /**
   * Resolves to whether the wanted topics caught up. They count as confirmed before that, so a
   * concurrent request doesn't ask for them again.
   */
  private async confirmSubscriptionTopics(topics: string[], payload: GatewayPayload): Promise<boolean> {
    this.isBlocked = false;
    const wanted = topics.filter((topic) => this.desired.has(topic));
    for (const topic of wanted) this.confirmed.add(topic);
    // given up while the request was under way
    const unwanted = topics.filter((topic) => !this.desired.has(topic));
    // Without this the server would go on delivering topics that have no holder left.
    if (unwanted.length > 0) void this.link.send(GATEWAY_MESSAGE.UNSUBSCRIBE, { topics: unwanted });

    const isCaughtUp = await this.recovery.recover(wanted, readCursors(payload["boundary_cursors"]));
    if (isCaughtUp) this.finishSubscriptionReconciliationIfComplete();
    return isCaughtUp;
  }

  private finishSubscriptionReconciliationIfComplete(): void {
    // Other topics may still be missing after this batch; the attempt count and the link's notice
    // wait for the last of them.
    if (this.missing.length > 0) return;
    if (this.retryAttempts > 0)
      logTelemetry("gateway", "subscription_reconciled", { attempts: this.retryAttempts, ...this.counts() });
    this.retryAttempts = 0;
    this.link.onInLine();
  }

  private recordSubscriptionTransientFailure(reply: Refusal): void {
    // A request that failed because the connection was torn down is neither logged nor retried
    // here; the topics stay wanted.
    if (isTeardown(reply)) return;
    const { code } = reply.error;
    const event = code === "WS_REQUEST_TIMEOUT" ? "subscription_timeout" : "subscription_retryable_failure";
    logTelemetry("gateway", event, { code, ...this.counts(), retrySubscriptions: this.missing.length });
    this.scheduleSubscriptionReconciliation();
  }

  /**
   * Returns the topics it dropped. An empty list means that the refusal named none, and then
   * nothing is dropped and the caller sets the block.
   */
  private dropFailedSubscribeTopics(reply: Refusal, requested: string[], source: string): string[] {
    const { code } = reply.error;
    const refused = refusedTopics(reply, requested);
    if (refused.length === 0) {
      log.warn(
        "definitive subscription failure omitted culprit topics: source=%s code=%s desiredTopics=%d",
        source,
        code,
        this.desired.size,
      );
      logTelemetry("gateway", "subscription_permission_unscoped", { code, ...this.counts() });
      return refused;
    }
    this.isBlocked = false;
    for (const topic of refused) this.forget(topic);
    log.warn(
      "dropped definitive failed subscription: source=%s code=%s topics=%s desiredTopics=%d",
      source,
      code,
      refused.join(","),
      this.desired.size,
    );
    logTelemetry("gateway", "subscription_permission_denied", {
      code,
      failedSubscriptions: refused.length,
      ...this.counts(),
    });
    return refused;
  }

  /** Takes somebody off a topic; true when nobody wants it any more. */
  private letGo(topic: string, holder: string): boolean {
    // A holder that isn't on the topic, or has already left it, yields false, so a repeated
    // release can't end the topic a second time.
    const holders = this.desired.get(topic)?.holders;
    return holders !== undefined && holders.delete(holder) && holders.size === 0;
  }

  private forget(topic: string): void {
    this.desired.delete(topic);
    this.confirmed.delete(topic);
    this.ledger.forget(topic);
    this.recovery.forget(topic);
  }
}

/**
 * Has the form of a server's success, so the flush treats a batch that needs no request like any
 * other and still waits for catch-up.
 */
function alreadySubscribed(topics: string[]): GatewayResult {
  return { ok: true, type: GATEWAY_MESSAGE.SUBSCRIBE_OK, requestId: "", payload: { topics } };
}

function answer(waiters: Waiter[], result: GatewayResult): void {
  for (const { resolve } of waiters) resolve(result);
}
