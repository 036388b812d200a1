/*
 * Shows the import job held in the store: its progress while it runs, and its outcome afterwards.
 * The body tells the two apart by the state and leaves the wording of the outcome to a second
 * component that reads the same store. Two ways lead back to the start, one keeping what was
 * imported and one discarding it, and both end in onAgain so that the caller can drop its own
 * choice.
 */
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { inSentences } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ProgressBar } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { openImportPage } from "./openImportPage.ts";
import { externalSourceLabel } from "./sourceLabels.ts";
import { cancelJob, discardJob, useImportJobStore } from "./useImportJobStore.ts";

/** How the import goes, then what came of it. */
export function ImportProgressResultBody({ onAgain }: { onAgain: () => void }) {
  const { t } = useTranslation(["import", "common"]);
  // Reads the whole store, so each progress update renders this body again.
  const { state, overall, currentWorkspace, seenWorkspaces, report, reset } = useImportJobStore();
  // Returns early, so any further hook has to go above this line; below it, the job is taken to
  // have ended.
  if (state === "running")
    return (
      <div className="mx-auto flex w-full max-w-190 flex-col gap-3 px-5 py-3">
        <div className="flex items-center gap-3">
          <span className="min-w-0 flex-1 truncate">
            {currentWorkspace
              ? t("conversations.processing", "正在处理：{{name}}", { name: currentWorkspace })
              : t("conversations.preparing", "正在准备导入…")}
          </span>
          <span className="text-muted tabular-nums">
            {overall.done} / {overall.total}
          </span>
        </div>
        <ProgressBar
          value={overall.done}
          max={overall.total}
          label={t("conversations.preparing", "正在准备导入…")}
        />
        {seenWorkspaces.length > 0 && (
          <ul className="max-h-50 overflow-y-auto text-sm text-muted">
            {seenWorkspaces.map((name) => (
              <li key={name} className="truncate">
                {name}
              </li>
            ))}
          </ul>
        )}
        <p className="text-sm text-muted">
          {t(
            "conversations.inBackground",
            "导入在后台进行，你可以离开此页继续使用 Norvane，进度会保留在右下角面板。",
          )}
        </p>
        <Button className="self-start" onClick={() => void cancelJob()}>
          {t("common:cancel")}
        </Button>
      </div>
    );
  // Keeps what was imported and clears only the job. The caller's sources have to go as well, or
  // the wizard would show the conversations instead of the programs.
  const again = () => {
    reset();
    onAgain();
  };
  // Calls onAgain only once the discarding has succeeded. When it fails, the person gets a toast
  // and the caller's choice stays untouched.
  const discard = async () => {
    try {
      await discardJob();
      onAgain();
    } catch (error) {
      toast.error(failureText(error, t("conversations.deleteFailed", "删除失败，请重试")));
    }
  };
  // Discarding is offered only if this import archived something: 0 archived and 12 unchanged show
  // no such button. Boolean matters here, since a bare 0 would be rendered as text.
  return (
    <div className="mx-auto flex min-h-0 w-full max-w-190 flex-1 flex-col gap-3 overflow-y-auto px-5 py-3">
      <Result />
      <div className="flex gap-2">
        <Button variant="primary" onClick={() => openImportPage("history")}>
          {t("conversations.openHistory", "查看外部历史")}
        </Button>
        <Button onClick={again}>{t("conversations.again", "继续导入")}</Button>
        {Boolean(report?.archived) && (
          <Button variant="ghost" onClick={() => void discard()}>
            {t("conversations.discard", "移除本次导入")}
          </Button>
        )}
      </div>
    </div>
  );
}

function Result() {
  const { t } = useTranslation("import");
  const { state, error, report } = useImportJobStore();
  // A job can end without a report, and then the counts are 0 and the list of failures is left
  // out.
  const { archived = 0, unchanged = 0, failures = [] } = report ?? {};
  const count = t("conversations.imported", {
    count: archived,
    defaultValue: "已写入本机档案 {{count}} 条外部对话",
  });
  // False when nothing was unchanged, and dropped by the filter below: 5 archived and 2 unchanged
  // give two parts, 5 and 0 give one.
  const rest = unchanged > 0 && t("conversations.unchanged", "{{total}} 条没有新内容", { total: unchanged });
  // Serves as the title of a completed import and as the description of a cancelled or failed one,
  // where it tells how much was reported before the end.
  const described = [count, rest].filter(Boolean).join(" · ");
  // Unchanged conversations count towards success; only a completed import with neither archived
  // nor unchanged ones gets the warning tone. At most 200 failures are listed while the summary
  // line gives their full number, so 350 failures read as 350 above a list of 200.
  return (
    <>
      {state === "error" && (
        <StatusNotice
          tone="danger"
          title={t("conversations.failed", "导入未能完成")}
          description={inSentences(error, described)}
        />
      )}
      {state === "cancelled" && (
        <StatusNotice title={t("conversations.cancelled", "导入已取消")} description={described} />
      )}
      {state === "completed" && (
        <StatusNotice
          tone={archived + unchanged > 0 ? "success" : "warning"}
          title={described}
          description={t(
            "conversations.howToGoOn",
            "在「外部历史」中打开一条，就能接着它开始新对话。消息只留在本机，不上云。",
          )}
        />
      )}
      {failures.length > 0 && (
        <details>
          <summary className="cursor-pointer">
            {t("conversations.failures", {
              count: failures.length,
              defaultValue: "查看 {{count}} 条失败明细",
            })}
          </summary>
          <ul className="py-1 text-sm text-muted">
            {failures.slice(0, 200).map(({ source, sourceSessionId, reason }) => (
              <li key={`${source}:${sourceSessionId}`} className="break-all">
                {externalSourceLabel(source)} {sourceSessionId} · {t(REASONS[reason])}
              </li>
            ))}
          </ul>
        </details>
      )}
    </>
  );
}

/**
 * Maps a failure's reason to its translation key, so a new reason needs an entry here. The const
 * assertion keeps the keys as literal types. Standing below its use is fine, because it is read
 * only when Result renders, after the module has been evaluated.
 */
const REASONS = {
  empty: "conversations.reasons.empty",
  too_large: "conversations.reasons.too_large",
  unreadable: "conversations.reasons.unreadable",
} as const;
