/*
 * Shows the uncommitted changes of one repository as plain diff text, with a button that copies
 * them all. The outer component only holds the dialog; its content asks for the staged and the
 * workspace diff at once and keeps both results in one state. From that state come the sections on
 * the screen, with their warnings and errors, and the single text for the clipboard. Until both
 * answers are there, a spinner shows and the button stays disabled.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { listed } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { useCopy } from "#src/ui/copy.tsx";
import { CodeBlock } from "#src/ui/code.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { formatGitError } from "./gitErrors.ts";
import { collectStagedRawDiff, collectWorkspaceRawDiff, type RawDiffResult } from "./rawDiffs.ts";

export interface RawDiffDialogProps {
  rootPath: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** All that isn't committed as one text, to be sent to somebody. */
export function RawDiffDialog({ rootPath, open, onOpenChange }: RawDiffDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex max-w-[760px] flex-col gap-4 overflow-hidden">
        {/* reads anew whenever it opens */}
        <RawDiffs rootPath={rootPath} />
      </DialogContent>
    </Dialog>
  );
}

function RawDiffs({ rootPath }: { rootPath: string }) {
  const { t } = useTranslation("kivcode");
  const { isCopied, copy, spoken } = useCopy();
  const [sections, setSections] = useState<RawDiffResult[]>();
  // An answer can arrive after the root has changed. The cleanup sets the flag of its own run, so
  // a late result for the former root can't overwrite the newer one. Promise.all keeps the staged
  // result first, whichever is ready sooner.
  useEffect(() => {
    let isOver = false;
    void Promise.all([collectStagedRawDiff(rootPath), collectWorkspaceRawDiff(rootPath)]).then(
      (found) => !isOver && setSections(found),
    );
    return () => {
      isOver = true;
    };
  }, [rootPath]);
  // A failed or empty section adds nothing: with a staged diff and a failed workspace read, only
  // the staged part is copied. Each diff comes without a final line break, so the join sets one
  // between them and the copy handler adds the last.
  const text = (sections ?? [])
    .flatMap((section) => (section.ok && section.diff ? section.diff : []))
    .join("\n");
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t("rawDiff.title", "以文本查看更改")}</DialogTitle>
        <DialogDescription>
          {t("rawDiff.description", "所有尚未提交的更改，可以复制后发给别人。")}
        </DialogDescription>
      </DialogHeader>
      <DialogScrollBody>
        <RawDiffSections sections={sections} />
      </DialogScrollBody>
      <DialogFooter>
        {spoken}
        <Button variant="primary" disabled={!text} onClick={() => void copy(`${text}\n`)}>
          {isCopied ? t("rawDiff.copied", "已复制") : t("rawDiff.copy", "复制全部")}
        </Button>
      </DialogFooter>
    </>
  );
}

/** `sections`: missing while they are being read. */
function RawDiffSections({ sections }: { sections: readonly RawDiffResult[] | undefined }) {
  const { t } = useTranslation("kivcode");
  if (!sections)
    return (
      <p className="flex items-center gap-2 text-muted">
        <Spinner size={14} />
        {t("diff.loading", "正在加载更改…")}
      </p>
    );
  // Each section is judged on its own, so one can show an error while the other shows its diff.
  // Where all changed files are withheld, their names appear above the words that there is nothing
  // to show.
  return (
    <div className="flex flex-col gap-4">
      {sections.map((section) => (
        <section key={section.scope} className="flex flex-col gap-1">
          <h3 className="text-sm font-semibold">
            {section.scope === "staged" ? t("diff.staged", "已暂存") : t("diff.unstaged", "未暂存")}
          </h3>
          {section.ok && section.truncated && (
            <p className="text-sm text-warning">{t("diff.truncated", "更改较多，只显示了一部分")}</p>
          )}
          {section.ok && section.secretFiles.length > 0 && (
            <p className="text-sm text-muted">
              {t("rawDiff.secrets", "可能含有密钥，未显示内容：{{files}}", {
                files: listed(section.secretFiles),
              })}
            </p>
          )}
          {!section.ok ? (
            <p className="text-sm text-danger">{formatGitError(section.error)}</p>
          ) : section.diff ? (
            <CodeBlock
              text={section.diff}
              language="diff"
              title={t("rawDiff.files", "文件：{{count}}", { count: section.files.length })}
              className="[&_pre]:max-h-80 [&_pre]:overflow-y-auto"
            />
          ) : (
            <p className="text-sm text-muted">{t("diff.empty", "没有可显示的更改")}</p>
          )}
        </section>
      ))}
    </div>
  );
}
