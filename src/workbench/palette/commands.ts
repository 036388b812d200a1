/*
 * Turns a typed line into a command and carries it out through `automationCommands`. The line is
 * cut into tokens, the first two choose the kind, and the rest fill a draft that starts from
 * defaults. Input that doesn't fit becomes an `unknown_command` with a hint instead of an
 * exception, so a caller can show the result while somebody is still typing.
 */
import i18n from "#src/services/i18n.ts";
import {
  AUTOMATION_PRESETS,
  automationCommands,
  type AutomationDraft,
} from "#src/shell/automationCommands.ts";

export type SearchCommand =
  | ({ kind: "tracker_new" } & AutomationDraft)
  | { kind: "tracker_list" }
  | { kind: "unknown_command"; command: string; hint: string };

/**
 * Both names lead to the same commands: `task list` and `tracker list` parse alike.
 */
const NAMES = ["tracker", "task"];
const DEFAULT_TIME = "09:00";

/** "task" alone begins many a search. */
export const isSearchCommand = (query: string): boolean =>
  /^\s*(tracker\s|task\s+(new|list)(\s|$))/i.test(query);

/** `tracker new "Daily report" --schedule daily --at 08:30`, `tracker list` */
export function parseSearchCommand(input: string): SearchCommand {
  const text = input.trim();
  // A quoted part stays one token without its quotes, even while the closing quote is missing.
  // `tracker new "Daily report"` gives `tracker`, `new`, `Daily report`; `??` keeps an empty pair
  // of quotes as an empty token.
  const tokens = [...text.matchAll(/"([^"]*)"?|[^\s"]+/g)].map(([whole, quoted]) => quoted ?? whole);
  const [command = "", subcommand = ""] = tokens.map((token) => token.toLowerCase());
  if (!NAMES.includes(command)) return unknown(text, unsupported(command));
  if (subcommand === "list") return { kind: "tracker_list" };
  if (subcommand === "new") return { kind: "tracker_new", ...readDraft(tokens.slice(2)) };
  return unknown(
    text,
    i18n.t("globalSearch:cli.subcommands", {
      defaultValue:
        '支持的子命令: new "<名称>" [--schedule manual|hourly|daily|weekdays|weekly] [--at HH:MM] / list',
    }),
  );
}

const unknown = (command: string, hint: string) => ({ kind: "unknown_command", command, hint }) as const;

const unsupported = (command: string) =>
  i18n.t("globalSearch:cli.unsupported", '命令 "{{command}}" 暂不支持。', { command });

function readDraft(tokens: readonly string[]): AutomationDraft {
  const draft: AutomationDraft = { name: "", preset: "manual", atTime: DEFAULT_TIME };
  // The name counts only directly after `new`; without quotes it is one word, so `new Daily
  // report` is named "Daily".
  if (tokens[0] && !tokens[0].startsWith("--")) draft.name = tokens[0];
  for (let at = 0; at < tokens.length; at++) {
    const [option, value] = [tokens[at]!, tokens[at + 1]];
    // An option at the very end has no value and leaves the default as it is.
    if (!option.startsWith("--") || value === undefined) continue;
    // The value's case doesn't matter, and an unknown schedule keeps the preset set so far.
    if (option === "--schedule")
      draft.preset = AUTOMATION_PRESETS.find((preset) => preset === value.toLowerCase()) ?? draft.preset;
    else if (option === "--at") draft.atTime = value;
    else if (value.startsWith("--")) continue;
    // Steps over the value just used. An unknown option takes its value along too, unless that
    // starts with `--`: in `--x --at 08:30` the time is still read.
    at++;
  }
  return draft;
}

export function runSearchCommand(command: SearchCommand): void {
  if (command.kind === "tracker_list") automationCommands()?.list();
  if (command.kind !== "tracker_new") return;
  const { name, preset, atTime } = command;
  automationCommands()?.create({ name, preset, atTime });
}
