/*
 * Draws the start page of an organisation's projects: open invitations, the joined projects as
 * cards, and the put-away or unjoined ones below. The cards come from the space store through
 * useProjects, while the other two sections fetch their own data and disappear when they have
 * none. Clicking a card and accepting an invitation both lead to openProject. Creating a project
 * opens a dialog that this component shows and hides.
 */
import { Layers, Plus } from "lucide-react";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { openProject } from "#src/spaces/useProjectStore.ts";
import { projectsOf, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { CreateProjectDialog } from "./createProjectDialog.tsx";
import { OtherProjects } from "./otherProjects.tsx";
import { PendingProjectInvitations } from "./people/pendingInvitations.tsx";

/** The projects of an organisation to which the person belongs, and those that invite them. */
export function ProjectGallery({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("project");
  // Its length picks the layout. With projects there is a header that carries the create button;
  // without them the header is left out and the empty state carries it, so one such button shows
  // either way.
  const projects = useProjects(organizationId);
  // The dialog is mounted just while this is true, so what it keeps in its own state is gone after
  // closing and it starts afresh next time.
  const [isCreating, setIsCreating] = useState(false);
  const create = () => setIsCreating(true);
  // Invitations and other projects lie outside the choice between cards and empty state, so
  // somebody without a project of their own can still accept an invitation or restore one. On a
  // card the member count is tested by type and not by truth: 0 would still be shown, and a
  // missing count leaves the space empty.
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
      <div className="flex flex-1 flex-col gap-5 px-5 py-6">
        {projects.length > 0 && (
          <header className="flex items-start gap-3">
            <div className="min-w-0 flex-1">
              <h2 className="text-xl font-semibold">{t("sidebar:rail.domains.projects", "协作")}</h2>
              <p className="text-muted">
                {t("gallery.subtitle", "选择一个 Project 进入团队协作；任务、资产和讨论都按 Project 分开。")}
              </p>
            </div>
            <Button variant="primary" icon={<Plus size={14} />} onClick={create}>
              {t("createProjectDialog.title", "新建 Project")}
            </Button>
          </header>
        )}
        <PendingProjectInvitations organizationId={organizationId} onAccepted={openProject} />
        {projects.length > 0 ? (
          <ul
            aria-label={t("gallery.all", "全部 Project")}
            className="grid grid-cols-[repeat(auto-fill,minmax(240px,1fr))] gap-3"
          >
            {projects.map(({ id, name, description, member_count }) => (
              <li key={id}>
                <button
                  type="button"
                  onClick={() => openProject(id)}
                  className="flex h-full w-full flex-col gap-1 rounded-sheet border border-line p-4 text-left hover:border-line-strong focus-visible:outline-2 focus-visible:outline-ring"
                >
                  <span className="flex w-full items-center justify-between text-muted">
                    <Layers size={18} aria-hidden />
                    {typeof member_count === "number" && (
                      <span className="text-sm">
                        {t("gallery.members", "{{count}} 位成员", { count: member_count })}
                      </span>
                    )}
                  </span>
                  <span className="mt-1 line-clamp-2 font-semibold wrap-anywhere">{name}</span>
                  <span className="line-clamp-2 text-sm text-muted">
                    {description || t("gallery.noDescription", "团队成员在这里围绕一个目标持续协作。")}
                  </span>
                </button>
              </li>
            ))}
          </ul>
        ) : (
          <EmptyState
            className="m-auto"
            icon={<Layers size={28} strokeWidth={1.5} aria-hidden />}
            title={t("gallery.empty", "还没有 Project")}
            description={t(
              "gallery.emptyHint",
              "Project 是团队协作与项目管理层；任务由成员接住，再交给自己可控的 Agent 在私有 Project 工作空间中执行。",
            )}
            action={
              <Button variant="primary" onClick={create}>
                {t("createProjectDialog.title", "新建 Project")}
              </Button>
            }
          />
        )}
        <OtherProjects organizationId={organizationId} />
      </div>
      {isCreating && <CreateProjectDialog onClose={() => setIsCreating(false)} />}
    </div>
  );
}

/**
 * The projects of one organisation, kept in step with the space store: a component that uses this
 * renders again when the spaces change.
 */
export function useProjects(organizationId: string) {
  const spaces = useSpaceStore((state) => state.spaces);
  // Filtering happens here and not in the selector, so the store comparison sees its own unchanged
  // value. The list keeps its identity until the spaces or the organisation change, which lets
  // callers use it as a dependency.
  return useMemo(() => projectsOf(spaces, organizationId), [spaces, organizationId]);
}
