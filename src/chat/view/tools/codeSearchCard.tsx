import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { cx } from "#src/ui/className.ts";
import { MarkedWords } from "#src/ui/highlightedText.tsx";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { answerOf, numberOf } from "./answers.ts";
import { GenericToolCard } from "./genericToolCard.tsx";
import { decodeCodeSearchResult } from "./foundFiles.ts";
import { openFile } from "./openFile.ts";

interface Found {
  path: string;
  /** The file's name, where all of them lie in one folder. */
  name?: string;
  line?: number;
  content?: string;
}

/** Files, or lines in them, that the agent came upon; each opens on a press. */
export function CodeSearchCard(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const read = readFound(answerOf(call.data));
  if (!read) return <GenericToolCard {...props} />;
  const { found, total } = read;
  if (found.length === 0)
    return <p className="ml-6 text-muted">{t("card.no_search_results", "未找到结果")}</p>;
  const sought = text(call.input["pattern"]) ?? "";
  return (
    <ul className="max-h-64 overflow-y-auto rounded-card border border-line bg-sunken py-1 font-mono text-sm">
      {found.map(({ path, name = path, line, content }, place) => (
        <li key={place}>
          <button
            type="button"
            title={path}
            onClick={() => void openFile(path, tabScopeKey, line)}
            className="flex w-full gap-3 px-3 text-left -outline-offset-2 hover:bg-hover"
          >
            <span className={cx("flex min-w-0", content && "max-w-[50%] shrink-0")}>
              {/* where there is little room, the file's own name stays longest */}
              <span className="truncate">{folderIn(name)}</span>
              <span className="max-w-[calc(100%-4ch)] shrink-0 truncate">
                {name.slice(folderIn(name).length)}
              </span>
              {line !== undefined && <span className="shrink-0 text-faint">:{line}</span>}
            </span>
            {content && (
              <span className="truncate text-muted">
                <MarkedWords text={content.trim()} words={sought} />
              </span>
            )}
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

/** "src/chat/" of "src/chat/a.ts" */
const folderIn = (path: string) => /^.*[\\/](?=[^\\/])/.exec(path)?.[0] ?? "";

/** What tools that look for files answer; nothing where it is of another kind. */
function readFound(answer: unknown): { found: Found[]; total: number } | null {
  if (isRecord(answer) && Array.isArray(answer["entries"])) {
    const folder = text(answer["path"]) ?? ".";
    const found = answer["entries"].filter(isRecord).map(({ path, type }) => ({
      path: `${folder}/${String(path)}`,
      name: type === "folder" ? `${String(path)}/` : String(path),
    }));
    return { found, total: found.length + (numberOf(answer["missing"]) ?? 0) };
  }
  // written for the model, the list is the whole answer
  const result = decodeCodeSearchResult(typeof answer === "string" ? { output: answer } : answer);
  if (!result) return null;
  const found = result.matches.map(({ file, line, text: content }) => ({
    path: file,
    ...(line > 0 && { line }),
    ...(content && { content }),
  }));
  return { found, total: result.match_count };
}
