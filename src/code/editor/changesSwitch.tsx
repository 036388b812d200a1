import type { Text } from "@codemirror/state";
import { useDeferredValue, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { useOpenFiles } from "../documents/openFiles.ts";
import { ChangedLineCount } from "../git/marks.tsx";
import { countChangedLines } from "./lineChanges.ts";

export interface ChangesSwitchProps {
  path: string;
  /** The text at the last commit. */
  baseline: Text;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
}

/** How much is new in the file since the last commit; pressed, the text shows it. */
export function ChangesSwitch({ path, baseline, isOn, onChange }: ChangesSwitchProps) {
  const { t } = useTranslation("kivcode");
  // whoever types doesn't wait for it
  const doc = useDeferredValue(useOpenFiles(({ byPath }) => byPath[path]?.document?.state.doc));
  const { added, removed } = useMemo(
    () => (doc ? countChangedLines(baseline, doc) : { added: 0, removed: 0 }),
    [baseline, doc],
  );
  if (added + removed === 0 && !isOn) return null;
  return (
    <IconButton
      size="small"
      label={t("preview.showDiff", "更改")}
      pressed={isOn}
      onClick={() => onChange(!isOn)}
      className="w-auto px-1.5"
    >
      {added + removed === 0 ? "±0" : <ChangedLineCount added={added} deleted={removed} />}
    </IconButton>
  );
}
