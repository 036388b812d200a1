/*
 * Imports skills in two steps. Sources turns a drop, a chosen file or folder, a catalog entry or
 * an address into a request, and the host's take answers with the skills it found, which switches
 * the dialog to a list of rows to tick. Then keep takes in the ticked ones, while cancelling calls
 * leave for the same take id. Taking and keeping both run through attempt, which holds the busy
 * flag and the one problem shown.
 */
import { useQuery } from "@tanstack/react-query";
import { FileArchive, FolderOpen, TriangleAlert } from "lucide-react";
import { type DragEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { APP } from "#protocol/api/app.ts";
import type { SkillDoubt, TakenSkill, TakenSkills, TakeSkillsRequest } from "#protocol/host/skills.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { createLogger } from "#src/services/log.ts";
import { labelled } from "#src/services/phrases.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { cx } from "#src/ui/className.ts";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { refreshSkills } from "../catalog/keys.ts";
import { skillKeyOf } from "../catalog/records.ts";
import { type GivenFile, readDropped, readFiles } from "./droppedSkills.ts";
import { mapSkillImportError } from "./importErrorText.ts";

const log = createLogger("SkillImport");

interface SkillImportDialogProps {
  organizationId: string;
  /** Gets what is taken in. */
  agent: Agent | null;
  onClose: () => void;
  onImported: (skillKey: string) => void;
}

/** Skills from a folder, an archive or an address. The person sees what is in them before any of it is theirs. */
export function SkillImportDialog({ organizationId, agent, onClose, onImported }: SkillImportDialogProps) {
  const { t } = useTranslation("context");
  // Unset while a source is being chosen; once set, the dialog shows what was found.
  const [taken, setTaken] = useState<TakenSkills>();
  // Slugs the person has unticked. Keeping the exceptions means that everything found starts out
  // chosen.
  const [left, setLeft] = useState<readonly string[]>([]);
  const [isBusy, setIsBusy] = useState(false);
  const [problem, setProblem] = useState("");
  // With a, b and c found and b in left, a and c are chosen. With none chosen the import button is
  // disabled.
  const chosen = taken?.skills.filter(({ slug }) => !left.includes(slug)) ?? [];

  // Wraps both host steps. An error becomes the text shown in the dialog and goes no further, so
  // the busy flag is cleared after success and failure alike, and the person can try again from
  // the same step.
  const attempt = async (action: () => Promise<void>) => {
    setIsBusy(true);
    setProblem("");
    try {
      await action();
    } catch (error) {
      log.warn("skills were not taken in:", error);
      setProblem(mapSkillImportError(error));
    }
    setIsBusy(false);
  };
  // The source is awaited inside attempt, so the spinner covers reading too and its errors are
  // shown. Null means that nothing was chosen, and the dialog stays where it is.
  const take = (readSource: () => Promise<DistributedTake | null>) =>
    attempt(async () => {
      const source = await readSource();
      if (source) setTaken(await norvane()!.skill!.take!({ organizationId, ...source }));
    });
  const keep = () =>
    attempt(async () => {
      const { skills, failed } = await norvane()!.skill!.keep!({
        organizationId,
        id: taken!.id,
        slugs: chosen.map(({ slug }) => slug),
        ...(agent && { agentId: agent.id }),
      });
      // Done before the result is looked at, so the refresh also runs when nothing was kept.
      await refreshSkills();
      const [first] = skills;
      // Nothing kept: the first failure's fields are put on an Error, so that attempt catches it
      // and the dialog stays open with the reason.
      if (!first) throw Object.assign(new Error(), failed[0]);
      // Two kept and one refused give ok 2 of total 3 and a warning that names the refused one.
      // With several refused, only the first is explained.
      const counts = { ok: skills.length, total: skills.length + failed.length };
      // a single one shows itself
      const [refused] = failed;
      if (refused)
        toast.warning(t("skills.importDialog.importedMulti", counts), {
          description: labelled(
            refused.slug,
            mapSkillImportError(Object.assign(new Error(refused.message), refused)),
          ),
        });
      else if (counts.total > 1) toast.success(t("skills.importDialog.importedMulti", counts));
      // Not close, which would ask the host to leave the take that has just been kept.
      onClose();
      onImported(skillKeyOf(first));
    });
  const close = () => {
    // The dialog's own requests to close come through here too, so a running step can't be
    // dismissed.
    if (isBusy) return;
    // Without a take there is nothing to give up. The dialog doesn't wait for the host, and a
    // failure is only logged.
    if (taken)
      norvane()
        ?.skill?.leave?.({ organizationId, id: taken.id })
        .catch((error) => log.warn("skills stay laid aside:", error));
    onClose();
  };

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent className="flex flex-col overflow-hidden">
        <DialogHeader>
          <DialogTitle>{t("skills.importDialog.title", "导入 Skill")}</DialogTitle>
          <DialogDescription>
            {taken
              ? t("skills.importDialog.review", "请先看看里面有什么。Skill 不会获得任何额外权限。")
              : t("skills.importDialog.hint", "Skill 是一个包含 SKILL.md 的文件夹。")}
          </DialogDescription>
        </DialogHeader>
        {taken ? (
          <DialogScrollBody className="flex flex-col gap-3">
            {taken.more > 0 && (
              <StatusNotice
                tone="warning"
                description={t(
                  "skills.importDialog.more",
                  "未列出的 Skill：{{count}} 个。选择它们所在的子文件夹即可导入。",
                  { count: taken.more },
                )}
              />
            )}
            {taken.skills.map((skill) => (
              <TakenRow
                key={skill.slug}
                skill={skill}
                isChosen={!left.includes(skill.slug)}
                onChoose={(isOn) =>
                  setLeft(isOn ? left.filter((slug) => slug !== skill.slug) : [...left, skill.slug])
                }
              />
            ))}
          </DialogScrollBody>
        ) : (
          <Sources isBusy={isBusy} onTake={(readSource) => void take(readSource)} />
        )}
        {problem && <StatusNotice tone="danger" role="alert" description={problem} />}
        <DialogFooter>
          <Button disabled={isBusy} onClick={close}>
            {t("skills.installToSpaces.cancel", "取消")}
          </Button>
          {taken && (
            <Button
              variant="primary"
              loading={isBusy}
              disabled={chosen.length === 0}
              onClick={() => void keep()}
            >
              {isBusy
                ? t("skills.installToSpaces.installing", "导入中…")
                : t("skills.importDialog.open", "导入")}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Omit on a union keeps only the keys common to its members, which would lose folder, files,
 * address or catalogId. The infer gives the union a type parameter, and the conditional on it then
 * applies Omit to each member in turn.
 */
type DistributedTake = TakeSkillsRequest extends infer Request
  ? Request extends unknown
    ? Omit<Request, "organizationId">
    : never
  : never;

interface SourcesProps {
  isBusy: boolean;
  /** Takes skills from a source, which answers nothing when the person has chosen none after all. */
  onTake: (readSource: () => Promise<DistributedTake | null>) => void;
}

/**
 * Each way of naming a source ends in onTake with a function instead of a result, so that waiting
 * for it falls under the parent's busy flag and error handling.
 */
function Sources({ isBusy, onTake }: SourcesProps) {
  const { t } = useTranslation("context");
  const [address, setAddress] = useState("");
  const [isOver, setIsOver] = useState(false);
  // The hidden file input, which the archive button clicks. It stands outside the part that the
  // spinner replaces, so it stays mounted while busy.
  const archive = useRef<HTMLInputElement>(null);
  const { data: catalog } = useQuery({
    queryKey: ["app-sources"],
    queryFn: () => apiService.call(APP.CATALOG),
  });
  const offered = catalog?.skills ?? [];
  // An empty drop or choice becomes null, which take treats as nothing chosen.
  const files = (given: GivenFile[]) => (given.length > 0 ? { files: given } : null);
  const drop = (event: DragEvent) => {
    event.preventDefault();
    setIsOver(false);
    // Reading starts at once, not inside the callback, because the transfer's items can only be
    // read during the drop event. The callback merely waits for the result.
    const reading = readDropped(event.dataTransfer);
    onTake(async () => files(await reading));
  };
  const chooseFolder = async () => {
    const [folder] = await norvane()!.showOpenDialog!({ properties: ["openDirectory"] });
    return folder ? { folder } : null;
  };
  // The button is disabled for a blank address, but Enter leads here as well, so the check is
  // repeated.
  const find = () => address.trim() && onTake(async () => ({ address: address.trim() }));
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the buttons in it do the same by keys */}
      <div
        onDragOver={(event) => {
          // Without this the browser doesn't accept the element as a drop target, and drop never
          // fires.
          event.preventDefault();
          setIsOver(true);
        }}
        onDragLeave={() => setIsOver(false)}
        onDrop={drop}
        className={cx(
          "flex min-h-32 flex-col items-center justify-center gap-3 rounded-card border border-dashed p-4 text-center",
          isOver ? "border-foreground bg-hover" : "border-line-strong",
        )}
      >
        {isBusy ? (
          <Spinner className="text-muted" />
        ) : (
          <>
            <p className="text-muted">{t("skills.importDialog.drop", "把文件夹或 ZIP 拖到这里，或者")}</p>
            <div className="flex gap-2">
              <Button icon={<FolderOpen size={16} />} onClick={() => onTake(chooseFolder)}>
                {t("skills.importDialog.chooseFolder", "选择文件夹")}
              </Button>
              <Button icon={<FileArchive size={16} />} onClick={() => archive.current?.click()}>
                {t("skills.importDialog.chooseArchive", "选择 ZIP")}
              </Button>
            </div>
          </>
        )}
        <input
          ref={archive}
          type="file"
          accept=".zip,.skill,.md"
          hidden
          onChange={({ target }) => {
            // Copied before the value is cleared, since clearing it empties the input's file list.
            const chosen = [...(target.files ?? [])];
            // Lets the same file be chosen again; with an unchanged value the input would fire no
            // change event.
            target.value = "";
            onTake(async () => files(await readFiles(chosen)));
          }}
        />
      </div>
      {offered.length > 0 && (
        <section aria-label={t("skills.importDialog.catalog", "应用目录中的 Skill")}>
          <h3 className="font-semibold">{t("skills.importDialog.catalog", "应用目录中的 Skill")}</h3>
          <ul className="max-h-48 overflow-y-auto">
            {offered.map(({ id, name, description }) => (
              <li key={id} className="flex items-center gap-3 py-1">
                <span className="min-w-0 flex-1 truncate">
                  {name} <span className="text-muted">{description}</span>
                </span>
                <Button
                  size="small"
                  aria-description={name}
                  disabled={isBusy}
                  onClick={() => onTake(async () => ({ catalogId: id }))}
                >
                  {t("skills.importDialog.look", "查看")}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
      <Field
        label={t("skills.importDialog.address", "或从地址导入")}
        hint={t(
          "skills.importDialog.addressHint",
          "GitHub 上的 owner/repo、Git 仓库，或 ZIP 与 SKILL.md 的链接",
        )}
      >
        <Input
          value={address}
          disabled={isBusy}
          placeholder="owner/repo"
          onChange={(event) => setAddress(event.target.value)}
          onEnter={find}
          trailing={
            <Button size="small" variant="quiet" disabled={isBusy || !address.trim()} onClick={find}>
              {t("skills.importDialog.find", "查找")}
            </Button>
          }
        />
      </Field>
    </>
  );
}

interface TakenRowProps {
  skill: TakenSkill;
  isChosen: boolean;
  onChoose: (isChosen: boolean) => void;
}

/**
 * One found skill with its tick box, doubts and skipped files. The tick lives in the dialog's left
 * list, and the row only reports changes.
 */
function TakenRow({ skill, isChosen, onChoose }: TakenRowProps) {
  const { t } = useTranslation("context");
  const { name, description, files, bytes, skipped, doubts } = skill;
  return (
    <div className="rounded-card border border-line p-3">
      <Checkbox
        checked={isChosen}
        onCheckedChange={onChoose}
        description={
          <span className="line-clamp-3">
            {[
              t("skills.importDialog.files", "{{count}} 个文件", { count: files }),
              formatFileSize(bytes),
              description,
            ]
              .filter(Boolean)
              .join(" · ")}
          </span>
        }
      >
        <span className="font-semibold">{name}</span>
      </Checkbox>
      {doubts.length > 0 && (
        <ul className="mt-2 flex flex-col gap-1 pl-6 text-sm">
          {groupDoubts(doubts).map(({ kind, places }) => (
            <li key={kind} className="flex min-w-0 gap-1.5">
              <TriangleAlert size={14} aria-hidden className="mt-0.5 shrink-0 text-warning" />
              <span className="min-w-0 break-words">
                {t(`skills.importDialog.doubts.${kind}`)}{" "}
                <span className="font-mono text-muted">{places.join(", ")}</span>
              </span>
            </li>
          ))}
        </ul>
      )}
      {skipped.length > 0 && (
        <p className="mt-2 pl-6 text-sm text-muted">
          {t("skills.importDialog.skipped", "不会导入（过大或无法读取）：")}{" "}
          <span className="font-mono">{skipped.map(({ path }) => path).join(", ")}</span>
        </p>
      )}
    </div>
  );
}

const MOST_PLACES = 6;

/** Doubts by their kind: one line for each, with where it was found. */
function groupDoubts(doubts: readonly SkillDoubt[]) {
  return [...Map.groupBy(doubts, ({ kind }) => kind)].map(([kind, found]) => {
    // Detail goes before path, repeats are dropped, and a doubt with neither adds no place, though
    // its kind still gets a line.
    const all = [...new Set(found.map(({ detail, path }) => detail ?? path ?? "").filter(Boolean))];
    // Eight places become the first six and an ellipsis; exactly six are shown in full.
    const places = all.length > MOST_PLACES ? [...all.slice(0, MOST_PLACES), "…"] : all;
    return { kind, places };
  });
}
