/*
 * Shows below a tool call when the automation runs, and a button that opens it once its id is
 * known. The words come from the call's input until it is done, and from its result after that.
 */
import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { Button } from "#src/ui/button.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { askedSchedule } from "../model/automationInWords.ts";
import { openAutomations } from "../model/useTrackerStore.ts";

/** When the automation that an agent has made runs first, and a way to it; before that, when it is to run. */
export function CreatedAutomation({ call: { data, input, phase } }: ToolCardProps) {
  const { t, i18n } = useTranslation(["kivtracker", "chat"]);
  // A finished call without a next run, as for an automation started by hand, shows that nothing
  // is planned.
  const next = text(data["next_run_at"]);
  // Without an id there is nothing to open, so the button is left out.
  const id = text(data["automation_id"]);
  return (
    <div className="ml-6 flex flex-wrap items-center gap-x-2 text-sm">
      <span className="text-muted">
        {phase !== "done"
          ? askedSchedule(input)
          : next
            ? t("panel.nextRunAt", "下次执行：{{time}}", { time: formatMoment(next, i18n.language) })
            : t("panel.noNextRun", "暂无计划")}
      </span>
      {id && (
        <Button variant="link" size="small" onClick={() => openAutomations(id)}>
          {t("chat:richContent.open", "打开")}
        </Button>
      )}
    </div>
  );
}
