/*
 * Lists files or matching lines that a tool found, each as a button that opens its file at the
 * line, if known. readFound brings three shapes of answer into one list, which FoundView then
 * draws. If the answer counts more than it lists, a last row tells how many are left out.
 */
import { useTranslation } from "react-i18next";
import { isRecord, strings, text } from "#src/bridge/values.ts";
import type { ToolViewProps } from "../toolCards.tsx";
import { openFile } from "./openFile.ts";

interface Found {
  path: string;
  line?: number;
  content?: string;
}

/** Files, or lines in them, that the agent came upon; each opens on a press. */
export function FoundView({ call: { data }, tabScopeKey }: ToolViewProps) {
  const { t } = useTranslation("chat");
  const found = readFound(data);
  // The count of matches goes before that of files. Without a number the total is 0, so no
  // remainder is shown.
  const total = [data["total_matches"], data["total_files"]].find((count) => typeof count === "number") ?? 0;
  if (found.length === 0)
    return <p className="ml-6 text-muted">{t("card.no_search_results", "未找到结果")}</p>;
  // Rows are keyed by their place, because one path can occur on several rows. With a total of 120
  // and 100 rows, the last row speaks of 20 more.
  return (
    <ul className="max-h-64 overflow-y-auto rounded-card border border-line bg-sunken py-1 font-mono text-sm">
      {found.map(({ path, line, content }, place) => (
        <li key={place}>
          <button
            type="button"
            title={path}
            onClick={() => void openFile(path, tabScopeKey, line)}
            className="flex w-full gap-3 px-3 text-left -outline-offset-2 hover:bg-hover"
          >
            <span className="max-w-[50%] shrink-0 truncate">
              {path}
              {line !== undefined && <span className="text-faint">:{line}</span>}
            </span>
            {content && <span className="truncate text-muted">{content.trim()}</span>}
          </button>
        </li>
      ))}
      {total > found.length && (
        <li className="px-3 text-faint">
          {t("card.more_rows", "还有 {{count}} 行", { count: total - found.length })}
        </li>
      )}
    </ul>
  );
}

/** What the three tools that look for files answer. */
function readFound({ matches, files, entries, path: folder }: Readonly<Record<string, unknown>>): Found[] {
  // The shapes are tried in the order matches, entries, files. Entries of a list that aren't
  // records are skipped, and a line that isn't a number is left out.
  if (Array.isArray(matches))
    return matches.filter(isRecord).map(({ file, line, text: content }) => ({
      path: String(file),
      ...(typeof line === "number" && { line }),
      ...(text(content) && { content: String(content) }),
    }));
  // Entries name their paths from the searched folder: "a.ts" in "src" becomes "src/a.ts", or
  // "./a.ts" when no folder is given.
  if (Array.isArray(entries))
    return entries
      .filter(isRecord)
      .map((entry) => ({ path: `${text(folder) ?? "."}/${String(entry["path"])}` }));
  return strings(files).map((path) => ({ path }));
}
