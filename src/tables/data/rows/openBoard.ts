/*
 * Serves a board's columns from the last answer, with newer local changes laid over it. Reading
 * and its timing are left to the contents, and `columns` is worked out on demand and kept until
 * they tell of a change. Asking for more cards raises a column's extent and reads the board again.
 */
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Placement } from "../session/outbox.ts";
import type { KanbanColumn, ViewBoard } from "../types.ts";
import { type BoardContent, keyOfCell, placeCards, readBoard } from "./board.ts";
import { type Contents, type ContentSource, createContents } from "./contents.ts";

type OpenBoard = ViewBoard & Omit<Contents<BoardContent>, "content">;

export function openBoard({ page, placements, fields, ...source }: ContentSource): OpenBoard {
  const { records } = source;
  /** How many cards of a column somebody has asked for. */
  let extents = new Map<string, number>();
  let viewId = "";
  let columns: readonly KanbanColumn[] | undefined;
  const contents = createContents<BoardContent>({
    ...source,
    read(asked) {
      if (asked.viewId !== viewId) extents = new Map();
      ({ viewId } = asked);
      return readBoard((query) => page(viewId, { ...asked.query, ...query }), fields(), extents);
    },
  });
  // Subscribed before anybody else, so later listeners already find the kept columns cleared.
  contents.subscribe(() => (columns = undefined));

  function place(): readonly KanbanColumn[] | undefined {
    const { content, version } = contents;
    if (!content) return undefined;
    const field = fields().find(({ id }) => id === content.fieldId);
    // A placement without a version isn't in any answer yet; one up to the version read is already
    // in it.
    const isNews = (placement: Placement) => placement.version === null || placement.version > version;
    return placeCards(content.columns, placements().filter(isNews), (id) => {
      const record = records.get(id);
      return record && keyOfCell(field, field && record.fields[field.id]);
    });
  }

  return {
    ...contents,
    // The spread above copies a getter's value once, so this has to ask anew.
    get version() {
      return contents.version;
    },
    get fieldId() {
      return contents.content?.fieldId ?? null;
    },
    get columns() {
      return (columns ??= place());
    },
    more(key) {
      const shown = place()?.find((column) => column.key === key)?.ids.length ?? 0;
      extents.set(key, shown + TABLE_LIMITS.kanbanSlice);
      // The question's key hasn't changed, so `refresh` would not read again.
      contents.startOver();
    },
  };
}
