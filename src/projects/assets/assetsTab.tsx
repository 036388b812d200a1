/*
 * Switches a project's assets between two views: the shared Library, pointed at the project as its
 * space, and a paged list of deliverables from the project's tasks. The chosen view is local
 * state, and only that view is mounted. The deliverables have their own query, which runs when
 * that view is shown, and each one is drawn by DeliverableCard.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { Library } from "#src/resources/library.tsx";
import type { LibraryPlace } from "#src/resources/place.ts";
import { apiService } from "#src/services/api.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { PROJECT_FEED } from "../queries.ts";
import { projectScopeKey } from "../scope.ts";
import { DeliverableCard } from "./deliverableCard.tsx";

/**
 * Both the limit of a request and the length by which a full page is recognised; the paging below
 * relies on the two being equal.
 */
const PAGE = 50;

interface ProjectAssetsTabProps {
  project: ProjectRecord;
  /**
   * Passed on to Library alone; the deliverables don't take it into account.
   */
  isInSight: boolean;
}

/** Everything that lies in the project; or what its tasks have brought, task by task. */
export function ProjectAssetsTab({ project, isInSight }: ProjectAssetsTabProps) {
  const { t } = useTranslation("project");
  const { id: projectId, organization_id: organizationId } = project;
  const [view, setView] = useState<"all" | "deliverables">("all");
  // Memoised so that Library gets the same object until the project or its organisation changes. A
  // new object at each render would set off again any effect or memo that depends on it.
  const place = useMemo(
    (): LibraryPlace => ({
      organizationId,
      spaceId: projectId,
      tabScopeKey: projectScopeKey(projectId),
    }),
    [organizationId, projectId],
  );
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-11 shrink-0 items-center px-5">
        <SegmentedControl
          aria-label={t("navigation.assets", "资产")}
          value={view}
          onValueChange={setView}
          options={[
            { value: "all", label: t("assets.all", "全部") },
            { value: "deliverables", label: t("cloudDeliverables", "云端交付物") },
          ]}
        />
      </div>
      {view === "all" ? (
        <Library place={place} name={t("navigation.assets", "资产")} isInSight={isInSight} />
      ) : (
        <Deliverables projectId={projectId} />
      )}
    </div>
  );
}

/**
 * Lists the deliverables in the order the server sends them. Its query key starts like that of the
 * activity feed, so invalidating by PROJECT_FEED and the project id reaches both; the added
 * "deliverables" keeps their differently shaped pages in separate cache entries.
 */
function Deliverables({ projectId }: { projectId: string }) {
  const { t } = useTranslation("project");
  const { data, isPending, isError, isFetching, refetch, hasNextPage, isFetchingNextPage, fetchNextPage } =
    useInfiniteQuery({
      queryKey: [PROJECT_FEED, projectId, "deliverables"],
      // The page parameter is an offset in entries, starting at 0, not a page number as in the
      // activity feed.
      queryFn: async ({ pageParam: offset }) => {
        const query = { limit: PAGE, offset };
        // Unwraps the list here, so that each cached page is a plain array whose length can be
        // checked for the next offset.
        return (await apiService.call(PROJECT_TASK.DELIVERABLES(projectId), { query })).deliverables;
      },
      initialPageParam: 0,
      // No total is used: a full page means there may be more. After two pages of 50 the next
      // offset is 100; a page of 20 ends the list. When the count is an exact multiple of 50, one
      // last request brings an empty page and ends it.
      getNextPageParam: (last, pages) => (last.length === PAGE ? pages.length * PAGE : undefined),
    });
  // Stays undefined until the first answer, so neither the empty state nor any card shows while
  // loading.
  const deliverables = data?.pages.flat();
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="flex max-w-[760px] flex-col gap-4 px-5 pb-8">
        {isPending && <ListRowsSkeleton count={3} />}
        {isError && (
          <LoadFailure
            title={t("deliverable.loadFailed", "交付物加载失败")}
            onRetry={() => void refetch()}
            isRetrying={isFetching}
          />
        )}
        {deliverables?.length === 0 && (
          <EmptyState
            className="py-10"
            icon="file"
            title={t("deliverable.empty", "还没有交付物")}
            description={t("deliverable.emptyHint", "Agent 执行任务时产出的文档、表格和文件会出现在这里。")}
          />
        )}
        {deliverables?.map((deliverable) => (
          <DeliverableCard key={deliverable.task_run_id} projectId={projectId} deliverable={deliverable} />
        ))}
        {hasNextPage && (
          <Button
            variant="quiet"
            className="self-start"
            loading={isFetchingNextPage}
            onClick={() => void fetchNextPage()}
          >
            {t("deliverable.earlier", "更早的交付物")}
          </Button>
        )}
      </div>
    </div>
  );
}
