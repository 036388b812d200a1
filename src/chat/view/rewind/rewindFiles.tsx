/*
 * Sorts the files of a rewind preview into those that go back, those that may hold the person's
 * own edits, and those that stay. Rows of the first two groups carry a tick box driven by the
 * caller's set of unticked paths, rows of the last a lock. A row loads its own before and after
 * text, either once it is opened or because it stands early enough in its group to show line
 * counts unasked. Ticks travel up through the toggle callback; only what is expanded is kept as
 * state here.
 */
import { useQuery } from "@tanstack/react-query";
import { Eye, Lock } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import type { LeftReason, RewindFile } from "#protocol/agent/timeline.ts";
import { readFileChange, type RewindPreviewRequest } from "#src/chat/sessions/timeline.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { compareTexts, countChanges } from "../tools/changes.ts";
import { DiffCard } from "../tools/diffCard.tsx";

export interface RewindFilesProps {
  request: RewindPreviewRequest;
  files: readonly RewindFile[];
  /** What the person has unticked. */
  left: ReadonlySet<string>;
  onToggle: (path: string) => void;
}

/** What goes back has a tick box, what stays a lock and the reason. */
export function RewindFiles({ request, files, left, onToggle }: RewindFilesProps) {
  const { t } = useTranslation("chat");
  // The three filters never overlap: a reason puts a file among those that stay, even when
  // mayBeOwn is set, and only without a reason does mayBeOwn decide between the other two.
  const going = files.filter(({ reason, mayBeOwn }) => !reason && !mayBeOwn);
  const unsure = files.filter(({ reason, mayBeOwn }) => !reason && mayBeOwn);
  const staying = files.filter(({ reason }) => reason);
  // Holds for changed_since and changed_between alone: one not_kept among them switches the whole
  // group to the neutral heading. An empty list also gives true, but then the group draws nothing.
  const areOwn = staying.every(({ reason }) => reason?.startsWith("changed"));
  const rowToChoose = (file: RewindFile, isEarly: boolean) => (
    <FileRow
      key={file.path}
      request={request}
      file={file}
      isCounted={isEarly}
      sign={
        <Checkbox
          aria-label={fileNameOf(file.path)}
          checked={!left.has(file.path)}
          onCheckedChange={() => onToggle(file.path)}
        />
      }
    />
  );
  return (
    <>
      <Group title={t("rewind.filesAsTheyWere", "恢复原样的文件")} files={going}>
        {rowToChoose}
      </Group>
      <Group
        title={t("rewind.perhapsOwn", "可能是你改动的文件")}
        explanation={t(
          "rewind.perhapsOwnHint",
          "它们在 Agent 运行命令时发生了变化。现在的内容会先存入「工作空间快照」，随时可以找回。",
        )}
        files={unsure}
      >
        {rowToChoose}
      </Group>
      <Group
        title={
          areOwn ? t("rewind.ownEditsStay", "你自己的修改会保留") : t("rewind.filesStay", "保持现状的文件")
        }
        files={staying}
      >
        {(file) => (
          <FileRow
            key={file.path}
            request={request}
            file={file}
            sign={<Lock size={14} aria-hidden className="mx-px text-faint" />}
          />
        )}
      </Group>
    </>
  );
}

/** How many files show at once, and say how many lines change. */
const FIRST_FILES = 12;

interface GroupProps {
  title: string;
  explanation?: string;
  files: readonly RewindFile[];
  /**
   * Called for each shown file. isEarly is true for the first FIRST_FILES places only, so rows
   * revealed by the button don't all load their contents at once.
   */
  children: (file: RewindFile, isEarly: boolean) => ReactNode;
}

function Group({ title, explanation, files, children }: GroupProps) {
  const { t } = useTranslation("chat");
  // Stands before the empty return, since React needs the same hooks on every render. Nothing sets
  // it back to false, so a group once expanded stays so while mounted.
  const [isWhole, setWhole] = useState(false);
  if (files.length === 0) return null;
  // With 30 files, 12 show and the button names all 30; with 12, both lengths are equal and no
  // button appears.
  const shown = isWhole ? files : files.slice(0, FIRST_FILES);
  return (
    <section aria-label={title}>
      <h3 className="mb-1 font-semibold">{title}</h3>
      {explanation && <p className="mb-1 text-muted">{explanation}</p>}
      <ul>{shown.map((file, place) => children(file, place < FIRST_FILES))}</ul>
      {shown.length < files.length && (
        <Button size="small" variant="quiet" className="ml-4" onClick={() => setWhole(true)}>
          {t("rewind.showAllFiles", "显示全部 {{count}} 个文件", { count: files.length })}
        </Button>
      )}
    </section>
  );
}

interface FileRowProps {
  request: RewindPreviewRequest;
  file: RewindFile;
  sign: ReactNode;
  /**
   * Lets the row load its change while still closed. It has an effect only on restored files
   * without a reason, as no others show line counts.
   */
  isCounted?: boolean;
}

function FileRow({ request, file, sign, isCounted = false }: FileRowProps) {
  const { t } = useTranslation("chat");
  const { folder, path, change, from, isPartly, reason } = file;
  const [isOpen, setOpen] = useState(false);
  const isRestored = change === "restored" && !reason;
  // A closed row asks for nothing unless it is to be counted. The key names the rewind as well as
  // the path, so the same file under another target message is loaded anew. The result is kept as
  // long as the row is mounted and dropped with it.
  const { data: hunks, isPending } = useQuery({
    queryKey: ["rewind-file", request.sessionId, request.targetMessageId, request.keep, path],
    queryFn: async () => {
      const answer = await readFileChange(request, { folder, path });
      // A failed answer and one without text on either side both become null, which the opened row
      // reports as not showable. An empty list of hunks means something else: both texts are there
      // and don't differ. If just one side is null, it is compared as empty text.
      if (!answer.success || (answer.before === null && answer.after === null)) return null;
      return compareTexts(path, answer.before ?? "", answer.after ?? "");
    },
    enabled: isOpen || (isCounted && isRestored),
    gcTime: 0,
    staleTime: Infinity,
    retry: false,
  });
  // The folders between the work folder and the file name. For folder "/work" and path
  // "/work/src/a/b.ts", cutting six characters leaves "src/a/b.ts", and dropping the last part
  // gives "src/a". A file directly in the folder gives an empty string, and no place is shown. The
  // path must start with the folder and one separator.
  const place = path
    .slice(folder.length + 1)
    .split(/[\\/]/)
    .slice(0, -1)
    .join("/");
  const lines = isRestored && hunks ? countChanges(hunks) : undefined;
  return (
    <li>
      <div className="flex h-7 items-center gap-2">
        {sign}
        <span className="min-w-0 flex-1 truncate" title={path}>
          {fileNameOf(path)} {place && <span className="text-faint">{place}</span>}
        </span>
        <span className="shrink-0 tabular-nums">
          {reason && <span className="text-muted">{t(REASONS[reason])}</span>}
          {!reason && change === "removed" && (
            <span className="text-danger">{t("rewind.fileRemoved", "会被移除")}</span>
          )}
          {!reason && change === "created" && (
            <span className="text-success" title={from}>
              {from ? t("rewind.fileMovesBack", "会移回这里") : t("rewind.fileComesBack", "会重新出现")}
            </span>
          )}
          {isPartly && <span className="mr-2 text-muted">{t("rewind.othersStay", "之后的改动会保留")}</span>}
          {lines && (
            <>
              <span className="text-success">+{lines.added}</span>{" "}
              <span className="text-danger">−{lines.removed}</span>
            </>
          )}
        </span>
        <IconButton
          size="small"
          label={t("rewind.seeChange", "查看改动")}
          pressed={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          <Eye size={14} />
        </IconButton>
      </div>
      {isOpen && (
        <div className="my-1 ml-6">
          {isPending ? (
            <Spinner size={14} />
          ) : hunks?.length ? (
            <DiffCard
              id={`rewind:${path}`}
              path={path}
              hunks={hunks}
              isGrowing={false}
              hasNumbers
              isCut={false}
              tabScopeKey={null}
            />
          ) : (
            <p className="text-muted">
              {hunks ? t("card.diff_empty", "没有改动") : t("rewind.noText", "这个文件的内容无法以文本显示")}
            </p>
          )}
        </div>
      )}
    </li>
  );
}

/**
 * The satisfies clause makes the type check fail if a reason is added without a text here, while
 * as const keeps the keys literal for t.
 */
const REASONS = {
  changed_since: "chat:rewind.reason.changed_since",
  changed_between: "chat:rewind.reason.changed_between",
  not_kept: "chat:rewind.reason.not_kept",
  not_allowed: "chat:rewind.reason.not_allowed",
  left_out: "chat:rewind.reason.left_out",
  place_taken: "chat:rewind.reason.place_taken",
} as const satisfies Record<LeftReason, string>;
