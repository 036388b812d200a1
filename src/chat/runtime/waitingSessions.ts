import { useSyncExternalStore } from "react";
import { guestShareOf } from "./sharedSessionAccess.ts";
import { type ChatRuntimeState, useChatRuntimeStore } from "./useChatRuntimeStore.ts";
import { type ChatState, useChatStore } from "./useChatStore.ts";

type Waiting = Pick<ChatState, "pendingApprovalBySessionId" | "pendingAskUserBySessionId"> &
  Pick<ChatRuntimeState, "runProjectionBySessionId">;

/**
 * The conversations whose agent can't go on without the person, on whichever device it works. Answers the same list as
 * long as nothing of it has changed.
 */
export const waitingSessions = (): readonly string[] => sessionsIn(currentWaiting());

export const useWaitingSessions = (): readonly string[] =>
  useSyncExternalStore(onWaitingChange, waitingSessions);

/** Calls back whenever other sessions wait for the person. */
export function onWaitingChange(listener: () => void): () => void {
  let known = waitingSessions();
  const compare = () => {
    const next = waitingSessions();
    if (next === known) return;
    known = next;
    listener();
  };
  const ends = [useChatStore.subscribe(compare), useChatRuntimeStore.subscribe(compare)];
  return () => ends.forEach((end) => end());
}

function currentWaiting(): Waiting {
  const { pendingApprovalBySessionId, pendingAskUserBySessionId } = useChatStore.getState();
  const { runProjectionBySessionId } = useChatRuntimeStore.getState();
  return { pendingApprovalBySessionId, pendingAskUserBySessionId, runProjectionBySessionId };
}

let last: { of: Waiting; sessions: readonly string[] } | undefined;

/** Asked at every change of two large stores, most of which are none of these. */
function sessionsIn(waiting: Waiting): readonly string[] {
  const isSame = (Object.keys(waiting) as (keyof Waiting)[]).every(
    (name) => last?.of[name] === waiting[name],
  );
  if (last && isSame) return last.sessions;
  const { pendingApprovalBySessionId, pendingAskUserBySessionId, runProjectionBySessionId } = waiting;
  // what an agent of this computer asks is known; of others, the server knows that they wait
  const elsewhere = Object.keys(runProjectionBySessionId).filter((id) => {
    const { localStatus, authoritativeRunState } = runProjectionBySessionId[id]!;
    return !localStatus && authoritativeRunState?.status === "waiting_user";
  });
  const all = [
    ...Object.keys(pendingApprovalBySessionId),
    ...Object.keys(pendingAskUserBySessionId),
    ...elsewhere,
  ];
  // a colleague's agent waits for them
  const found = new Set(all.filter((id) => guestShareOf(id) === undefined));
  const isSameList = last?.sessions.length === found.size && last.sessions.every((id) => found.has(id));
  last = { of: waiting, sessions: isSameList ? last!.sessions : [...found] };
  return last.sessions;
}
