/*
 * Gathers the language, member names and translated fallbacks into one object for formatting
 * cells.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { CellWords } from "#src/tables/data/cellDisplay.ts";
import { useTableMemberDisplayNames } from "#src/tables/data/members.ts";

/** What texts of cells need beside the values. */
export function useRecordWords(): CellWords {
  const { t, i18n } = useTranslation("table");
  const { userDisplayNameById } = useTableMemberDisplayNames();
  const { language } = i18n;
  const unknownPerson = t("cell.unknownPerson", "未知用户");
  const untitledRecord = t("cell.untitledRecord", "未命名记录");
  // The object keeps its identity until one of the four values changes, so it can serve as a
  // dependency or prop without causing needless work.
  return useMemo(
    () => ({ language, userDisplayNameById, unknownPerson, untitledRecord }),
    [language, userDisplayNameById, unknownPerson, untitledRecord],
  );
}
