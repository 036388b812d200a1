/*
 * Puts a parsed command into words and, when it can be run, offers a button that calls
 * `onExecute`. The title and the lines below it are chosen in `useWords` by `command.kind`, so the
 * component itself asks just whether the command is known: an unknown one gets a warning icon and
 * no button. Nothing is parsed or executed here.
 */
import { CircleAlert, Terminal } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import type { SearchCommand } from "./commands.ts";

/** What Enter will do with a command that somebody types in place of a search. */
export function CommandBanner({ command, onExecute }: { command: SearchCommand; onExecute: () => void }) {
  const { t } = useTranslation("globalSearch");
  const { title, details } = useWords(command);
  const isKnown = command.kind !== "unknown_command";
  return (
    <div
      role="status"
      className="flex shrink-0 items-center gap-3 border-b border-line bg-sunken px-4 py-2.5"
    >
      {isKnown ? (
        <Terminal size={16} aria-hidden className="shrink-0 text-muted" />
      ) : (
        <CircleAlert size={16} aria-hidden className="shrink-0 text-warning-mark" />
      )}
      <div className="min-w-0 flex-1">
        <p className="truncate">{title}</p>
        {details.map((line) => (
          <p key={line} className="text-sm text-muted">
            {line}
          </p>
        ))}
      </div>
      {isKnown && (
        <Button variant="primary" size="small" onClick={onExecute}>
          {t("cli.execute", "执行(Enter)")}
        </Button>
      )}
    </div>
  );
}

function useWords(command: SearchCommand): { title: string; details: string[] } {
  const { t } = useTranslation("globalSearch");
  if (command.kind === "unknown_command")
    return { title: t("cli.unknown", "未识别的命令"), details: [command.hint] };
  if (command.kind === "tracker_list")
    return { title: t("cli.trackerList", "查看自动化任务列表"), details: [] };

  // Both other kinds have returned above, so the type is narrowed to `tracker_new` and its draft
  // fields can be read.
  const { name, preset, atTime } = command;
  // Each preset needs an entry, because the result of the lookup is called at once; as functions,
  // only the chosen text is translated.
  const schedule = {
    manual: () => t("cli.trackerNewManualDesc", "手动触发"),
    hourly: () => t("cli.trackerNewHourlyDesc", "每小时整点运行"),
    daily: () => t("cli.schedule.daily", "每天"),
    weekdays: () => t("cli.schedule.weekdays", "工作日"),
    weekly: () => t("cli.schedule.weekly", "每周"),
  }[preset]();
  // Manual and hourly runs have no time of day, so their `atTime` isn't shown although the parser
  // fills it in: `daily` at 08:30 reads "每天, 08:30", `hourly` just its own description.
  const isTimed = preset !== "manual" && preset !== "hourly";
  return {
    title: name
      ? t("cli.trackerNewWithName", "创建自动化任务:「{{name}}」", { name })
      : t("cli.trackerNewNoName", "创建自动化任务(请填名称)"),
    details: [
      isTimed ? t("cli.trackerNewTimedDesc", "{{schedule}}, {{atTime}}", { schedule, atTime }) : schedule,
      t("cli.editAfterTip", "执行后会打开表单让你确认"),
    ],
  };
}
