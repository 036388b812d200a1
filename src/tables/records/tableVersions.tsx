import { type ReactNode, useMemo, useState } from "react";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { VersionPanel } from "#src/versions/versionPanel.tsx";
import { tableVersionSource } from "./versions/tableVersionSource.ts";

/** What a table was: `panel` stands in the positioned element that it covers, and is there while it is open. */
export function useTableVersionPanel(): { open: () => void; panel: ReactNode } {
  const { session } = useTableSurface();
  const name = useTable(({ table }) => table?.name ?? "");
  const mayChange = useTable(({ rights }) => rights.records && rights.fields);
  const [isOpen, setIsOpen] = useState(false);
  const source = useMemo(() => tableVersionSource(session, mayChange), [session, mayChange]);
  return {
    open: () => setIsOpen(true),
    panel: isOpen && <VersionPanel source={source} name={name} onClose={() => setIsOpen(false)} />,
  };
}
