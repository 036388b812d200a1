import type { ProjectNotice } from "#protocol/api/project.ts";
import type { Backend } from "../core/backend.ts";
import { notify, withdraw } from "../notifications/notify.ts";
import { profilesIn } from "../organizations/profiles.ts";
import type { ProjectRow } from "./schema.ts";

type Words = (name: string, title: string) => { zh: string; en: string };

const WORDS: Record<ProjectNotice["event"], Words> = {
  removed: (name, title) => ({
    zh: `${name} 将你移出了项目「${title}」`,
    en: `${name} removed you from the project “${title}”`,
  }),
  role_changed: (name, title) => ({
    zh: `${name} 更改了你在项目「${title}」中的权限`,
    en: `${name} changed what you can do in the project “${title}”`,
  }),
  archived: (name, title) => ({
    zh: `${name} 归档了项目「${title}」`,
    en: `${name} archived the project “${title}”`,
  }),
  trashed: (name, title) => ({
    zh: `${name} 删除了项目「${title}」`,
    en: `${name} deleted the project “${title}”`,
  }),
  inherited: (_name, title) => ({
    zh: `项目「${title}」已永久删除，其中属于你的内容在云文档里`,
    en: `The project “${title}” was deleted for good. What was yours in it is in your Cloud Drive`,
  }),
};

/** Notes in people's bells why a project is another one now, or gone, for those who weren't there. */
export function tellStanding(
  backend: Backend,
  project: Pick<ProjectRow, "id" | "name" | "organization_id">,
  people: readonly string[],
  event: ProjectNotice["event"],
  by = "",
) {
  const name = profilesIn(backend.db, project.organization_id, [by])[0]?.nickname ?? "";
  const metadata: ProjectNotice = {
    event,
    project_id: project.id,
    project_name: project.name,
    ...(name && { by_name: name }),
  };
  for (const userId of people)
    if (userId !== by)
      notify(backend, userId, {
        type: "project_standing",
        title: WORDS[event](name, project.name),
        metadata,
        organizationId: project.organization_id,
        key: keyOf(project),
      });
}

/** Withdraws the notice about a project's standing once all is as before. */
export function withdrawStanding(
  backend: Backend,
  project: Pick<ProjectRow, "id">,
  people: readonly string[],
) {
  for (const userId of people) withdraw(backend, userId, keyOf(project));
}

// The key of the notice about how somebody stands in a project: only how it is now counts.
const keyOf = ({ id }: Pick<ProjectRow, "id">) => `project:${id}`;
