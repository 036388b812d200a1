import type { GatewayEnvelope, GatewayPayload } from "#protocol/gateway.ts";
import type { Identity } from "./session.ts";

/** `context` is what the subscriber adds to its request, such as the id of a share link. */
export type TopicJudge = (who: Identity, id: string, context?: GatewayPayload) => boolean;

interface GatewayRequest {
  who: Identity;
  /** Names one window's connection, from sign-in until it ends. */
  connectionId: string;
  payload: GatewayPayload;
  envelope: GatewayEnvelope;
}

/**
 * Answers a kind of request. The answer goes back as "<type>.ok"; an `ApiFailure` that it throws refuses the request.
 */
export type GatewayHandler = (request: GatewayRequest) => GatewayPayload | Promise<GatewayPayload>;

/** Where the backend's parts tell the gateway what it can't know: who may hear their topics, and what to answer. */
export function createGatewayDesk() {
  const judges = new Map<string, TopicJudge>();
  const handlers = new Map<string, GatewayHandler>();
  const endings = new Set<(connectionId: string) => void>();

  return {
    /** Decides about every topic made of this prefix, a dot and an id. Topics that nobody judges don't exist. */
    judgeTopics(prefix: string, judge: TopicJudge) {
      judges.set(prefix, judge);
    },
    answer(type: string, handler: GatewayHandler) {
      handlers.set(type, handler);
    },
    onConnectionEnd(listener: (connectionId: string) => void) {
      endings.add(listener);
    },

    mayHear(who: Identity, topic: string, context?: GatewayPayload): boolean {
      // an id may have dots in it, and so may a prefix: the longest one that somebody judges counts
      for (let dot = topic.lastIndexOf("."); dot > 0; dot = topic.lastIndexOf(".", dot - 1)) {
        const judge = judges.get(topic.slice(0, dot));
        const id = topic.slice(dot + 1);
        if (judge) return id !== "" && judge(who, id, context);
      }
      return false;
    },
    handlerOf: (type: string) => handlers.get(type),
    // ---- The gateway fills these in

    /** The chat sessions that the user has before them, one a window. */
    sessionsInView: (_userId: string): string[] => [],
    /**
     * Asks the judge again about everybody who hears the topic of this prefix and id. To be called whenever
     * somebody lost a right to it, as by the end of a share: until then they go on hearing it.
     */
    reviewTopics: (_prefix: string, _id: string): void => undefined,
    connectionEnded(connectionId: string) {
      for (const listener of endings) listener(connectionId);
    },
  };
}

export type GatewayDesk = ReturnType<typeof createGatewayDesk>;
