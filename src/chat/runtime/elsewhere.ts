import {
  type AnswerElsewhere,
  type CallElsewhere,
  type CallsElsewhere,
  NOT_MINE,
  type PassedOn,
  type RequestElsewhere,
  type StreamBatch,
  WATCH_LASTS_MS,
  WHEN_ELSEWHERE,
} from "#protocol/agent/elsewhere.ts";
import type { EngineStreamMessage } from "#protocol/agent/events.ts";
import type { InteractionAnswer } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { GUEST_TOPIC_PREFIX } from "#protocol/api/sessionShare.ts";
import { GATEWAY_TOPIC } from "#protocol/gateway.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { errorCodeOf, inWords } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { resolveRunLocation, type RunLocation } from "#src/spaces/runLocation.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { sharedQuery } from "./guestSessions.ts";
import { projectionOf } from "./runState.ts";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";
import { useChatStore } from "./useChatStore.ts";

/** Agents that work on another of the person's devices: what people do with them here, and how they are heard. */

const log = createLogger("OtherDevices");
const RENEWAL_MS = WATCH_LASTS_MS / 3;
/** The server gives up before. */
const PATIENCE_MS = 70_000;

export const worksElsewhere = (sessionId: string): boolean => {
  const run = projectionOf(sessionId);
  return run?.busy === true && !run.runtimeBusy;
};

/** An agent works in it on another device; or nobody does, and its files are there. */
export function belongsElsewhere(sessionId: string): boolean {
  if (guestShareOf(sessionId)) return true;
  if (projectionOf(sessionId)?.busy) return worksElsewhere(sessionId);
  return homeOf(sessionId) === "remote";
}

/** Where a new run of the conversation would work. */
function homeOf(sessionId: string): RunLocation {
  const session = useChatStore.getState().getSessionById(sessionId);
  const spaceId = session?.workspace_id ?? session?.space_id;
  return resolveRunLocation({ targetDeviceId: session?.target_device_id, spaceId });
}

/** Its workspace has come to this device, and an agent still works in it on the last one. */
const isLeftBehind = (sessionId: string): boolean =>
  !guestShareOf(sessionId) && worksElsewhere(sessionId) && homeOf(sessionId) === "local";

export const useBelongsElsewhere = (sessionId: string | null) => useWhereabouts(sessionId, belongsElsewhere);
export const useLeftBehind = (sessionId: string) => useWhereabouts(sessionId, isLeftBehind);

function useWhereabouts(sessionId: string | null, ask: (sessionId: string) => boolean): boolean {
  const read = () => sessionId !== null && ask(sessionId);
  // each of them says where it belongs
  useDeviceStore(read);
  useSpaceStore(read);
  return useChatRuntimeStore(read);
}

/**
 * The one door for what people do with a conversation's agent, on whichever of their devices that is. The table says who
 * is asked (`WHEN_ELSEWHERE`). Fails with a sentence where that device can't be reached or refuses, and with the code
 * `NOT_MINE` when nobody knows of it any more.
 */
export async function askAgent<Name extends PassedOn>(
  sessionId: string,
  name: Name,
  request: RequestElsewhere<Name>,
): Promise<AnswerElsewhere<Name>> {
  const { call, of } = WHEN_ELSEWHERE[name];
  if (of === "run" || !belongsElsewhere(sessionId)) {
    const answer = askHere(sessionId, name, request);
    const isKnown = await answer.then(
      (given) => (given as Partial<InteractionAnswer>).status !== "not_found",
      (error) => errorCodeOf(error) !== NOT_MINE,
    );
    if (isKnown || !belongsElsewhere(sessionId)) return answer;
  }
  return (await askElsewhere(sessionId, call, request as never)) as AnswerElsewhere<Name>;
}

/** Asks this computer's own engine, wherever the conversation belongs. */
export async function askHere<Name extends PassedOn>(
  sessionId: string,
  name: Name,
  request: object,
): Promise<AnswerElsewhere<Name>> {
  const operation = norvane()?.agentEngine?.[name] as
    | ((request: object) => Promise<AnswerElsewhere<Name>>)
    | undefined;
  if (!operation) throw new Error("This window has no agent engine.");
  const organizationId =
    useChatStore.getState().getSessionById(sessionId)?.organization_id ?? accounts().organizationId() ?? "";
  return operation({ ...request, sessionId, organizationId });
}

/** Asks the device on which the session's agent works to do something. Fails with a sentence for the person. */
export async function askElsewhere<Kind extends keyof CallsElsewhere>(
  sessionId: string,
  kind: Kind,
  input: CallsElsewhere[Kind]["input"],
): Promise<CallsElsewhere[Kind]["answer"]> {
  const body = { kind, input, ...sharedQuery(sessionId) } as unknown as CallElsewhere;
  const answer = await inWords(
    apiService.call(CHAT.REMOTE(sessionId), { body, timeoutMs: PATIENCE_MS }),
    i18n.t("common:apiErrors.TASK_TIMEOUT", "设备没有及时响应，请稍后重试"),
  );
  return answer as CallsElsewhere[Kind]["answer"];
}

/**
 * Tells what an agent says and does while it works on another device, until the returned function is called. With the
 * end of its run it falls silent, before that run is closed here, and once the conversation belongs here. Where nobody
 * works, it still tells what waits there.
 */
export function hearElsewhere(
  sessionId: string,
  receive: (message: EngineStreamMessage) => void,
  onSilence: () => void,
): Unsubscribe {
  let heard: "run" | "rest" | undefined;
  let endHearing: Unsubscribe | undefined;
  const follow = () => {
    const isAtRest = !guestShareOf(sessionId) && belongsElsewhere(sessionId);
    const next = worksElsewhere(sessionId) ? "run" : isAtRest ? "rest" : undefined;
    if (next === heard) return;
    const last = heard;
    heard = next;
    endHearing?.();
    endHearing = undefined;
    if (last === "run" || !next) onSilence();
    if (next)
      endHearing = watch(sessionId, (message) => {
        if (next === "run" || isOfRest(message)) receive(message);
      });
  };
  follow();
  const ends = [useChatRuntimeStore, useSpaceStore, useDeviceStore].map((store) => store.subscribe(follow));
  return () => {
    for (const end of ends) end();
    endHearing?.();
  };
}

/** Messages that nobody has sent yet, and subagents that go on in the background. */
const isOfRest = (message: EngineStreamMessage): boolean =>
  "event" in message && /^agent\.stream\.(run_sync|message_(de)?queued|subagent_)/.test(message.event.type);

function watch(sessionId: string, receive: (message: EngineStreamMessage) => void): Unsubscribe {
  /** Another one each time that all is told anew: what was still on its way to the last one is old. */
  let watcher: string | undefined;
  let lastNumber = 0;

  const begin = () => {
    watcher = crypto.randomUUID();
    lastNumber = 0;
    return askElsewhere(sessionId, "watch", { watcher, isRenewal: false });
  };
  const beginAnew = () => {
    receive({ sessionId, control: "seq-gap" });
    return begin();
  };
  const renew = async () => {
    if (!watcher) return;
    const asked = watcher;
    const { isHeard } = await askElsewhere(sessionId, "watch", { watcher, isRenewal: true });
    // that device has slept, or Norvane was started anew there
    if (!isHeard && asked === watcher) await beginAnew();
  };
  const trying = (attempt: () => Promise<unknown>) =>
    void attempt().catch((error) => log.info("the agent isn't heard:", sessionId.slice(0, 8), error));

  const shareId = guestShareOf(sessionId);
  const topic = shareId ? `${GUEST_TOPIC_PREFIX}.${shareId}` : GATEWAY_TOPIC.agentSession(sessionId);
  const end = subscribeGatewayTopic(topic, {
    onStatus: (status) => {
      if (status === "connected" && !watcher) trying(begin);
    },
    onReconnected: () => trying(beginAnew),
    onEvent({ type, payload }) {
      const batch = payload as unknown as StreamBatch;
      if (type !== "chat.session.stream" || batch.watcher !== watcher || batch.number <= lastNumber) return;
      if (batch.number > lastNumber + 1) return trying(beginAnew);
      lastNumber = batch.number;
      for (const message of batch.messages) receive(message);
    },
  });
  const renewals = setInterval(() => trying(renew), RENEWAL_MS);
  return () => {
    clearInterval(renewals);
    end();
    if (watcher) trying(() => askElsewhere(sessionId, "unwatch", { watcher: watcher! }));
  };
}
