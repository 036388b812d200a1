/*
 * Lays out the settings of a project, of which the form for name and description holds most of the
 * logic. The form keeps the record that the edits began from, compares the fields with it and
 * sends its version along when saving. If the service reports a version conflict, the newer record
 * is fetched and shown beside the person's own words. Unsaved words are kept in the window's
 * memory, so they outlast a switch to another tab.
 */
import { type FormEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT, type ProjectRecord } from "#protocol/api/project.ts";
import { ArchivedSessions } from "#src/chat/sessions/archivedSessions.tsx";
import { apiService } from "#src/services/api.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { reloadSpaces } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { PROJECT_DESCRIPTION_LENGTH, PROJECT_NAME_LENGTH } from "../createProjectDialog.tsx";
import { DefaultExecutionPosition } from "../people/executionPosition.tsx";
import { mayManage } from "../queries.ts";
import { ProjectDangerZone } from "./dangerZone.tsx";

/** What the project is called and for; where the person works for it; and how it ends. */
export function ProjectSettings({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation(["project", "space"]);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="flex max-w-[800px] flex-col gap-5 px-10 py-6">
        <ProfileForm key={project.id} project={project} />
        <DefaultExecutionPosition project={project} />
        <section aria-label={t("space:tabs.archived", "归档对话")} className="flex flex-col gap-2">
          <h3 className="font-semibold">{t("space:tabs.archived", "归档对话")}</h3>
          <ArchivedSessions organizationId={project.organization_id} spaceId={project.id} />
        </section>
        <ProjectDangerZone project={project} />
      </div>
    </div>
  );
}

/** What was written and not saved yet. */
interface Written {
  /**
   * The whole record is kept and not just the words, as its config_version must go with them: a
   * restored draft still has to be saved against the version it began from.
   */
  base: ProjectRecord;
  name: string;
  description: string;
}

/**
 * Mounted with the project's id as its key, so another project gets a fresh form. Without that the
 * initial values below, which React reads once, would stay those of the former project.
 */
function ProfileForm({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation("project");
  const key = `project-profile:${project.id}`;
  // The function form reads the memory at mounting alone; later renders keep that first answer,
  // even though the effect below goes on writing.
  const [kept] = useState(() => readFromWindow(key) as Written | undefined);
  // what the person began with: somebody else may change it meanwhile
  const [base, setBase] = useState(kept?.base ?? project);
  // Falls back with ?? and not ||, so a kept name that was emptied stays empty instead of turning
  // into the saved one.
  const [name, setName] = useState(kept?.name ?? project.name);
  const [description, setDescription] = useState(kept?.description ?? project.description);
  const [other, setOther] = useState<ProjectRecord | null>(null);
  const [isSaving, setIsSaving] = useState(false);
  // An archived project can't be edited even by its owner: the fields are disabled and the save
  // button is absent.
  const mayEdit = mayManage(project.my_role) && !project.is_archived;
  // Trimmed as in the request, so a trailing space alone is no change: "Plan " against "Plan"
  // leaves the save button disabled.
  const isChanged = name.trim() !== base.name || description.trim() !== base.description;
  // whoever looks at another tab meanwhile finds their words again
  useEffect(
    () => keepInWindow(key, isChanged ? { base, name, description } : undefined),
    [key, isChanged, base, name, description],
  );
  // nobody writes here: it follows the others
  if (!isChanged && !isSaving && project.config_version > base.config_version) {
    // Setting state during rendering makes React render again at once, and it ends there because
    // base then has the project's version. With base at 4 and the project arriving at 5, untouched
    // fields take the new words; edited ones keep base 4, and the conflict shows on saving. The
    // comparison is "greater", so a record older than base can't bring back former words.
    setBase(project);
    setName(project.name);
    setDescription(project.description);
  }

  const save = async (event: FormEvent) => {
    event.preventDefault();
    // The form can also be submitted with the Enter key, so a second submission during a save is
    // turned away here as well.
    if (isSaving) return;
    if (!name.trim()) return void toast.error(t("createProjectDialog.nameRequired", "请输入 Project 名称"));
    setIsSaving(true);
    try {
      const saved = await apiService.call(PROJECT.UPDATE(project.id), {
        method: "PATCH",
        body: {
          name: name.trim(),
          description: description.trim(),
          expected_version: base.config_version,
        },
      });
      // The answer becomes the new base before the spaces are loaded again. The project passed in
      // may still be the older one until then, and the version comparison above keeps it from
      // replacing what was just saved.
      setBase(saved);
      setOther(null);
      toast.success(t("settings.saved", "Project 设置已保存"));
      await reloadSpaces(project.organization_id);
    } catch (error) {
      // Other failures leave base and the words untouched, so the person can try again. showOther
      // is declared further down, which works because this runs after the render has finished.
      if (errorCodeOf(error) === "VERSION_CONFLICT") await showOther();
      else toast.error(failureText(error, t("settings.saveFailed", "Project 设置保存失败")));
    }
    // Reached after success and after failure, since showOther catches its own errors. An attempt
    // with an empty name returns before the flag is set.
    setIsSaving(false);
  };
  /** Shows the other wording, too: both stand there until the person decides. */
  const showOther = async () => {
    try {
      const theirs = await apiService.call(PROJECT.DETAIL(project.id));
      setOther(theirs);
      // The typed words stay, but are now compared with the other record and saved against its
      // version. If base was 4 and theirs is 6, the next save sends expected_version 6 and so
      // replaces their wording knowingly.
      setBase(theirs);
    } catch (error) {
      toast.error(failureText(error, t("settings.saveFailed", "Project 设置保存失败")));
    }
  };
  return (
    <TitledCard title={t("settings.title", "Project 设置")}>
      <form onSubmit={(event) => void save(event)} className="flex flex-col gap-3 px-4 py-3">
        {other && (
          <StatusNotice
            tone="warning"
            title={t("settings.changed", "其他人刚刚修改了这些内容")}
            description={
              <>
                <span className="block font-semibold">{other.name}</span>
                <span className="block whitespace-pre-wrap">{other.description}</span>
              </>
            }
            actions={
              <Button
                onClick={() => {
                  // Base already is this record, so taking its words leaves nothing changed and
                  // the kept draft is given up.
                  setName(other.name);
                  setDescription(other.description);
                  setOther(null);
                }}
              >
                {t("settings.takeTheirs", "采用他们的")}
              </Button>
            }
          />
        )}
        <Field label={t("createProjectDialog.nameLabel", "名称")}>
          <Input
            value={name}
            maxLength={PROJECT_NAME_LENGTH}
            disabled={!mayEdit}
            onChange={({ target }) => setName(target.value)}
          />
        </Field>
        <Field label={t("createProjectDialog.descriptionLabel", "描述")}>
          <Textarea
            rows={3}
            value={description}
            maxLength={PROJECT_DESCRIPTION_LENGTH}
            disabled={!mayEdit}
            placeholder={t("createProjectDialog.descriptionPlaceholder", "这个 Project 要一起完成什么？")}
            onChange={({ target }) => setDescription(target.value)}
          />
        </Field>
        {mayEdit && (
          <Button
            type="submit"
            variant="primary"
            className="self-end"
            disabled={!isChanged || !name.trim()}
            loading={isSaving}
          >
            {t("settings.save", "保存")}
          </Button>
        )}
      </form>
    </TitledCard>
  );
}
