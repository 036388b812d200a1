import type { UndoAnswer, UndoStacks } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import { inTurn } from "../inTurn.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import { findTable } from "../schema.ts";
import type { HistoryRow, WrittenVia } from "./history.ts";
import { planRecordsBack } from "./takeBack.ts";
import { writeRecords } from "./writeRecords.ts";

/** Few enough to hold nobody up. */
const CHANGES_AT_ONCE = 100;

type Direction = "undo" | "redo";

/** What belongs together and is next to be taken back. */
interface Group {
  /** Of its last change. */
  no: number;
  id: string;
  action: HistoryRow["action"];
}

export function undoStacks(backend: Backend, admitted: Admitted): UndoStacks {
  const [undo, redo] = [nextGroup(backend, admitted, "undo"), nextGroup(backend, admitted, "redo")];
  return {
    can_undo: undo !== undefined,
    can_redo: redo !== undefined,
    next_undo: undo?.action ?? null,
    next_redo: redo?.action ?? null,
  };
}

/**
 * Takes back the person's own last change, or what they took back last: as a change of its own, which everybody sees
 * in the history. Large ones go piece by piece, the last piece first; what a crash leaves of one is next.
 */
export function takeBackLast(
  backend: Backend,
  admitted: Admitted,
  direction: Direction,
): Promise<UndoAnswer> {
  const { table, who } = admitted;
  return inTurn(`undo ${table.id} ${who.userId}`, async () => {
    const { version } = findTable(backend.db, table.id)!;
    const answer: UndoAnswer = {
      done: false,
      action: null,
      operation_group_id: null,
      latest_version: version,
      previous_version: version,
      skipped: [],
      restorable_fields: [],
      unrestorable_fields: [],
    };
    const group = nextGroup(backend, admitted, direction);
    if (!group) return answer;
    Object.assign(answer, { done: true, action: group.action, operation_group_id: newId(backend.now()) });
    await inSlices(steps(group.id, answer));
    return answer;
  });

  function* steps(groupId: string, answer: UndoAnswer) {
    for (let before = Number.MAX_SAFE_INTEGER; ;) {
      const first = takeBackSome(groupId, before, answer);
      if (first === undefined) return;
      before = first;
      yield;
    }
  }

  /** What stands last of those before this one. Answers the first of them, if there were any. */
  function takeBackSome(groupId: string, before: number, answer: UndoAnswer): number | undefined {
    const { db } = backend;
    return db.transaction(() => {
      const found = db.all<HistoryRow>`SELECT no, version, group_id, record_id, action, changes FROM table_history
        WHERE table_id = ${table.id} AND group_id = ${groupId} AND no < ${before} AND undone_by IS NULL
        ORDER BY no DESC LIMIT ${CHANGES_AT_ONCE}`;
      const rows = firstPiece(found);
      const now = findTable(db, table.id);
      if (rows.length === 0 || !now) return undefined;
      const back = planRecordsBack(db, now, rows.toReversed(), fieldsFor(backend, admitted));
      const first = rows.at(-1)!.no;
      const own = answer.operation_group_id!;
      const written = writeRecords(backend, now, back.changes, { who, groupId: own, via: direction });
      const refused = written.refused.flatMap(({ record_id, field_id }) =>
        record_id && field_id ? [{ record_id, field_id }] : [],
      );
      answer.skipped.push(...back.skipped, ...refused);
      // others may have written in between: then their changes are still to be asked for
      if (answer.latest_version !== written.previousVersion)
        answer.previous_version = written.previousVersion;
      answer.latest_version = written.version;
      db.run`UPDATE table_history SET undone_by = ${own} WHERE table_id = ${table.id} AND group_id = ${groupId}
        AND no >= ${first} AND no < ${before}`;
      return first;
    });
  }
}

/**
 * Agents' changes and what came through the shared document are passed over: those are taken back elsewhere. What was
 * taken back can be done again until the person changes something else.
 */
function nextGroup({ db }: Backend, { table, who }: Admitted, direction: Direction): Group | undefined {
  if (direction === "undo")
    return [last("request"), last("import"), last("redo")]
      .filter((group) => group !== undefined)
      .toSorted((one, other) => other.no - one.no)[0];
  const undone = last("undo");
  return undone && undone.no > Math.max(lastOfAll("request"), lastOfAll("import")) ? undone : undefined;

  function last(via: WrittenVia) {
    return db.get<Group>`SELECT no, group_id AS id, action FROM table_history
      WHERE table_id = ${table.id} AND user_id = ${who.userId} AND via = ${via}
        AND agent_run_id IS NULL AND undone_by IS NULL
      ORDER BY no DESC LIMIT 1`;
  }

  function lastOfAll(via: WrittenVia): number {
    const row = db.get<{ no: number | null }>`SELECT max(no) AS no FROM table_history
      WHERE table_id = ${table.id} AND user_id = ${who.userId} AND via = ${via} AND agent_run_id IS NULL`;
    return row?.no ?? 0;
  }
}

/** An import stands in the history with all that it made at once: each such piece is taken back by itself. */
function firstPiece(rows: readonly HistoryRow[]): readonly HistoryRow[] {
  const at = rows.findIndex(({ record_id }) => record_id === null);
  return at < 0 ? rows : rows.slice(0, Math.max(at, 1));
}
