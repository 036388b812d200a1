import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useImportJobStore } from "./imports/useImportJobStore.ts";

const ImportProgressFloatPanel = late(() => import("./imports/importProgressFloatPanel.tsx"));

/** Stands in the window's frame; the panel comes with the first import. */
export function ImportFloatPanelHost() {
  const isIdle = useImportJobStore(({ state }) => state === "idle");
  if (isIdle) return null;
  return (
    <LateParts>
      <ImportProgressFloatPanel />
    </LateParts>
  );
}
