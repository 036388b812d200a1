/*
 * Lets the person choose which statistic stands below a column. The functions on offer depend on
 * the field, and the one the view holds for it now is checked. A choice is written to the column
 * of the view, and a failure is shown as a toast.
 */
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import type { StatisticFunction } from "#protocol/tables/statistics.ts";
import { failureText } from "#src/services/failureText.ts";
import { useShownView } from "#src/tables/data/scope.tsx";
import { statisticFunctionsFor } from "#src/tables/data/statistics.ts";
import { changeColumn } from "#src/tables/data/views.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { OverlayProps } from "../gridOverlay.tsx";
import { statisticOf, useStatisticNames } from "../useStatistics.ts";

/** What is counted below a column. */
export function StatisticMenu({
  place,
  field,
  at,
  onClose,
}: OverlayProps & { field: TableField; at: { x: number; y: number } }) {
  const { t } = useTranslation("table");
  const view = useShownView();
  const nameOf = useStatisticNames();
  // Comes after the hooks, whose order must not depend on whether there is a view.
  if (!view) return null;
  // Undefined when the column has no statistic, which checks the first entry instead of a
  // function.
  const current = statisticOf(view, field.id);
  // Takes the functions and the choice of none alike, so both are saved and reported in the same
  // way.
  const choose = (statistic: StatisticFunction | "") =>
    void changeColumn(place.surface, field.id, { statistic }).catch((error: unknown) =>
      toast.error(failureText(error, t("view:changeFailed", "视图更改失败，请稍后重试"))),
    );
  return (
    <ContextMenu open onClose={onClose} anchorPosition={at} aria-label={t("grid.summary", "统计")}>
      <ContextMenuEntries
        entries={[
          {
            label: t("statistics.none", "不统计"),
            checked: current === undefined,
            exclusive: true,
            onSelect: () => choose(""),
          },
          ...statisticFunctionsFor(field).map((func) => ({
            // below the column the value itself says what it is
            label: func.startsWith("Percent") ? `${nameOf(func)} (%)` : nameOf(func),
            checked: current === func,
            exclusive: true,
            // Choosing the function that is already checked sends the change again, as nothing
            // compares it with the current one.
            onSelect: () => choose(func),
          })),
        ]}
      />
    </ContextMenu>
  );
}
