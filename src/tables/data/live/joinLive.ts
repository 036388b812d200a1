import type { BulkAnswer, BulkUpdateRequest, UndoAnswer } from "#protocol/api/table.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableField, TableInfo, TableView } from "#protocol/tables/model.ts";
import { ApiError } from "#src/services/api.ts";
import { delay, keyedQueue } from "#src/services/flow.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import { createLogger } from "#src/services/log.ts";
import { NOTHING_UNDONE, type ServerListener, type TableServer, type TableStructure } from "../server.ts";
import type { OwnPlace, UnsavedWork } from "../types.ts";
import { forgetStructure, keepStructure } from "./keptStructures.ts";
import type { LiveLink } from "./liveLink.ts";
import type { LiveWrite } from "./unsentEdits.ts";
import { hasArrived } from "./hasArrived.ts";
import type { LiveTable } from "./liveTable.ts";

interface JoinOptions {
  tableId: string;
  look(): {
    fields: readonly TableField[];
    views: readonly TableView[];
    version: number;
    mayWrite: boolean;
  };
  /** Called with what is unsent; with nothing once everything is on a disk. */
  onUnsent(work: UnsavedWork | null): void;
}

const log = createLogger("LiveTable");

/** A server's answer is in the document a moment later. */
const ARRIVAL_MS = 2_000;

/**
 * Answers by requests until everybody's document of the table is here, then out of that; and by requests again when it
 * closes. Fields and views always go by requests.
 */
export function joinLive(requests: TableServer, { tableId, look, onUnsent }: JoinOptions): TableServer {
  let listener: ServerListener | undefined;
  let link: LiveLink | undefined;
  let hasBegun = false;
  /** What the window hears without the document. */
  let isHeard = false;
  let underWay = 0;
  /** Written by requests a moment ago: a document that comes without it would take it out of sight again. */
  let written: { answer: BulkAnswer; until: number }[] = [];
  let place: OwnPlace | null = null;
  let isThere = false;

  async function begin(table: TableInfo): Promise<void> {
    if (hasBegun) return link?.comeBack();
    if (!listener) return;
    hasBegun = true;
    const { openLiveLink } = await loadAgain(() => import("./liveLink.ts"));
    if (!listener) return;
    link = openLiveLink({
      table,
      requests,
      look,
      isBusy: (document) =>
        underWay > 0 ||
        written.some(({ answer, until }) => Date.now() < until && !hasArrived(document, answer)),
      listener: {
        ...listener,
        onReplaced(version) {
          listener?.onReplaced(version);
          if (!live()) listener?.onStatus(isHeard);
          noteStructure({});
        },
      },
      onUnsent: (isUnsent) => onUnsent(isUnsent ? unsent : null),
    });
    link.attend(isThere);
    link.showPlace(place);
  }

  const live = () => link?.table();

  /** The records as this computer has them, while nobody answers. */
  let keptRecords: LiveTable | undefined;
  const readable = () => live() ?? keptRecords;
  let structure: Partial<TableStructure> = {};
  /** Keeps what is known of the table; without a copy of the records nobody could use it. */
  function noteStructure(part: Partial<TableStructure>): void {
    structure = { ...structure, ...part };
    const { table, fields, views } = structure;
    if (live() && table && fields && views) keepStructure({ table, fields, views });
  }

  /** Steps that the server takes back, from before the document was here. */
  let earlierSteps = 0;
  const noteStep = () => {
    requests.noteStep?.();
    const undo = link?.undo();
    if (undo) undo.markers.push("server");
    else earlierSteps++;
  };
  const unsent: UnsavedWork = {
    save: async () => link?.settled(),
    discard: () => void link?.discard(),
  };

  /** What the server's answer says is about to come by the document, too, which alone counts by now. */
  async function ask(request: Promise<BulkAnswer>): Promise<BulkAnswer> {
    underWay++;
    try {
      const answer = await request;
      // one that has changed nothing is no step
      if (answer.latest_version !== answer.previous_version) noteStep();
      const table = live();
      const until = Date.now() + ARRIVAL_MS;
      if (!table) {
        written = [...written.filter((one) => one.until > Date.now()), { answer, until }];
        return answer;
      }
      await untilThere(answer);
      return { ...answer, records: [], latest_version: table.version(), previous_version: table.version() };
    } finally {
      underWay--;
    }
  }

  function write(write: LiveWrite, work: (table: LiveTable) => BulkAnswer): Promise<BulkAnswer> {
    // a document takes what its server won't: whoever lost the right while they wrote hears it by a refusal
    const table = look().mayWrite ? live() : undefined;
    if (table)
      try {
        link!.undo()!.begin(stepOf(write), write.request.operation_group_id);
        const answer = work(table);
        link!.wrote(write);
        return Promise.resolve(answer);
      } catch (error) {
        log.warn("the server has to make room:", error);
      }
    const send = () => requests[write.kind](write.request as never) as Promise<BulkAnswer>;
    const before = link?.mayFollow();
    return ask(before ? before.then(send) : send());
  }

  /** Earlier steps can only go back once the document has what the server has written. */
  async function arrival(answer: UndoAnswer): Promise<void> {
    const { previous_version, latest_version, restorable_fields } = answer;
    const hasFields = restorable_fields.length > 0;
    if (latest_version === previous_version && !hasFields) return;
    // a field that is back changes cells of which no record tells
    const asked = hasFields
      ? { page_size: TABLE_LIMITS.page }
      : { since_version: previous_version, only_delta: true };
    const changed = await requests.records(asked).catch(() => undefined);
    const { records = [], deleted_record_ids = [] } = changed ?? {};
    await untilThere({ records, deleted_record_ids });
  }

  /**
   * Waits until an answer's changes have arrived in the document. In between, cells would show what they were before.
   */
  async function untilThere(answer: Parameters<typeof hasArrived>[1]): Promise<void> {
    const until = Date.now() + ARRIVAL_MS;
    for (let table = live(); table && Date.now() < until; table = live()) {
      if (hasArrived(table.document, answer)) return;
      await delay(20);
    }
  }

  /** Queues the steps: until the server has answered, nobody knows which one is the last. */
  const inTurn = keyedQueue();
  /** Changes fields by a request. Such changes are the server's to take back. */
  const changeFields = <Answer>(send: () => Promise<Answer>): Promise<Answer> =>
    inTurn("steps", async () => {
      const answer = await send();
      noteStep();
      return answer;
    });

  async function goThroughUndo(way: "undo" | "redo"): Promise<UndoAnswer> {
    const markers = link?.undo()?.markers;
    if (!markers) return requests[way]();
    let marker = way === "undo" ? markers.popUndo() : markers.popRedo();
    if (way === "undo" && !marker && earlierSteps > 0) {
      earlierSteps--;
      marker = "server";
      markers.pushBackRedo(marker);
    }
    if (marker === "server")
      try {
        const answer = await requests[way]();
        // it has forgotten that step
        if (!answer.done) return await goThroughUndo(way);
        await arrival(answer);
        return answer;
      } catch (error) {
        if (way === "undo") markers.pushBackUndo(marker);
        else markers.pushBackRedo(marker);
        throw error;
      }
    if (marker && !(await link!.go(way))) {
      // others have written over all of it
      markers.forget(way);
      return goThroughUndo(way);
    }
    const version = live()?.version() ?? look().version;
    return { ...NOTHING_UNDONE, done: marker !== null, latest_version: version, previous_version: version };
  }

  return {
    ...requests,
    async info() {
      const table = await requests.info().catch((error: unknown) => {
        if (isTakenAway(error)) void forgetStructure(tableId).catch(() => undefined);
        throw error;
      });
      keptRecords = undefined;
      noteStructure({ table });
      void begin(table).catch((error: unknown) => log.warn("people can't be met:", error));
      return table;
    },
    async fields() {
      const answer = await requests.fields();
      noteStructure({ fields: answer.fields });
      return answer;
    },
    async views() {
      const views = await requests.views();
      noteStructure({ views });
      return views;
    },
    async openKept() {
      const { openKeptTable } = await import("./keptTable.ts");
      const kept = await openKeptTable(tableId);
      // the server has answered meanwhile
      if (hasBegun) return undefined;
      keptRecords = kept?.records;
      return kept;
    },
    createField: (field) => changeFields(() => requests.createField(field)),
    convertField: (id, request) => changeFields(() => requests.convertField(id, request)),
    removeField: (id) => changeFields(() => requests.removeField(id)),

    async page(viewId, query) {
      const table = readable();
      if (table) return table.page(viewId, query);
      const answer = await requests.page(viewId, query);
      // a document that has come meanwhile counts for itself: the older answer would pass for the newer one
      return live()?.page(viewId, query) ?? answer;
    },
    statistics: async (viewId, request) =>
      readable()?.statistics(viewId, request) ?? requests.statistics(viewId, request),
    search: async (request) => readable()?.search(request) ?? requests.search(request),
    async records(query) {
      const isCatchingUp = query.since_version !== undefined;
      const answer = live() && isCatchingUp ? undefined : await requests.records(query);
      const table = isCatchingUp ? live() : undefined;
      // it has told of everything already
      return table ? { ...NO_RECORDS, latest_version: table.version() } : answer!;
    },

    create: (request) => write({ kind: "create", request }, (table) => table.create(request)),
    update: (request: BulkUpdateRequest) =>
      write({ kind: "update", request }, (table) => table.update(request)),
    remove: (request) => write({ kind: "remove", request }, (table) => table.remove(request.record_ids)),
    move: (request) =>
      // the server knows which field says below what a record hangs
      request.parent_record_id === undefined
        ? write({ kind: "move", request }, (table) => table.move(request))
        : ask(requests.move(request)),

    undo: () => inTurn("steps", () => goThroughUndo("undo")),
    redo: () => inTurn("steps", () => goThroughUndo("redo")),
    async undoStacks() {
      const markers = link?.undo()?.markers;
      if (!markers) return requests.undoStacks();
      // older ones of the server came before edits that it doesn't take back
      return {
        can_undo: markers.peekUndo() !== null || earlierSteps > 0,
        can_redo: markers.peekRedo() !== null,
        next_undo: null,
        next_redo: null,
      };
    },
    noteStep,

    attend(next) {
      isThere = next;
      link?.attend(next);
    },
    showPlace(next) {
      place = next;
      link?.showPlace(next);
    },
    retry: () => link?.retry(),

    follow(heard) {
      const isLive = () => live() !== undefined;
      listener = heard;
      const stop = requests.follow({
        ...heard,
        onRecords: (change) => !isLive() && heard.onRecords(change),
        onStatus(isOnline) {
          isHeard = isOnline;
          if (!isLive()) heard.onStatus(isOnline);
        },
      });
      return () => {
        listener = undefined;
        stop();
        link?.end();
        link = undefined;
      };
    },
  };
}

/** Whether an error says that the person may no longer read the table, or that it has gone. */
const isTakenAway = (error: unknown) => error instanceof ApiError && [403, 404, 410].includes(error.status);

/** The step to which a change belongs. One cell is a step of its own, everything else what the person did at once. */
function stepOf({ kind, request }: LiveWrite): string {
  const [update, ...others] = kind === "update" ? request.updates : [];
  const [fieldId, ...more] = Object.keys(update?.fields ?? {});
  const isOneCell = update && others.length === 0 && fieldId !== undefined && more.length === 0;
  return isOneCell ? `${update.record_id} ${fieldId}` : (request.operation_group_id ?? kind);
}

const NO_RECORDS = {
  records: [],
  deleted_record_ids: [],
  delta: true,
  total: 0,
  matched_total: 0,
  page: 1,
  page_size: 0,
};
