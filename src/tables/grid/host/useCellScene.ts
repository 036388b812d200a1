/*
 * Gathers language, rights, people and fallback names into the scene by which cells are drawn,
 * together with a reader of cell contents made from it. Both are rebuilt together, and keep their
 * identity until one of these inputs changes.
 */
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useTableMemberDisplayNames } from "#src/tables/data/members.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { type CellScene, createCellContents } from "./cellContent.ts";
import type { PersonNamed } from "#src/tables/data/readCellText.ts";

/** What cells need to show names, days and numbers as this person reads them. */
export function useCellScene() {
  const { t, i18n } = useTranslation("table");
  const { people, userDisplayNameById } = useTableMemberDisplayNames();
  const { language } = i18n;
  const isReadOnly = useTable(({ rights }) => !rights.records);
  const unknownPerson = t("cell.unknownPerson", "未知用户");
  const untitledRecord = t("cell.untitledRecord", "未命名记录");
  return useMemo(() => {
    // Names come from one source and pictures from the other: somebody who has a name but isn't
    // among the people gets no avatarUrl.
    const known = new Map(people.map((person) => [person.id, person]));
    const scene: CellScene = {
      language,
      unknownPerson,
      untitledRecord,
      isReadOnly,
      people: Object.fromEntries(
        Object.entries(userDisplayNameById).map(([id, name]) => [
          id,
          { name, avatarUrl: known.get(id)?.avatarUrl },
        ]),
      ),
    };
    // The trimmed text must equal a name, email or id exactly. If two people share a name, the
    // first in the list is taken.
    const personNamed: PersonNamed = (name) =>
      people.find((person) => [person.name, person.email, person.id].includes(name.trim()))?.id;
    return { scene, people, personNamed, contentOf: createCellContents(scene) };
  }, [people, userDisplayNameById, language, unknownPerson, untitledRecord, isReadOnly]);
}
