import { RECORD } from "#protocol/api/table.ts";
import { apiService } from "#src/services/api.ts";
import { delay } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { passesFilters } from "#src/tables/data/cellsOfNewRecord.ts";
import type { NewRecord, TableSurface } from "#src/tables/data/types.ts";
import { changeQuery, search } from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";

const WATCHED_MS = 10_000;
const ARRIVAL_MS = 1_000;

/** A new record that the view doesn't show is there all the same: people learn how to see it. */
export function tellHiddenRecord(surface: TableSurface, id: string, show: (id: string) => void): void {
  const { rows } = surface;
  const check = () => {
    // until the rows are read again it stands where it was made
    if (rows.indexOf(id) !== undefined) return;
    end();
    void find().catch(() => undefined);
  };
  const find = async () => {
    if ((await rows.find(id)) !== null) return;
    // deleted meanwhile, it isn't anywhere
    await apiService.call(RECORD.DETAIL(id));
    // the table's document hears of it a moment after the server
    await delay(ARRIVAL_MS);
    if ((await rows.find(id)) === null) tellHidden(surface, [id], show);
  };
  const stop = rows.subscribe(check);
  const timer = setTimeout(stop, WATCHED_MS);
  const end = () => {
    clearTimeout(timer);
    stop();
  };
}

/**
 * Tells that new records are hidden by the view's conditions; also of several that are made at once, as they would else
 * seem to be lost, and be made again.
 */
export const tellFiltered = (
  surface: TableSurface,
  made: readonly NewRecord[],
  show: (id: string) => void,
): void => {
  const hidden = made.filter(({ fields }) => !passesFilters(surface, fields));
  tellHidden(
    surface,
    hidden.map(({ id }) => id),
    show,
  );
};

/** Says that records are hidden, and offers to show the first of them. */
function tellHidden(surface: TableSurface, ids: readonly string[], show: (id: string) => void): void {
  const [id] = ids;
  if (id === undefined) return;
  toast({
    title: i18n.t("table:record.createdTitle", "记录已创建"),
    description: i18n.t("table:record.createdHiddenDesc", "有 {{count}} 条新记录当前未显示在此视图中", {
      count: ids.length,
    }),
    action: {
      label: i18n.t("table:record.createdHiddenAction", "清空筛选并定位"),
      onClick: () => {
        changeQuery(surface, { filters: [] });
        search(surface, null);
        void surface.rows.find(id).then((row) => row !== null && show(id));
      },
    },
  });
}
