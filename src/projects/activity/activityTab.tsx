/*
 * Loads a project's activities page by page and lists them as sentences with the actor's avatar
 * and the age of each entry. The query's pages are flattened into one list, and
 * formatProjectActivity turns each record into its text. Entries about a task found in the task
 * store become buttons that open it. Failure, loading, emptiness and the button for earlier
 * entries are drawn from the state of the same query.
 */
import { useInfiniteQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { PROJECT, type ProjectRecord } from "#protocol/api/project.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { Age } from "#src/ui/age.tsx";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { PROJECT_FEED } from "../queries.ts";
import { useProjectTaskStore } from "../tasks/useProjectTaskStore.ts";
import { formatProjectActivity } from "./formatProjectActivity.ts";

/**
 * Sent as the limit and used to work out whether more pages follow, so both have to use this one
 * value.
 */
const PAGE = 50;

/** What happened in the project, the latest first. */
export function ProjectActivityTab({ project }: { project: ProjectRecord }) {
  const { t } = useTranslation(["project", "organization"]);
  // Undefined as long as the store holds nothing for this project; the feed still shows then, with
  // plain text in place of task buttons.
  const tasks = useProjectTaskStore((state) => state.byProjectId[project.id]?.tasks);
  const { data, error, isPending, isFetching, refetch, hasNextPage, isFetchingNextPage, fetchNextPage } =
    useInfiniteQuery({
      queryKey: [PROJECT_FEED, project.id],
      // Pages are counted from 1, as initialPageParam sets.
      queryFn: ({ pageParam: page }) =>
        apiService.call(PROJECT.ACTIVITIES(project.id), { query: { page, limit: PAGE } }),
      initialPageParam: 1,
      // Compares the entries covered so far with the server's total. With a total of 120, page 1
      // covers 50 and page 2 covers 100, so page 3 is asked for; that one covers 150, and
      // undefined ends the list and hides the button.
      getNextPageParam: ({ total }, _pages, page) => (page * PAGE < total ? page + 1 : undefined),
    });
  // Falls back to an empty list before the first answer, which is why the empty state below also
  // asks for data: otherwise it would show during loading.
  const activities = data?.pages.flatMap((page) => page.activities) ?? [];
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="flex max-w-[800px] flex-col gap-3 px-10 py-6">
        {error && (
          <LoadFailure
            title={failureText(error, t("feed.loadFailed", "动态流加载失败"))}
            onRetry={() => void refetch()}
            isRetrying={isFetching}
          />
        )}
        {isPending && <ListRowsSkeleton count={5} leadingShape="avatar" />}
        {data && activities.length === 0 && (
          <EmptyState icon="clock" title={t("feed.empty", "还没有动态")} className="py-10" />
        )}
        <ol className="flex flex-col">
          {activities.map((activity) => {
            const sentence = formatProjectActivity(t, activity);
            // Matches by id alone, without looking at the event type. An entry whose target is a
            // member, an asset or a task the store doesn't hold finds nothing and stays plain
            // text.
            const task = tasks?.find(({ id }) => id === activity.target_id);
            return (
              <li key={activity.id} className="flex min-h-10 items-center gap-3 py-1.5">
                <UserAvatar
                  name={activity.actor_name}
                  avatarUrl={activity.actor_avatar}
                  seed={activity.actor_id ?? ""}
                  decorative
                />
                {task ? (
                  <button
                    type="button"
                    onClick={() => openProjectTask(project.id, task.id)}
                    className="min-w-0 flex-1 rounded-control text-left wrap-anywhere hover:underline focus-visible:outline-2 focus-visible:outline-ring"
                  >
                    {sentence}
                  </button>
                ) : (
                  <span className="min-w-0 flex-1 wrap-anywhere">{sentence}</span>
                )}
                <Age time={activity.created_at} />
              </li>
            );
          })}
        </ol>
        {hasNextPage && (
          <Button
            variant="quiet"
            className="self-start"
            loading={isFetchingNextPage}
            onClick={() => void fetchNextPage()}
          >
            {t("feed.earlier", "更早的动态")}
          </Button>
        )}
      </div>
    </div>
  );
}
