/*
 * Shows a skill's files in a dialog where they can be read, edited, renamed for display and
 * published. useSkillFiles owns the open path, the draft and the host calls; its result goes whole
 * to the file list and the open-file pane, so both act on the same state. Publishing runs in two
 * steps: askForVersion looks for files changed elsewhere and opens the version dialog, then
 * publish hands the chosen number and a save callback to publishSkill. Failures come back as
 * toasts, and a version that was taken leads back to the version dialog with the newer number.
 */
import { FilePlus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { isIgnoredInSkill, isSafeSkillPath, SKILL_MD } from "#protocol/skills/files.ts";
import { parseSkillFrontmatter } from "#protocol/skills/frontmatter.ts";
import { formatSkillVersionLabel } from "#protocol/skills/skillSemver.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Dialog, DialogContent, DialogFooter, DialogTitle, focusBox } from "#src/ui/dialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { openOutside } from "#src/ui/linkContext.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { toast } from "#src/ui/toast.tsx";
import { VersionDiffView } from "#src/versions/versionDiffView.tsx";
import { refreshSkills } from "../catalog/keys.ts";
import { getSkillDisplayName, skillKeyOf } from "../catalog/records.ts";
import { publishSkill, readPublishedLabels, VersionTaken } from "./publish.ts";
import { useSkillFiles } from "./useSkillFiles.ts";
import { VersionPublishDialog } from "./versionPublishDialog.tsx";

/**
 * Loaded through a dynamic import, so the code editor is not among the static imports of this
 * dialog; it is rendered inside LateParts for that reason.
 */
const CodeField = late(() => import("#src/code/codeField.tsx"));

const log = createLogger("SkillEditor");

interface SkillEditorDialogProps {
  skill: SkillRecord;
  organizationId: string;
  /**
   * Takes away the name field, the footer, adding and deleting, and leaves the code field without
   * a change handler. Markdown then opens as a preview.
   */
  isReadOnly: boolean;
  /**
   * Called when the dialog is dismissed and after a successful publication. It discards nothing:
   * the draft is stored under the skill's key and read again at the next opening.
   */
  onClose: () => void;
}

/**
 * Derived from the hook, so a change to what it returns reaches the components below without a
 * second declaration.
 */
type Files = ReturnType<typeof useSkillFiles>;

/** The files of a skill. What was written in them waits, also after the dialog was closed, until it is published. */
export function SkillEditorDialog({ skill, organizationId, isReadOnly, onClose }: SkillEditorDialogProps) {
  const { t } = useTranslation(["context", "kivcode"]);
  const files = useSkillFiles(organizationId, skill);
  // With ?? an emptied name stays an empty field instead of jumping back to the old name. Such an
  // empty name counts as a change here, but save() trims it and then leaves SKILL.md's name alone.
  const name = files.newName ?? getSkillDisplayName(skill);
  // Undefined while no version is being asked for. `current` is also the key of the version
  // dialog, so a new value there mounts it afresh with a newly proposed number.
  const [publishing, setPublishing] = useState<{ current: string; isSaving: boolean }>();
  // Turns false once save() has emptied the draft, even if publishing fails after that. The
  // publish button therefore also looks at isChanged from the file listing, which lets saved but
  // unpublished files be published again.
  const isDirty = files.newName !== undefined || Object.keys(files.written).length > 0;

  const askForVersion = async () => {
    try {
      // Has to come before the version is asked for: save() writes over the files without
      // comparing them. showOvertaken has by then opened the file in question, where the pane
      // offers to compare, take the other text or keep one's own.
      if (await files.showOvertaken())
        return void toast.warning(t("kivcode:changed.title", "文件已在别处更改"));
      // The first label listed becomes the current version. Without published versions it is the
      // empty string, which the dialog shows as no version yet.
      const [current = ""] = await readPublishedLabels(skill.skill_id!);
      setPublishing({ current, isSaving: false });
    } catch (error) {
      toast.error(failureText(error, t("skills.editor.saveFailed", "Skill 保存失败")));
    }
  };

  const publish = async (version: string) => {
    // `last` is set here, since only the version dialog confirms a version, and that one refuses
    // to close while isSaving is true.
    setPublishing((last) => ({ ...last!, isSaving: true }));
    // Tells the two kinds of failure apart in the catch below: before the files were written, or
    // after. A plain variable is enough, as it matters for this one attempt only.
    let isSaved = false;
    const save = async () => {
      await files.save();
      // Reached only when each write and the reloading after it went through. If a write fails
      // midway, the flag stays false and the draft is kept, so a new attempt writes the files
      // again.
      isSaved = true;
    };
    try {
      // publishSkill calls `save` only after the number was found to be free, so a version refused
      // at that point leaves the files untouched. The answer is the number of files that were not
      // taken into the publication.
      const skipped = await publishSkill({ organizationId, skill, version, save });
      // behind the editor stands the skill, which shows what was written by then
      await refreshSkills();
      if (skipped > 0) toast.warning(t("skills.editorDialog.skippedFilesNote", { count: skipped }));
      toast.success(t("skills.editor.saveSuccess", "Skill 已保存并发布"));
      setPublishing(undefined);
      onClose();
    } catch (error) {
      // Needed after a failure too, because the files may have been saved before publishing went
      // wrong. It is not awaited, so the message need not wait for it.
      void refreshSkills();
      if (error instanceof VersionTaken) {
        // `latest` is empty when no highest version could be named, and the message then says that
        // there is none.
        const latest = formatSkillVersionLabel(error.latest) || t("skills.versionPublish.noCurrent", "无");
        toast.error(t("skills.versionPublish.versionChanged", { latest }));
        // Say 1.2.3 was current and 1.2.4 was chosen, but somebody published 1.2.4 meanwhile:
        // `current` becomes 1.2.4, the key changes, and the dialog starts again with 1.2.5. If the
        // files were already saved, the next attempt has no draft left to write and just
        // publishes.
        setPublishing({ current: error.latest, isSaving: false });
        return;
      }
      log.error("保存 Skill 编辑失败", { skillKey: skillKeyOf(skill), error });
      const whatFailed = isSaved
        ? t("skills.editor.syncVersionFailed", "已保存到本地，但发布新版本失败")
        : t("skills.editor.saveFailed", "Skill 保存失败");
      toast.error(failureText(error, whatFailed));
      // The version dialog stays open with the number as it was typed, ready for another attempt.
      setPublishing((last) => ({ ...last!, isSaving: false }));
    }
  };

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent
        aria-describedby={undefined}
        // the first field has the skill's name, which nobody wants to overwrite by the next letter
        onOpenAutoFocus={focusBox}
        className="top-[6%] flex h-[84vh] max-w-[1080px] flex-col gap-0 overflow-hidden p-0"
      >
        <header className="flex h-12 shrink-0 items-center gap-3 border-b border-line pr-12 pl-4">
          <DialogTitle className={isReadOnly ? "min-w-0 truncate" : "sr-only"}>
            {getSkillDisplayName(skill)}
          </DialogTitle>
          {!isReadOnly && (
            <Input
              aria-label={t("skills.editorDialog.name", "名称")}
              value={name}
              maxLength={100}
              boxClassName="max-w-72"
              onChange={({ target: { value } }) =>
                files.rename(value === getSkillDisplayName(skill) ? undefined : value)
              }
            />
          )}
        </header>
        <div className="flex min-h-0 flex-1">
          {files.files.isError ? (
            <p className="m-auto text-muted">
              {t("skills.editorDialog.bootstrapError", "无法准备 Skill 文件")}
            </p>
          ) : files.files.isPending ? (
            <Spinner late className="m-auto text-muted" />
          ) : (
            <>
              <FileList files={files} isReadOnly={isReadOnly} />
              <OpenFile files={files} isReadOnly={isReadOnly} onSave={() => void askForVersion()} />
            </>
          )}
        </div>
        {!isReadOnly && (
          <DialogFooter className="border-t border-line px-4 py-3">
            {isDirty && (
              <>
                <span className="mr-auto text-sm text-muted">
                  {t("skills.editorDialog.unpublished", "修改已保留，发布后 Agent 才会使用")}
                </span>
                <Button onClick={files.discard}>{t("dirtyExitConfirm.discardOne", "放弃改动")}</Button>
              </>
            )}
            <Button
              variant="primary"
              disabled={!isDirty && !files.files.data?.isChanged}
              onClick={() => void askForVersion()}
            >
              {t("skills.versionPublish.confirm", "保存并发布")}
            </Button>
          </DialogFooter>
        )}
        {publishing && (
          <VersionPublishDialog
            key={publishing.current}
            currentVersion={publishing.current}
            isSaving={publishing.isSaving}
            onClose={() => setPublishing(undefined)}
            onConfirm={(version) => void publish(version)}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}

/**
 * Lists saved files together with those that exist only in the draft, and marks the ones with
 * unpublished text. SKILL.md has no delete button, as a skill cannot be published without it.
 */
function FileList({ files, isReadOnly }: { files: Files; isReadOnly: boolean }) {
  const { t } = useTranslation(["context", "kivcode"]);
  // Null shows the button for a new file, a string shows the input. The empty string is thus an
  // open field with nothing typed, which closes again when it loses focus.
  const [newPath, setNewPath] = useState<string | null>(null);
  // The path waiting for confirmation; the confirm dialog is open exactly while this is not null.
  const [removed, setRemoved] = useState<string | null>(null);
  const isUsable = (path: string) => isSafeSkillPath(path) && !isIgnoredInSkill(path);
  const add = () => {
    const path = newPath?.trim() ?? "";
    // An unusable path leaves the field open, where it is already marked as invalid, so it can be
    // corrected.
    if (!isUsable(path)) return;
    // Nothing gets overwritten by a name that exists: a listed file is merely opened, and a
    // drafted one keeps its text. A new one begins as an empty text in the draft and reaches the
    // skill's files with save().
    files.add(path);
    setNewPath(null);
  };
  return (
    <div className="flex w-56 shrink-0 flex-col gap-px overflow-y-auto border-r border-line bg-background p-2">
      {files.paths.map((path) => (
        <SidebarRow
          key={path}
          label={path}
          title={path}
          active={path === files.path}
          onClick={() => files.open(path)}
          trailing={
            path in files.written && (
              <span title={t("skills.localChanges.badge", "已修改")} className="text-mark">
                •
              </span>
            )
          }
          actions={
            !isReadOnly &&
            path !== SKILL_MD && (
              <IconButton
                size="small"
                label={t("kivcode:fileOps.delete", "删除")}
                onClick={() => setRemoved(path)}
              >
                <Trash2 size={14} />
              </IconButton>
            )
          }
        />
      ))}
      {!isReadOnly &&
        (newPath === null ? (
          <SidebarRow
            label={t("fileOps.newFile", "新建文件")}
            leading={<FilePlus />}
            onClick={() => setNewPath("")}
          />
        ) : (
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked for it
            autoFocus
            aria-label={t("fileOps.newFile", "新建文件")}
            placeholder="scripts/report.py"
            value={newPath}
            invalid={newPath !== "" && !isUsable(newPath.trim())}
            onChange={(event) => setNewPath(event.target.value)}
            onEnter={add}
            onEscape={() => setNewPath(null)}
            onBlur={() => newPath === "" && setNewPath(null)}
          />
        ))}
      <ConfirmDialog
        open={removed !== null}
        onOpenChange={() => setRemoved(null)}
        variant="destructive"
        title={t("skills.editorDialog.removeFile", "删除「{{path}}」？", { path: removed ?? "" })}
        description={t("skills.editorDialog.removeFileHint", "已发布的版本仍保留它。")}
        confirmText={t("kivcode:fileOps.delete", "删除")}
        onConfirm={async () => {
          try {
            // A saved file is deleted at once, not with the next publication; one that was only
            // drafted just loses its text. If it was the open file, SKILL.md is opened in its
            // place.
            await files.remove(removed!);
          } catch (error) {
            toast.error(failureText(error, t("skills.editor.saveFailed", "Skill 保存失败")));
            // Thrown on after the toast, because otherwise the confirm dialog would see a promise
            // that succeeded.
            throw error;
          }
        }}
      />
    </div>
  );
}

function OpenFile({ files, isReadOnly, onSave }: { files: Files; isReadOnly: boolean; onSave: () => void }) {
  const { t } = useTranslation(["context", "kivcode"]);
  // Belongs to the pane and not to a file, so the chosen view stays when another Markdown file is
  // opened.
  const [isPreview, setIsPreview] = useState(isReadOnly);
  // May stay true after the conflict is settled; the comparison is drawn only while `theirs` has a
  // text as well.
  const [isComparing, setIsComparing] = useState(false);
  const { path, text, saved, theirs } = files;
  // Compared with undefined because an empty file is a text too and must stay editable. What
  // remains is a file still loading, one that is binary or too large, or one that could not be
  // read.
  if (text === undefined)
    return saved.isPending ? (
      <Spinner late className="m-auto text-muted" />
    ) : (
      <p className="m-auto text-muted">
        {saved.data?.kind === "binary"
          ? t("skills.editorDialog.binaryNotEditable", "此文件不是文本，无法编辑")
          : saved.data?.kind === "too-large"
            ? t("skills.editorDialog.fileTooLarge", "文件过大，无法编辑")
            : t("skills.editorDialog.loadFileError", "文件读取失败")}
      </p>
    );
  const isMarkdown = /\.(md|markdown)$/i.test(path);
  // The preview leaves out the frontmatter, while the code field gets the whole text, so that
  // writing never drops it.
  const body = isMarkdown ? parseSkillFrontmatter(text).body : "";
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      {theirs !== undefined && (
        <StatusNotice
          tone="warning"
          size="sm"
          className="m-2 shrink-0 flex-wrap"
          title={t("kivcode:changed.title", "文件已在别处更改")}
          description={t("kivcode:changed.hint", "你还有未保存的改动，两边的内容都还在。")}
          actions={
            <>
              <Button size="small" aria-pressed={isComparing} onClick={() => setIsComparing(!isComparing)}>
                {t("kivcode:changed.compare", "比较")}
              </Button>
              <Button size="small" onClick={() => files.settle("theirs")}>
                {t("kivcode:changed.takeTheirs", "采用新的")}
              </Button>
              <Button size="small" onClick={() => files.settle("mine")}>
                {t("kivcode:changed.keepMine", "保留我的")}
              </Button>
            </>
          }
        />
      )}
      {isMarkdown && (
        <div className="flex h-9 shrink-0 items-center justify-end border-b border-line px-2">
          <SegmentedControl
            aria-label={t("skills.editorDialog.view", "显示方式")}
            value={isPreview ? "preview" : "edit"}
            onValueChange={(view) => setIsPreview(view === "preview")}
            options={[
              { value: "edit", label: t("skills.editorDialog.source", "源码") },
              { value: "preview", label: t("skills.editorDialog.preview", "预览") },
            ]}
          />
        </div>
      )}
      {isComparing && theirs !== undefined ? (
        <div className="min-h-0 flex-1 overflow-auto px-4 py-2">
          <VersionDiffView previous={theirs} current={text} />
        </div>
      ) : isMarkdown && isPreview ? (
        <div className="min-h-0 flex-1 overflow-y-auto px-6 py-4">
          {body ? (
            <Markdown text={body} onLink={(address) => openLink(address, files)} />
          ) : (
            t("skills.detail.empty", "此 Skill 没有说明")
          )}
        </div>
      ) : (
        <div className="min-h-0 flex-1 bg-surface">
          <LateParts>
            <CodeField
              key={path}
              name={path}
              text={text}
              onChange={isReadOnly ? undefined : files.write}
              onSave={isReadOnly ? undefined : onSave}
            />
          </LateParts>
        </div>
      )}
    </div>
  );
}

/** Texts of a skill point to its other files, from where they lie. */
function openLink(address: string, { path, paths, open }: Files): void {
  // The open file's path serves as the base. From docs/guide.md, the address ../scripts/run.py
  // becomes skill:/scripts/run.py, while a web address keeps its own protocol.
  const target = URL.parse(address, `skill:/${path}`);
  // The slash in front is cut off and percent signs are decoded, since the listed paths are plain:
  // /my%20notes.md has to match "my notes.md".
  const named = target?.protocol === "skill:" ? decodeURIComponent(target.pathname.slice(1)) : undefined;
  // Addresses with another protocol, and those that cannot be parsed, go outside. One that points
  // into the skill but matches no listed path does nothing.
  if (named === undefined) openOutside(address);
  else if (paths.includes(named)) open(named);
}
