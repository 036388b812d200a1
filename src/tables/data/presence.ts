import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { insideOf } from "./session/inside.ts";
import type { OwnPlace, TableSession, TableSurface } from "./types.ts";

/** Others see the person in one place of a table, also when several panes and documents show it here. */
const shownIn = new WeakMap<TableSession, string>();

/** Whom the person was told to be in the same cell, and in which. */
const warnedOf = new WeakMap<TableSession, string>();

const WARNING_MS = 3_000;

/** Tells the others at which cell the person is; null when they have left this surface. */
export function broadcastCellFocus({ id, session }: TableSurface, place: OwnPlace | null): void {
  const { server } = insideOf(session);
  if (place) {
    shownIn.set(session, id);
    server.showPlace?.(place);
    warnOfOthers(session, place);
  } else if (shownIn.get(session) === id) {
    shownIn.delete(session);
    server.showPlace?.(null);
  }
}

/**
 * Warns somebody who writes in a cell of others there, not somebody who only looks: once, until one of them has moved.
 */
function warnOfOthers(session: TableSession, { recordId, fieldId }: OwnPlace): void {
  const { people } = session.store.getState();
  const other = people.find(
    (person) => person.isEditing && person.recordId === recordId && person.fieldId === fieldId,
  );
  if (!other) return void warnedOf.delete(session);
  const key = `${other.userId}:${recordId}:${fieldId}`;
  if (warnedOf.get(session) === key) return;
  warnedOf.set(session, key);
  toast({
    variant: "warning",
    title: i18n.t("table:collab.concurrentEditWarning", "{{user}} 正在编辑同一单元格", { user: other.name }),
    duration: WARNING_MS,
  });
}
