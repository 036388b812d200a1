/*
 * Turns the operation history and the named versions of one table into the source that the version
 * panel reads from. Reading fills two maps, and preview, update and restore look in them to tell a
 * history entry from a named version, so an id has to be listed before it is handled rightly.
 * Naming, removing and restoring exist only for those who may change the table. Both kinds of
 * entry end up in the same shape, built on shared defaults.
 */
import { createElement } from "react";
import type { UpdateVersionRequest } from "#protocol/api/version.ts";
import { type SavedVersion, TABLE_VERSION, UNDO_REDO } from "#protocol/api/table.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { labelled } from "#src/services/phrases.ts";
import { groupOperations, type OperationGroup, whatWasDone } from "#src/tables/data/changeLog.ts";
import type { TableSession } from "#src/tables/data/types.ts";
import { late } from "#src/ui/late.ts";
import type { TitledVersion, VersionSource } from "#src/versions/versionSource.ts";

/**
 * Loaded by a dynamic import, so the preview's code isn't needed just to list versions.
 */
const TableVersionPreview = late(async () => ({
  default: (await import("./tableVersionPreview.tsx")).TableVersionPreview,
}));

const PAGE = 50;

/**
 * Each thing that somebody has done is a version of the table, which can be looked at and brought back. Those with a
 * name stay for good, above the others.
 */
export function tableVersionSource(
  { tableId, rebuild, noteStep }: TableSession,
  mayChange: boolean,
): VersionSource {
  /** What the list has shown, by id. */
  const groups = new Map<string, OperationGroup>();
  const saved = new Map<string, SavedVersion>();
  // A named version points to a place in the history; any other id already is one.
  const historyIdOf = (id: string) => saved.get(id)?.history_id ?? id;

  const readSaved = async () => {
    const { versions } = await apiService.call(TABLE_VERSION.LIST(tableId));
    for (const version of versions) saved.set(version.id, version);
    return versions.map(ofSaved);
  };
  const readHistory = async (cursor: string | null) => {
    // The first page is asked for without a cursor; the key is left out rather than sent as null.
    const query = { limit: PAGE, ...(cursor && { cursor }) };
    const page = await apiService.call(UNDO_REDO.TABLE_HISTORY(tableId), { query });
    const found = groupOperations(page.operations);
    for (const group of found) groups.set(group.id, group);
    // Only the newest entry of the first page is the current state; the first entry of a later
    // page is not.
    const versions = found.map((group, index) => ofGroup(group, cursor === null && index === 0));
    return { ...page, versions };
  };

  const reading: VersionSource = {
    key: `kivdata/${tableId}`,
    async list({ named, cursor }) {
      const isFirst = cursor === null;
      // Named versions come with the first page only, else each further page would repeat them.
      const pinned = isFirst ? await readSaved() : [];
      if (named) return { versions: pinned, total: pinned.length, next_cursor: null };
      const { versions, total, next_cursor } = await readHistory(isFirst ? null : String(cursor));
      return { versions: [...pinned, ...versions], total, next_cursor };
    },
    // The group is looked up at each drawing, so it can turn up once its page of the history has
    // been read.
    Preview: ({ versionId, version }) =>
      createElement(TableVersionPreview, {
        tableId,
        version,
        historyId: historyIdOf(versionId),
        group: groups.get(historyIdOf(versionId)),
      }),
  };
  if (!mayChange) return reading;
  return {
    ...reading,
    // An id from the history becomes a new named version, called by its title if no name is given.
    // For any other id a name renames, while null, or unpinning without a name, deletes. An empty
    // name alone does nothing there.
    async update(id: string, { name, is_pinned }: UpdateVersionRequest) {
      const group = groups.get(id);
      if (group) {
        const body = { name: name || titleOf(group), history_id: id };
        await apiService.call(TABLE_VERSION.SAVE(tableId), { body });
      } else if (name)
        await apiService.call(TABLE_VERSION.UPDATE(tableId, id), { method: "PATCH", body: { name } });
      else if (name === null || is_pinned === false)
        await apiService.call(TABLE_VERSION.DELETE(tableId, id), { method: "DELETE" });
    },
    async restore(id) {
      // The server takes the two kinds of id under different keys.
      const body = saved.has(id) ? { version_id: id } : { history_id: id };
      const { changed_records, changed_fields } = await apiService.call(TABLE_VERSION.RESTORE(tableId), {
        body,
      });
      // else the next undo would take back something older
      if (changed_records + changed_fields > 0) noteStep();
      // it stands there now, whatever becomes of reading it
      void rebuild().catch(() => undefined);
      return undefined;
    },
  };
}

/**
 * Spread first in both builders, so that their own values win.
 */
const COMMON = {
  number: 0,
  is_current: false,
  is_draft: false,
  is_part: false,
  expires_at: null,
  session_id: null,
  message_id: null,
  sub_tasks: [],
};

const ofSaved = ({ id, name, snapshot_at, created_by }: SavedVersion): TitledVersion => ({
  ...COMMON,
  id,
  name: name || i18n.t("table:history.unnamedVersion", "未命名版本"),
  is_pinned: true,
  created_at: snapshot_at,
  editor_type: "user",
  editors: [created_by],
  agent_run_id: null,
});

/**
 * The list of editors holds the user, or the agent by the name in its first operation; an agent
 * without a name leaves it empty.
 */
function ofGroup(group: OperationGroup, is_current: boolean): TitledVersion {
  const { id, endTime, editorType, agentRunId, user, operations } = group;
  const agent = editorType === "agent" ? operations[0]?.agent_name : null;
  return {
    ...COMMON,
    id,
    name: null,
    title: titleOf(group),
    is_pinned: false,
    is_current,
    created_at: endTime,
    editor_type: editorType,
    editors: editorType === "user" ? [user] : agent ? [{ id: null, name: agent }] : [],
    agent_run_id: agentRunId,
  };
}

/** What a version is called: "Edited records (3)", or the one record or field by its name. */
function titleOf(group: OperationGroup): string {
  const { operations, changes } = group;
  const done = whatWasDone(group);
  const { group_count, record_title: title } = operations[0]!;
  // Names of the fields that were themselves changed; changes to cells add nothing, and a name
  // that occurs twice counts once.
  const fields = new Set(changes.flatMap(({ changeKind, fieldName }) => (changeKind ? fieldName : [])));
  // Without a record title the fields may outnumber the group count: a count of 1 with two new
  // columns gives 2, so the title ends in "(2)". With one column the count stays 1 and the
  // column's name is used.
  const count = title ? group_count : Math.max(group_count, fields.size);
  if (count > 1) return `${done} (${count.toLocaleString(i18n.language)})`;
  const name = title || [...fields][0];
  return name ? labelled(done, name) : done;
}
