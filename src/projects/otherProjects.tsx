/*
 * Lists an organisation's archived, trashed and not yet joined projects, and lets the person
 * restore, join, read or permanently delete them. useOtherProjects merges two server lists into
 * one query, and both the card and useHasTrashedProjects read from it. Restoring and joining run
 * through change, which marks the row busy, sends the request, reloads the spaces and refetches.
 * Permanent deletion goes another way: the row's button puts the project into leaving, and the
 * confirm dialog then calls removeForGood.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { PROJECT, type ProjectRecord } from "#protocol/api/project.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { openProject } from "#src/spaces/useProjectStore.ts";
import { reloadSpaces, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { Tag } from "#src/ui/tag.tsx";
import { toast } from "#src/ui/toast.tsx";

interface OtherProjectsProps {
  organizationId: string;
  /** Whether only what lies in the trash shows, on its page. */
  isTrash?: boolean;
}

/**
 * Projects that were put away, and for whoever runs the organisation those to which they don't belong. Nothing where
 * there are none.
 */
export function OtherProjects({ organizationId, isTrash = false }: OtherProjectsProps) {
  const { t } = useTranslation(["project", "space"]);
  // Id of the project whose restore or join is running; its buttons load or are disabled until
  // change sets this back to null.
  const [busyId, setBusyId] = useState<string | null>(null);
  // The project whose permanent deletion waits for confirmation. Null keeps the dialog closed.
  const [leaving, setLeaving] = useState<ProjectRecord | null>(null);
  const runsOrganization = useHasRole("admin");
  const { data, refetch } = useOtherProjects(organizationId);
  const locked = t("others.locked", "只有 Project 的所有者和组织管理员可以恢复或删除");
  // On the trash page a project needs a trashed_at to stay; elsewhere the whole list passes. With
  // one archived and two trashed projects, the trash page has two rows and the other view three.
  const shown = data?.filter((project) => !isTrash || project.trashed_at);
  // Covers both an empty list and data that hasn't loaded. It has to stay below the hooks, since
  // React needs the same hooks to run on each render.
  if (!shown?.length) return null;

  // Runs one request for one row. A failed request or reload ends in a toast instead of a
  // rejection, which is why the buttons can drop the promise with void.
  const change = async ({ id }: ProjectRecord, request: () => Promise<unknown>) => {
    setBusyId(id);
    try {
      await request();
      await reloadSpaces(organizationId);
    } catch (error) {
      toast.error(failureText(error, t("task.actionFailed", "操作失败，请重试")));
    }
    // Happens after a failure too, so the rows follow what the server says now. The row stays busy
    // until that answer is in.
    await refetch();
    setBusyId(null);
  };
  // A project that is both archived and trashed takes the trash route, because trashed_at is
  // looked at first.
  const restore = (project: ProjectRecord) =>
    change(project, () =>
      apiService.call(
        project.trashed_at ? PROJECT.RESTORE_FROM_TRASH(project.id) : PROJECT.RESTORE(project.id),
        { method: "POST" },
      ),
    );
  const removeForGood = async ({ id }: ProjectRecord) => {
    try {
      await apiService.call(PROJECT.PERMANENT_FROM_TRASH(id), { method: "DELETE" });
    } catch (error) {
      toast.error(failureText(error, t("space:trash.deleteFailed")));
      // Thrown on after the toast, so that the promise given to the dialog rejects and doesn't
      // look like a success.
      throw error;
    } finally {
      void refetch();
    }
  };
  const join = (project: ProjectRecord) =>
    change(project, async () => {
      await apiService.call(PROJECT.JOIN(project.id), { method: "POST" });
      // Awaited before the project opens, so that the spaces are fetched again with the new
      // membership first.
      await reloadSpaces(organizationId);
      openProject(project.id);
    });
  return (
    <ListCard title={isTrash ? t("others.titleInTrash", "Project") : t("others.title", "其他 Project")}>
      {shown.map((project) => {
        const isAway = project.is_archived || project.trashed_at;
        // Someone who is neither owner nor organisation admin sees disabled buttons with the
        // reason as their title on a trashed project, but no restore button at all on one that is
        // merely archived.
        const mayRestore = runsOrganization || project.my_role === "owner";
        return (
          <li key={project.id} className="flex min-h-12 items-center gap-3 px-4">
            <span className="min-w-0 truncate">{project.name}</span>
            {isAway && !isTrash && (
              <Tag>
                {project.trashed_at ? t("others.trashed", "在回收站中") : t("others.archived", "已归档")}
              </Tag>
            )}
            <span className="flex-1" />
            {project.trashed_at && (
              <Button
                variant="danger"
                disabled={!mayRestore || busyId === project.id}
                title={mayRestore ? undefined : locked}
                onClick={() => setLeaving(project)}
              >
                {t("space:trash.permanentDelete")}
              </Button>
            )}
            {isAway && (mayRestore || project.trashed_at) && (
              <Button
                loading={busyId === project.id}
                disabled={!mayRestore}
                title={mayRestore ? undefined : locked}
                onClick={() => void restore(project)}
              >
                {t("others.restore", "恢复")}
              </Button>
            )}
            {project.is_archived && !project.trashed_at && project.my_role && (
              <Button onClick={() => openProject(project.id)}>{t("others.read", "查看")}</Button>
            )}
            {!isAway && (
              <Button loading={busyId === project.id} onClick={() => void join(project)}>
                {t("others.join", "加入")}
              </Button>
            )}
          </li>
        );
      })}
      <ConfirmDialog
        open={leaving !== null}
        onOpenChange={() => setLeaving(null)}
        variant="destructive"
        title={t("space:trash.deleteConfirmTitle")}
        description={leaving && t("space:trash.deleteConfirm", { name: leaving.name })}
        confirmText={t("space:trash.permanentDelete")}
        onConfirm={() => removeForGood(leaving!)}
      />
    </ListCard>
  );
}

function useOtherProjects(organizationId: string) {
  // what the server tells of the person's own projects changes with these lists
  const spaces = useSpaceStore((state) => state.spaces);
  return useQuery({
    queryKey: ["other-projects", organizationId, spaces],
    queryFn: async () => {
      const query = { organization_id: organizationId, scope: "organization" } as const;
      // Both lists are asked for at once. If either request fails the query fails as a whole, so
      // half a list isn't taken for the full one.
      const [{ projects }, trashed] = await Promise.all([
        apiService.call(PROJECT.LIST, { query }),
        apiService.call(ORGANIZATION.TRASHED_PROJECTS(organizationId)),
      ]);
      // An editor's active project is dropped here, while their archived one stays, as does an
      // active one in which they have no role. Trashed projects are added unfiltered.
      return [...projects.filter((project) => project.is_archived || !project.my_role), ...trashed.projects];
    },
    // A change of the spaces makes a new key with no data of its own. Keeping the former rows
    // until it loads stops the card from vanishing for a moment.
    placeholderData: (before) => before,
  });
}

/** Whether the trash holds any for this person to see. */
export const useHasTrashedProjects = (organizationId: string): boolean =>
  useOtherProjects(organizationId).data?.some(({ trashed_at }) => trashed_at) ?? false;
