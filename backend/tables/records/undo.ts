import type { UndoAnswer, UndoStacks } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import type { FieldsChange } from "../catalog/fieldHistory.ts";
import { takeFieldsBack } from "../catalog/fieldsBack.ts";
import type { StoredField } from "../fields.ts";
import { inTurn } from "../../core/inTurn.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import { findTable, type TableRow } from "../schema.ts";
import type { HistoryRow, WrittenVia } from "./history.ts";
import { planRecordsBack } from "./takeBack.ts";
import { writeRecords } from "./writeRecords.ts";

/** How many changes are taken back at a time: few enough to hold nobody up. */
const CHANGES_AT_ONCE = 100;

type Direction = "undo" | "redo";

/** What belongs together and is next to be taken back. */
interface Group {
  /** The number of the group's last change. */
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
 * in the history. Large ones go piece by piece, the last piece first; what a crash leaves of one is next. Asked again
 * with the same `groupId`, since the answer got lost, it goes on with the same change and takes back no other.
 */
export function takeBackLast(
  backend: Backend,
  admitted: Admitted,
  direction: Direction,
  groupId: string = newId(backend.now()),
): Promise<UndoAnswer> {
  const { table, who } = admitted;
  return inTurn(`undo ${table.id} ${who.userId}`, async () => {
    const group = groupTakenBy(backend, admitted, groupId) ?? nextGroup(backend, admitted, direction);
    if (!group) return emptyAnswer(backend, table);
    const mayChange = () => fieldsFor(backend, admitted);
    const answer = await takeGroupBack(backend, admitted, group.id, { direction, groupId, mayChange });
    return { ...answer, action: group.action };
  });
}

function emptyAnswer({ db }: Backend, { id }: Pick<TableRow, "id">): UndoAnswer {
  const version = findTable(db, id)?.version ?? 0;
  return {
    done: false,
    action: null,
    operation_group_id: null,
    latest_version: version,
    previous_version: version,
    skipped: [],
    restorable_fields: [],
    unrestorable_fields: [],
  };
}

interface TakingBack {
  direction: Direction;
  /** The group to which the changes belong that take it back. */
  groupId: string;
  /** Those of the fields that there are now which may be changed: some come back on the way. */
  mayChange: () => readonly StoredField[];
}

/** Takes back all that one group did and that still stands, the last piece first. */
export async function takeGroupBack(
  backend: Backend,
  admitted: Admitted,
  takenId: string,
  { direction, groupId, mayChange }: TakingBack,
): Promise<UndoAnswer> {
  const { table, who } = admitted;
  const answer = { ...emptyAnswer(backend, table), done: true, operation_group_id: groupId };
  await inSlices(steps());
  return answer;

  function* steps() {
    for (let before = Number.MAX_SAFE_INTEGER; ;) {
      const first = takeBackSome(before);
      if (first === undefined) return;
      before = first;
      yield;
    }
  }

  /** Takes back what stands last of the changes before this one. Answers the first of them, if there were any. */
  function takeBackSome(before: number): number | undefined {
    const { db } = backend;
    return db.transaction(() => {
      const found = db.all<HistoryRow>`SELECT no, version, group_id, record_id, action, changes FROM table_history
        WHERE table_id = ${table.id} AND group_id = ${takenId} AND no < ${before} AND undone_by IS NULL
        ORDER BY no DESC LIMIT ${CHANGES_AT_ONCE}`;
      const rows = lastPiece(found.toReversed());
      const now = findTable(db, table.id);
      if (rows.length === 0 || !now) return undefined;
      const first = rows[0]!.no;
      db.run`UPDATE table_history SET undone_by = ${groupId} WHERE table_id = ${table.id} AND group_id = ${takenId}
        AND no >= ${first} AND no < ${before}`;
      if (rows[0]!.action === "schema") {
        takeBackFields(rows[0]!);
        return first;
      }
      const back = planRecordsBack(db, now, rows, mayChange());
      const written = writeRecords(backend, now, back.changes, { who, groupId, via: direction });
      const refused = written.refused.flatMap(({ record_id, field_id }) =>
        record_id && field_id ? [{ record_id, field_id }] : [],
      );
      answer.skipped.push(...back.skipped, ...refused);
      // others may have written in between: then their changes are still to be asked for
      if (answer.latest_version !== written.previousVersion)
        answer.previous_version = written.previousVersion;
      answer.latest_version = written.version;
      return first;
    });
  }

  function takeBackFields({ changes, version }: HistoryRow) {
    const change = JSON.parse(changes) as FieldsChange;
    const done = takeFieldsBack(backend, admitted, change, version, { groupId, via: direction });
    answer.restorable_fields.push(...done);
    answer.unrestorable_fields.push(...change.fields.filter((id) => !done.includes(id)));
    // a conversion changes all records
    answer.latest_version = findTable(backend.db, table.id)!.version;
  }
}

const groupTakenBy = ({ db }: Backend, { table, who }: Admitted, groupId: string) =>
  db.get<Group>`SELECT no, group_id AS id, action FROM table_history
    WHERE table_id = ${table.id} AND undone_by = ${groupId} AND user_id = ${who.userId} ORDER BY no DESC LIMIT 1`;

/**
 * Agents' changes and what came through the shared document are passed over: those are taken back elsewhere. What was
 * taken back can be done again until the person changes something else.
 */
function nextGroup({ db }: Backend, { table, who }: Admitted, direction: Direction): Group | undefined {
  if (direction === "undo")
    return [last("request"), last("import"), last("restore"), last("redo")]
      .filter((group) => group !== undefined)
      .toSorted((one, other) => other.no - one.no)[0];
  const undone = last("undo");
  const others = (["request", "import", "restore"] as const).map(lastOfAll);
  return undone && undone.no > Math.max(...others) ? undone : undefined;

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

/**
 * The last ones of some changes that belong to one version: what one write did is told as one. What concerns no single
 * record, an import's piece or a change of fields, is taken back by itself.
 */
function lastPiece(rows: readonly HistoryRow[]): readonly HistoryRow[] {
  const last = rows.at(-1);
  if (last?.record_id === null) return [last];
  const at = rows.findLastIndex(({ record_id, version }) => record_id === null || version !== last?.version);
  return rows.slice(at + 1);
}
