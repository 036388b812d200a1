import type { StoreApi } from "zustand";
import { readSharedName } from "#protocol/collab.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { createAccountRecords } from "#src/services/accountRecords.ts";
import { withTimeout } from "#src/services/flow.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { createLogger } from "#src/services/log.ts";
import { useConnectionStateStore } from "./connectionState.ts";

/**
 * What somebody wrote without a connection gets to the server as soon as there is one, also when they have closed its tab
 * since, and nobody opens it again.
 */

/** How long edits are on their way before they count as waiting. */
const ON_THE_WAY_MS = 1_000;
/**
 * How long after connecting waiting edits are sent: what somebody is looking at sends its own by itself before that.
 */
const AFTER_CONNECTING_MS = 5_000;

const log = createLogger("Collab");
const { read, change } = createAccountRecords("waiting-copies", 1, { copies: "documentName" });

/** Writes down whether the copy of a document holds edits that the server lacks, for whichever window comes next. */
export function watchWaitingEdits(documentName: string, hasUnsent: () => boolean) {
  /** What an earlier window has written down isn't known. */
  let isNoted: boolean | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const note = (isWaiting: boolean) => {
    clearTimeout(timer);
    timer = undefined;
    if (isWaiting === isNoted) return;
    isNoted = isWaiting;
    change("copies", (copies) =>
      isWaiting ? copies.put({ documentName }) : copies.delete(documentName),
    ).catch((error: unknown) => log.warn("edits wait until their document is opened again:", error));
  };
  return {
    follow(isLevel: boolean) {
      if (hasUnsent()) timer ??= setTimeout(() => note(hasUnsent()), ON_THE_WAY_MS);
      else if (isLevel) note(false);
      // another window may write it down meanwhile
      else isNoted = undefined;
    },
    end() {
      clearTimeout(timer);
      if (hasUnsent()) note(true);
    },
  };
}

interface Session {
  status: string;
}

/** Opening it, as far as that went: one that can't be opened now has its turn at the next connection. */
export async function statusOnceOpened<State extends Session>(
  store: StoreApi<State>,
  isThere: (state: State) => boolean,
): Promise<State["status"]> {
  const { promise, resolve } = Promise.withResolvers<State["status"]>();
  const follow = () => {
    const state = store.getState();
    if (state.status !== "loading" && (state.status !== "ready" || isThere(state))) resolve(state.status);
  };
  const end = store.subscribe(follow);
  follow();
  return withTimeout(promise, OPENING_MS, "failed").finally(end);
}

const OPENING_MS = 20_000;

export interface WaitingResource {
  id: string;
  organizationId: string;
}

interface Sender {
  /** Opens it without showing it, and closes it once the server has everything. */
  send(resource: WaitingResource): Promise<void>;
  /** Lists resources with something that doesn't stand in their shared document. */
  listOthers?(): Promise<readonly WaitingResource[]>;
}

const senders = new Map<string, Sender>();

/** Called once for each type of resources, when the window starts. */
export function sendWaitingEdits(type: "doc" | "slide" | "table", sender: Sender): void {
  const isFirst = senders.size === 0;
  senders.set(type, sender);
  if (!isFirst) return;
  const follow = (phase: string, before?: string) => {
    if (phase === "connected" && before !== phase) sendSoon();
  };
  follow(useConnectionStateStore.getState().phase);
  useConnectionStateStore.subscribe(({ phase }, { phase: before }) => follow(phase, before));
}

let sending: ReturnType<typeof setTimeout> | undefined;

function sendSoon(): void {
  clearTimeout(sending);
  sending = setTimeout(() => {
    // one window after the other: what one has open itself, it leaves to the next
    navigator.locks
      .request("waiting-edits", sendAll)
      .catch((error: unknown) => log.warn("edits go on waiting on this computer:", error));
  }, AFTER_CONNECTING_MS);
}

async function sendAll(): Promise<void> {
  if (!accounts().userId()) return;
  const copies = await read("copies", (all) => answerTo<{ documentName: string }[]>(all.getAll()));
  for (const [type, { send, listOthers }] of senders) {
    const waiting = new Map((await listOthers?.())?.map((resource) => [resource.id, resource]));
    for (const { documentName } of copies) {
      const named = readSharedName(documentName);
      if (named?.type === type) waiting.set(named.id, named);
    }
    for (const resource of waiting.values())
      await send(resource).catch((error: unknown) => log.info("it goes on waiting on this computer:", error));
  }
}
