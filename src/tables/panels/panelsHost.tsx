import { type ReactNode, useState } from "react";
import { FieldSettingPanel } from "./fields/fieldSettingPanel.tsx";
import { createFieldSettingsPanelStore, PanelsContext, usePanels } from "./panelsStore.ts";

/** Around a table: what is below it opens the settings of fields by `useFieldSettingsPanel()`. */
export function PanelsHost({ children }: { children: ReactNode }) {
  const [store] = useState(createFieldSettingsPanelStore);
  return (
    <PanelsContext value={store}>
      {children}
      <OpenFieldSettings />
    </PanelsContext>
  );
}

function OpenFieldSettings() {
  const request = usePanels((state) => state.request);
  return request && <FieldSettingPanel key={JSON.stringify(request)} {...request} />;
}
