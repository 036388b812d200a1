import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableView } from "#protocol/tables/model.ts";
import { countRecords } from "#src/tables/data/rowCount.ts";
import { useSurface, useTableSurface } from "#src/tables/data/scope.tsx";
import { Spoken } from "#src/ui/spoken.tsx";

/** How long a rule rests before rows are looked for: whoever writes one changes it with each key. */
const QUIET_MS = 700;

/** Says how many rows are left after somebody has filtered or searched. Their own new rows are no such news. */
export function FoundRows({ view }: { view: TableView }) {
  const { t } = useTranslation("table");
  const { rows } = useTableSurface();
  const search = useSurface((state) => (state.search?.hidesOthers ? state.search : null));
  const rules = JSON.stringify([view.filters, view.filter_logic, search]);
  const [said, setSaid] = useState({ words: "", viewId: view.id, rules });
  // another view says its own name
  if (said.viewId !== view.id) setSaid({ words: "", viewId: view.id, rules });

  const isNew = said.rules !== rules;
  useEffect(() => {
    if (!isNew) return undefined;
    const look = () => {
      if (!rows.isAnswered) return void (timer = setTimeout(look, QUIET_MS));
      const words = t("toolbar.rows", "{{count}} 行", { count: countRecords(rows) });
      setSaid({ words, viewId: view.id, rules });
    };
    let timer = setTimeout(look, QUIET_MS);
    return () => clearTimeout(timer);
  }, [isNew, rules, rows, t, view.id]);
  return <Spoken words={said.words} of={said.rules} />;
}
