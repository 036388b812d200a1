import type { Doc } from "yjs";
import {
  type CollabAuthPreflight,
  RECORD_COMMENT_MESSAGE,
  type RecordCommentMessage,
  type RecordRefusal,
} from "#protocol/api/table.ts";
import { sharedName } from "#protocol/collab.ts";
import { CELLS_REFUSED, RECORDS_DELETED } from "#protocol/tables/liveTable.ts";
import type { TableField, TableInfo, TableView } from "#protocol/tables/model.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { collabUserOf } from "#src/accounts/collabUser.ts";
import {
  acquireSharedCollabProvider,
  type CollabLease,
  type CopyContent,
  followDisconnectLimit,
} from "#src/realtime/collabDocument.ts";
import type { CollabProvider, CollabProviderState } from "#src/realtime/collabProvider.ts";
import { readCopyOf } from "#src/realtime/collabCopies.ts";
import { reportCollabFallback } from "#src/realtime/collabServices.ts";
import { CollabStatus } from "#src/realtime/collabStatus.ts";
import { takeLeft } from "#src/realtime/takeLeft.ts";
import { watchWaitingEdits } from "#src/realtime/waitingCopies.ts";
import { getApiAccessToken } from "#src/services/apiAdapter.ts";
import { COLLAB_WS_URLS } from "#src/services/apiConfig.ts";
import { delay } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { memberNames } from "../members.ts";
import { tellConflicts, tellRefusal } from "../notices.ts";
import type { ServerListener, TableServer } from "../server.ts";
import { isRealConflict, isSilence } from "../session/outbox.ts";
import type { OwnPlace } from "../types.ts";
import { createLiveTable, type LiveTable } from "./liveTable.ts";
import { bringLeft } from "./bringLeft.ts";
import { writtenIn } from "./leftEdits.ts";
import { isKnownHere, meetPeople } from "./people.ts";
import {
  overwrittenText,
  parseRecordDeletedNotices,
  tellDeletedFields,
  tellDeletedBy,
  tellNotTaken,
  tellRefused,
  tellReturn,
} from "./returnNotices.ts";
import { acquireTableUndoManager } from "./undoManager.ts";
import {
  cellKey,
  judgeReturn,
  lasting,
  type LiveWrite,
  refusedOf,
  sendByRequests,
  takenOut,
  writtenByStep,
} from "./unsentEdits.ts";

export interface LiveLinkOptions {
  table: Pick<TableInfo, "id" | "organization_id">;
  requests: TableServer;
  /** The fields and views as the server has them, and up to which version the window knows the records. */
  look(): { fields: readonly TableField[]; views: readonly TableView[]; version: number };
  /** Requests are under way whose answers belong to the time before the document, or it lacks what they have written. */
  isBusy(document: Doc): boolean;
  listener: ServerListener;
  /** Called when edits are on no disk yet, neither here nor with the server, and when they are. */
  onUnsent(isUnsent: boolean): void;
}

export type LiveLink = ReturnType<typeof openLiveLink>;

const log = createLogger("LiveTable");

const BUSY_MS = 200;
const ANSWER_MS = 5;
const LONGEST_ANSWER_MS = 500;
const FIRST_RETRY_MS = 1_000;
const LONGEST_RETRY_MS = 60_000;
/** What the server has refused or ordered comes back a moment after everything has been sent. */
const SETTLED_MS = 500;
/**
 * How long to wait before looking through the copy of a large table: that takes a moment, and people want to see the
 * records first.
 */
const LOOK_BACK_MS = 2_000;

/**
 * The document in which everybody has the table open: small tables are edited in it, and in every one people see each
 * other. It comes and goes by itself; `table()` answers the records while they are there.
 */
export function openLiveLink({
  table: { id: tableId, organization_id },
  requests,
  look,
  isBusy,
  listener,
  onUnsent,
}: LiveLinkOptions) {
  const user = useAuthStore.getState().user;
  /** The name of the document with the records. */
  const liveName = sharedName(organization_id, "table", tableId);
  let lease: CollabLease | undefined;
  let waiting: ReturnType<typeof watchWaitingEdits> | undefined;
  let table: LiveTable | undefined;
  let undo: ReturnType<typeof acquireTableUndoManager> | undefined;
  let preflight: CollabAuthPreflight | undefined;
  let unconfirmed: LiveWrite[] = [];
  /** Made without a connection: whether they last shows after the return. */
  let offline: { writes: LiveWrite[]; fields: readonly TableField[] } | undefined;
  /** Cells of which the person has heard that they weren't taken. */
  let told = new Set<string>();
  /** What another window has left on this computer; looked through once. */
  let copy: CopyContent | undefined;
  let [isConnecting, isAway, isAwayTooLong, isLeaving, hasEnded] = [false, false, false, false, false];
  /** Nobody keeps what is told of comments for those who were away. */
  let [hasHeard, hasMissed] = [false, false];
  /** What a closed document still owes the server: newer words must not get there before it. */
  let owed: Promise<unknown> | undefined;
  let failures = 0;
  let endings: (() => void)[] = [];
  let people: ReturnType<typeof meetPeople> | undefined;
  let place: OwnPlace | null = null;
  let isThere = false;
  const timers = new Set<ReturnType<typeof setTimeout>>();
  const seenNotices = new Set<string>();

  void connect();

  async function connect(): Promise<void> {
    if (!user || hasEnded || lease || isConnecting) return;
    isConnecting = true;
    try {
      preflight = await requests.preflight();
      if (!preflight.authorized || hasEnded) return;
      const holdsRecords = preflight.collab_mode === "records";
      if (!holdsRecords && preflight.reason !== "archived") {
        const copy = { tableId, documentName: liveName, userId: user.id };
        owed = bringLeft(requests, copy, listener.onLost);
        await owed;
      }
      const documentName = holdsRecords ? liveName : sharedName(organization_id, "table-people", tableId);
      const [token, left] = await Promise.all([
        getApiAccessToken(),
        // before the connection adds to it what others have done
        holdsRecords ? readCopyOf(documentName, user.id).catch(() => undefined) : undefined,
      ]);
      if (!hasEnded) open(documentName, holdsRecords, token ?? "", left);
    } catch (error) {
      log.warn("people of a table can't be met:", error);
      if (isSilence(error)) again();
    } finally {
      isConnecting = false;
    }
  }

  function again(): void {
    later(() => void connect(), Math.min(FIRST_RETRY_MS * 2 ** failures++, LONGEST_RETRY_MS));
  }

  function open(documentName: string, holdsRecords: boolean, token: string, left?: CopyContent): void {
    const own = user!;
    const key = `${documentName}@${own.id}`;
    lease = acquireSharedCollabProvider(key, {
      serverUrl: COLLAB_WS_URLS.table,
      documentName,
      token,
      user: collabUserOf(own),
      enableIndexedDB: holdsRecords,
      onStoreFailed: (message) => toast.error(message, { id: `store-failed ${documentName}` }),
    });
    const { provider } = lease;
    // whoever had it open before in this window has looked already
    copy = isKnownHere(provider) ? undefined : left;
    // it outlives those who left it for a moment, also when it was closed to them
    if (provider.getState().status === CollabStatus.FORCE_CLOSED) provider.reload();
    if (holdsRecords) waiting = watchWaitingEdits(documentName, () => provider.hasUnsyncedEdits());
    people = meetPeople(provider, own, (others) => listener.onPeople(others));
    endings = [
      people.end,
      () => reportCollabFallback(key, null),
      () => waiting?.end(),
      provider.subscribe(follow),
      provider.onStatelessEvent(RECORDS_DELETED, ({ notices }) => {
        for (const { deleted_by_name } of parseRecordDeletedNotices(notices, own.id, seenNotices))
          tellDeletedBy(deleted_by_name);
      }),
      provider.onStatelessEvent(CELLS_REFUSED, ({ errors }) => tellTakenOut(errors as RecordRefusal[])),
      provider.onStatelessEvent(RECORD_COMMENT_MESSAGE, (message) =>
        listener.onComments((message as unknown as RecordCommentMessage).record_id),
      ),
      followDisconnectLimit(provider, (isOver) => {
        isAwayTooLong = isOver;
        reportCollabFallback(key, isOver ? "common:ws.serviceCollabTableFallback" : null);
        follow(provider.getState());
      }),
    ];
    people.showPlace(place);
    people.attend(isThere);
    follow(provider.getState());
  }

  function follow(state: CollabProviderState): void {
    if (!lease || hasEnded) return;
    const { status, ydoc } = state;
    waiting?.follow(status === CollabStatus.SYNCED);
    const isOnline = isConnected(status);
    if (isOnline && hasMissed) listener.onComments(null);
    hasHeard ||= isOnline;
    hasMissed = hasHeard && !isOnline;
    if (status === CollabStatus.FORCE_CLOSED) return void leave({ forGood: true });
    if (preflight?.collab_mode !== "records") return;
    if (isAwayTooLong || status === CollabStatus.EDITS_REFUSED) return void leave({ forGood: false });
    const isLevel = status === CollabStatus.SYNCED;
    // also for whom requests still answer: the document may have been open here since before the others wrote
    if (isOnline && isAway) void comeTogether(ydoc);
    isAway = !isOnline;
    if (isLevel && !isLeaving && table?.document !== ydoc) takeOver();
    if (!table) return;
    listener.onStatus(isOnline);
    onUnsent(lease.provider.mustStayOpen());
    if (!isOnline) offline ??= { writes: [...unconfirmed], fields: look().fields };
    if (isLevel && !lease.provider.hasUnsyncedEdits()) confirmed();
  }

  /** Joins what is kept here: others of the person's windows may have ended meanwhile. */
  async function comeTogether(shared: Doc): Promise<void> {
    copy = (await takeLeft(liveName, user!.id, shared)) ?? copy;
  }

  /** Has the document answer from now on, as everything is there. */
  function takeOver(): void {
    const { ydoc } = lease!.provider.getState();
    if (isBusy(ydoc)) return later(() => lease && follow(lease.provider.getState()), BUSY_MS);
    failures = 0;
    dropTable();
    undo = acquireTableUndoManager(ydoc, () => look().fields);
    table = createLiveTable(ydoc, look().version, {
      tableId,
      userId: user!.id,
      fields: () => look().fields,
      views: () => look().views,
      ...sceneTexts(),
      files: preflight?.files,
      onChange: (change) => listener.onRecords(change),
    });
    listener.onReplaced(table.version());
  }

  /** Tells what was taken out before the edits are confirmed: the window knew less of a field than the server. */
  function tellTakenOut(errors: readonly RecordRefusal[]): void {
    const { fields } = offline ?? look();
    const writes = [...(copy ? writtenIn(copy, fields) : []), ...unconfirmed];
    const cells = takenOut(writes, errors);
    for (const cell of cells) told.add(cellKey(cell));
    const hasField = ({ code }: (typeof cells)[number]) => code !== "FIELD_GONE";
    tellDeletedFields(
      cells.filter((cell) => !hasField(cell)),
      fields,
      memberNames(),
    );
    const standing = cells.filter(hasField);
    const [first] = standing;
    if (first) tellRefusal(first);
    for (const [message, own] of Map.groupBy(standing, (cell) => cell.message)) listener.onLost(own, message);
  }

  function confirmed(): void {
    unconfirmed = [];
    const heard = told;
    told = new Set();
    if (!offline && !copy) return;
    const { fields } = offline ?? look();
    const made = offline?.writes ?? [];
    offline = undefined;
    const wait = copy ? LOOK_BACK_MS : SETTLED_MS;
    later(() => {
      const writes = [...leftBefore(), ...made];
      if (!table || writes.length === 0) return;
      const outcome = judgeReturn(writes, table, look().fields, heard);
      tellReturn(outcome, fields, memberNames());
      if (outcome.overwritten.length > 0) listener.onLost(outcome.overwritten, overwrittenText());
    }, wait);
  }

  function leftBefore(): LiveWrite[] {
    const left = copy ? writtenIn(copy, look().fields) : [];
    copy = undefined;
    return left;
  }

  /** The document stays closed: what it hasn't brought to the server goes by requests, and so does everything after it. */
  async function leave({ forGood }: { forGood: boolean }): Promise<void> {
    if (isLeaving) return;
    isLeaving = true;
    const left = lasting(unconfirmed);
    unconfirmed = [];
    const { fields } = offline ?? look();
    offline = undefined;
    const hadTable = table !== undefined;
    dropTable();
    const hasGone = await bringElsewhere(left, fields, hadTable);
    if (hadTable) {
      onUnsent(false);
      // the document has counted by itself: without an answer everything has to be asked for
      listener.onReplaced((await requests.info().catch(() => undefined))?.latest_version ?? 0);
    }
    // it has gone another way: a second time it could undo what others do now
    if (hasGone) await lease?.provider.forceReconnect();
    isLeaving = false;
    if (!forGood || hasEnded) return;
    close();
    again();
  }

  /**
   * Brings edits to the server by requests, or into a notice when the person may only read by now. False where they
   * have to stay in the copy here.
   */
  async function bringElsewhere(
    own: LiveWrite[],
    fields: readonly TableField[],
    hadTable: boolean,
  ): Promise<boolean> {
    const { provider } = lease!;
    if (provider.getState().status === CollabStatus.EDITS_REFUSED) {
      tellRefused([...leftBefore(), ...own], look().fields, memberNames());
      return true;
    }
    if (!hadTable) return false;
    try {
      const sent = sendAll(provider, own);
      owed = sent;
      const { left, answers } = await sent;
      if (left.length === 0) return false;
      tellConflicts(
        answers.flatMap(({ conflicts }) => conflicts.filter(isRealConflict)),
        fields,
      );
      tellNotTaken(refusedOf(left, answers), fields, memberNames());
      return true;
    } catch (error) {
      log.warn("edits of a closed table stay in the copy on this computer:", error);
      return false;
    }
  }

  /** Sends all edits, with what other windows have left here: the copy goes afterwards. */
  async function sendAll(provider: CollabProvider, own: readonly LiveWrite[]) {
    await comeTogether(provider.getState().ydoc);
    const left = [...(provider.hasUnsyncedEdits() ? leftBefore() : []), ...own];
    return { left, answers: await sendByRequests(requests, left) };
  }

  function dropTable(): void {
    table?.end();
    undo?.release();
    table = undefined;
    undo = undefined;
  }

  function close(): void {
    dropTable();
    for (const end of endings) end();
    endings = [];
    lease?.release();
    lease = undefined;
    people = undefined;
  }

  function later(work: () => void, ms: number): void {
    const timer = setTimeout(() => {
      timers.delete(timer);
      if (!hasEnded) work();
    }, ms);
    timers.add(timer);
  }

  /** Notes that the person has written into the document. */
  function wrote(write: LiveWrite): void {
    unconfirmed.push(write);
    offline?.writes.push(write);
  }

  return {
    table: () => table,
    undo: () => undo,
    wrote,
    /** Settles when requests may write. */
    mayFollow: () => owed?.catch(() => undefined),
    /**
     * Takes the last step in the document back, or does it again. False when there is none. The one before may have changed
     * links, whose other ends the server writes.
     */
    async go(step: "undo" | "redo"): Promise<boolean> {
      const until = Date.now() + LONGEST_ANSWER_MS;
      const isOwed = () =>
        lease?.provider.hasUnsyncedEdits() && isConnected(lease.provider.getState().status);
      while (isOwed() && Date.now() < until) await delay(ANSWER_MS);
      // they come right behind its confirmation
      await delay(ANSWER_MS);
      if (!table || !undo) return false;
      let done = false;
      const work = () => void (done = undo!.go(step));
      writtenByStep(work, table.document, look().fields).forEach(wrote);
      return done;
    },
    /** The table can be read: it may have been out of reach, as in the trash. */
    comeBack: () => void connect(),
    showPlace(next: OwnPlace | null) {
      place = next;
      people?.showPlace(next);
    },
    attend(next: boolean) {
      isThere = next;
      people?.attend(next);
    },
    /** Settles when everything is with the server, or the connection says no. */
    async settled() {
      const provider = lease?.provider;
      while (provider?.mustStayOpen() && !hasEnded) await delay(BUSY_MS);
    },
    discard: async () => lease?.provider.forceReconnect(),
    /** Connects anew for whoever doesn't want to wait for the next attempt. */
    retry: () => void lease?.provider.recoverConnection("manual"),
    end() {
      hasEnded = true;
      for (const timer of timers) clearTimeout(timer);
      close();
    },
  };
}

const isConnected = (status: CollabStatus) =>
  status === CollabStatus.SYNCED || status === CollabStatus.SYNCING;

export const sceneTexts = () => ({
  names: memberNames,
  ungroupedLabel: i18n.t("view:labels.ungrouped", "未分组"),
});
