import {
  GATEWAY_ERROR,
  GATEWAY_LIMIT,
  GATEWAY_TOPIC,
  type GatewayPayload,
  type ResumeOkPayload,
  type ResumePayload,
  type SubscribeOkPayload,
  type SubscribePayload,
} from "#protocol/gateway.ts";
import type { Backend } from "../core/backend.ts";
import type { Identity } from "../core/session.ts";
import { toEventId, type EventLog } from "./eventLog.ts";
import { accountStream, type Hearer, type Hub } from "./hub.ts";
import { Refusal } from "./refusal.ts";
import { replayAll, replayTopics, type HeardTopic } from "./replay.ts";

interface Subscription extends HeardTopic {
  context: GatewayPayload | undefined;
}

/** What one signed-in window hears: the account's events always, other topics as it asks and has the right to. */
export class TopicsHeard {
  private readonly backend: Backend;
  private readonly log: EventLog;
  private readonly hub: Hub;
  private readonly who: Identity;
  private readonly hearer: Hearer;
  private readonly topics = new Map<string, Subscription>();

  constructor(backend: Backend, log: EventLog, hub: Hub, who: Identity, hearer: Hearer) {
    this.backend = backend;
    this.log = log;
    this.hub = hub;
    this.who = who;
    this.hearer = hearer;
    this.hear(GATEWAY_TOPIC.ACCOUNT);
  }

  /** Subscribes to all of the topics or none, so that the client knows what a refusal leaves it with. */
  subscribe({ topics, contexts = {} }: SubscribePayload): SubscribeOkPayload {
    const refused = topics.filter((topic) => !this.mayHear(topic, contexts[topic]));
    if (refused.length > 0)
      throw new Refusal(GATEWAY_ERROR.PERMISSION_DENIED, "these topics are not yours to hear", {
        topics: refused,
      });
    const added = topics.filter((topic) => !this.topics.has(topic));
    const room = GATEWAY_LIMIT.TOPICS - this.topics.size;
    if (added.length > room)
      throw new Refusal(GATEWAY_ERROR.TOO_MANY_TOPICS, "too many topics on one connection", {
        topics: added.slice(room),
      });
    const boundaries = topics.map((topic) => [topic, toEventId(this.hear(topic, contexts[topic]))] as const);
    return { topics, boundary_cursors: Object.fromEntries(boundaries) };
  }

  unsubscribe(topics: string[]): { topics: string[] } {
    for (const topic of topics) if (topic !== GATEWAY_TOPIC.ACCOUNT) this.leave(topic);
    return { topics };
  }

  resume(request: ResumePayload): ResumeOkPayload {
    const send = (text: string) => this.concernsThem(text) && this.hearer.send(text);
    return "cursors" in request
      ? replayTopics(this.log, send, this.topics, request.cursors)
      : replayAll(this.log, send, this.topics, request.cursor);
  }

  /** Judges all topics anew, or the one given. Answers those that this ended. */
  reviewRights(only?: string): string[] {
    const asked = only === undefined ? [...this.topics.keys()] : [only];
    const ended = asked.filter((topic) => {
      const heard = this.topics.get(topic);
      return heard && !this.mayHear(topic, heard.context);
    });
    for (const topic of ended) this.leave(topic);
    return ended;
  }

  end(): void {
    for (const topic of this.topics.keys()) this.leave(topic);
  }

  /** Starts live delivery of a topic, or renews it. Answers its newest event. */
  private hear(topic: string, context?: GatewayPayload): number {
    const stream = topic === GATEWAY_TOPIC.ACCOUNT ? accountStream(this.who.userId) : topic;
    const liveFrom = this.log.newestOf(stream);
    this.hub.join(stream, this.hearer);
    this.topics.set(topic, { stream, liveFrom, context });
    return liveFrom;
  }

  private leave(topic: string): void {
    const heard = this.topics.get(topic);
    if (heard) this.hub.leave(heard.stream, this.hearer);
    this.topics.delete(topic);
  }

  /**
   * Whether an event concerns the person. What was told in an organisation that they have left since doesn't; that they
   * left it does.
   */
  private concernsThem(text: string): boolean {
    const [, type, organizationId] =
      /^\{[^{]*?"type":"([^"]+)"[^{]*?"organization_id":"([^"]+)"/.exec(text) ?? [];
    if (!organizationId || type?.startsWith("organization.")) return true;
    return this.backend.sessions.roleIn(organizationId, this.who.userId) !== null;
  }

  private mayHear(topic: string, context: GatewayPayload | undefined): boolean {
    return topic === GATEWAY_TOPIC.ACCOUNT || this.backend.gateway.mayHear(this.who, topic, context);
  }
}
