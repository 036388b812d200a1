/*
 * Leads through an import in three steps: the programs, their conversations, and the job itself.
 * The step isn't stored but derived from the shared job store and the sources held here, and a job
 * that isn't idle takes precedence. Conversations chosen in the second step and files picked from
 * disk in the first both end in startJob; as soon as the store leaves idle, the last step shows.
 */
import { Check, FileUp } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { formatSessionRelativeTime } from "../sessionAge.ts";
import { ImportProgressResultBody } from "./importProgress.tsx";
import { ImportReadOnlyDiagram } from "./importReadOnlyDiagram.tsx";
import { type ImportPlatformSummary, useForeignConversations } from "./queries.ts";
import { SessionChoice } from "./sessionChoice.tsx";
import { externalSourceLabel } from "./sourceLabels.ts";
import { type ImportJobState, startJob, useImportJobStore } from "./useImportJobStore.ts";

/** First the programs, then their conversations, then how the import goes. */
export function ExternalImportWizard({ organizationId }: { organizationId: string }) {
  // Only the state is selected, so the progress counts of a running job don't render the whole
  // wizard again.
  const state = useImportJobStore((job) => job.state);
  // Null means that the programs aren't settled yet. The choice lives in this component and the
  // job in a store, so unmounting the wizard loses the first but not the second.
  const [sources, setSources] = useState<readonly string[] | null>(null);
  // A job under way gives 2 even when sources is null, as after coming back to the page. With an
  // idle job, chosen sources give 1 and null gives 0, so sources can't be null where step 1 is
  // rendered.
  const step = state !== "idle" ? 2 : sources ? 1 : 0;
  // Starting again takes both an idle job and cleared sources: with the job idle alone, the
  // earlier sources would lead to step 1 instead of step 0.
  return (
    <>
      <ImportStepper step={step} state={state} />
      {step === 2 && <ImportProgressResultBody onAgain={() => setSources(null)} />}
      {step === 1 && (
        <SessionChoice
          organizationId={organizationId}
          sources={sources!}
          onBack={() => setSources(null)}
          onStart={(groups) => void startJob(organizationId, groups)}
        />
      )}
      {step === 0 && <ImportPlatformStep organizationId={organizationId} onNext={setSources} />}
    </>
  );
}

function ImportStepper({ step, state }: { step: number; state: ImportJobState["state"] }) {
  const { t } = useTranslation("import");
  const isRunning = state === "running";
  // The last label follows the job: one wording while idle, one while running, and one shared by
  // the ways it can end. The labels are also the list keys, so no two may read the same.
  const labels = [
    t("conversations.steps.source", "选择来源"),
    t("conversations.steps.sessions", "选择对话"),
    isRunning
      ? t("conversations.steps.running", "正在导入")
      : state === "idle"
        ? t("conversations.steps.import", "导入")
        : t("conversations.steps.result", "导入结果"),
  ];
  // A step before the current one is done by its position. Nothing comes after the last, so it
  // needs the completed state for its tick; a cancelled or failed job leaves the number 3 there.
  const isDone = (place: number) => place < step || (place === 2 && state === "completed");
  return (
    <ol
      aria-label={t("conversations.steps.label", "导入步骤")}
      className="mx-auto flex w-full max-w-190 shrink-0 items-center gap-6 px-5 pt-6 pb-3"
    >
      {labels.map((label, place) => (
        <li
          key={label}
          aria-current={place === step ? "step" : undefined}
          className={cx("flex items-center gap-2", place === step ? "font-semibold" : "text-muted")}
        >
          {isRunning && place === 2 ? (
            <Spinner />
          ) : (
            <span className="flex size-5 items-center justify-center rounded-full border border-line-strong text-xs tabular-nums">
              {isDone(place) ? <Check size={12} aria-hidden /> : place + 1}
            </span>
          )}
          {label}
        </li>
      ))}
    </ol>
  );
}

interface ImportPlatformStepProps {
  organizationId: string;
  /**
   * Receives the sources still ticked; the wizard stores them, and that alone moves it on to the
   * conversations.
   */
  onNext: (sources: readonly string[]) => void;
}

function ImportPlatformStep({ organizationId, onNext }: ImportPlatformStepProps) {
  const { t } = useTranslation(["import", "common"]);
  const { data = [], isPending, error, refetch } = useForeignConversations();
  // Keeps what was unticked, not what is ticked. Every source with groups is thus chosen at first,
  // including one that turns up in a later scan, with no effect needed to fill in the state.
  const [left, setLeft] = useState<readonly string[]>([]);
  // Sources without groups still get a card below, but they can't be chosen, and they don't bring
  // up the footer.
  const full = data.filter(({ groups }) => groups.length > 0);
  // With a and b holding groups, c holding none and b unticked, only a is chosen. The order stays
  // that of the scan, whatever the order of the presses.
  const chosen = full.map(({ source }) => source).filter((source) => !left.includes(source));
  // Works on the previous list rather than the rendered one, so presses in quick succession don't
  // undo each other.
  const toggle = (source: string) =>
    setLeft((others) =>
      others.includes(source) ? others.filter((other) => other !== source) : [...others, source],
    );
  return (
    <>
      <div className="mx-auto flex min-h-0 w-full max-w-190 flex-1 flex-col gap-3 overflow-y-auto px-5 pb-5">
        <ImportReadOnlyDiagram />
        {isPending && (
          <p className="flex items-center gap-2 py-3 text-muted">
            <Spinner /> {t("conversations.scanning", "正在扫描本地会话…")}
          </p>
        )}
        {error && (
          <LoadFailure
            title={failureText(error, t("conversations.scanFailed", "扫描失败"))}
            onRetry={refetch}
          />
        )}
        {!isPending && !error && full.length === 0 && (
          <EmptyState
            className="py-10"
            icon="inbox"
            title={t("conversations.nothingFound", "没有检测到可导入的历史会话。")}
          />
        )}
        {data.map((source) => (
          <SourceCard
            key={source.source}
            source={source}
            isChosen={chosen.includes(source.source)}
            onToggle={() => toggle(source.source)}
          />
        ))}
        <div className="flex items-center gap-3 pt-2">
          <Button icon={<FileUp size={14} />} onClick={() => void importFiles(organizationId)}>
            {t("conversations.chooseFile", "从文件导入")}
          </Button>
          <span className="text-sm text-muted">
            {t("conversations.chooseFileHint", "JSONL 文件，每行一条消息，带 role 和 content")}
          </span>
        </div>
      </div>
      {full.length > 0 && (
        <footer className="border-t border-line">
          <div className="mx-auto flex w-full max-w-190 justify-end px-5 py-3">
            <Button variant="primary" disabled={chosen.length === 0} onClick={() => onNext(chosen)}>
              {t("conversations.next", "下一步")}
            </Button>
          </div>
        </footer>
      )}
    </>
  );
}

interface SourceCardProps {
  source: ImportPlatformSummary;
  isChosen: boolean;
  onToggle: () => void;
}

function SourceCard({ source: { source, groups, newestActivityAt }, isChosen, onToggle }: SourceCardProps) {
  const { t } = useTranslation("import");
  const sessions = groups.reduce((sum, group) => sum + group.sessions.length, 0);
  // Groups without a cwd are left out here, though their sessions count above: three groups, one
  // of them without a cwd, make 2 folders.
  const folders = groups.filter(({ cwd }) => cwd).length;
  // A program can be detected without having any sessions; its card then says so and its checkbox
  // is disabled. Otherwise the time of last activity may be missing, and that part is dropped
  // before the line is joined.
  const about =
    sessions === 0
      ? [t("conversations.sourceEmpty", "已检测到安装痕迹，但暂无可导入的历史对话")]
      : [
          t("conversations.folders", { count: folders, defaultValue: "{{count}} 个工作目录" }),
          t("conversations.sessions", { count: sessions, defaultValue: "{{count}} 条对话" }),
          newestActivityAt &&
            t("conversations.lastActive", "最近活跃 {{time}}", {
              time: formatSessionRelativeTime(Date.parse(newestActivityAt)),
            }),
        ];
  return (
    <div className="rounded-sheet border border-line px-4 py-3">
      <Checkbox
        checked={isChosen}
        disabled={sessions === 0}
        onCheckedChange={onToggle}
        description={about.filter(Boolean).join(" · ")}
      >
        <span className="font-semibold">{externalSourceLabel(source)}</span>
      </Checkbox>
    </div>
  );
}

/**
 * Goes past the choice of programs and conversations: the picked files are shaped like scanned
 * sessions, so that startJob can take them as it takes the groups of the second step.
 */
async function importFiles(organizationId: string) {
  const name = i18n.t("import:conversations.files", "对话记录");
  const paths = await norvane()?.showOpenDialog?.({
    properties: ["openFile", "multiSelections"],
    filters: [{ name, extensions: ["jsonl", "ndjson"] }],
  });
  // Without a host, or with nothing picked, no job starts and the wizard stays where it is.
  if (!paths?.length) return;
  // The path serves as the id, which keeps files of the same name from different folders apart;
  // the title shows just the file name. The dialog gives paths alone, so the time is left blank.
  const sessions = paths.map((path) => ({
    sourceSessionId: path,
    title: fileNameOf(path),
    updatedAt: "",
    subagent: false,
    archived: false,
  }));
  // All files go into one group: three picked files make one group of three sessions, not three
  // groups.
  await startJob(organizationId, [{ key: "file", source: "file", cwd: "", isRepository: false, sessions }]);
}
