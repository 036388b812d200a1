/*
 * Shows the deleted things of one space, or of an organisation's Drive when there is no space. The
 * pages object loads them page by page and is read as an external store; the list tells it which
 * rows are in sight, and a row whose item hasn't arrived shows a waiting one.
 */
import { Trash2 } from "lucide-react";
import { useMemo, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { apiService } from "#src/services/api.ts";
import { createPages } from "#src/services/pages.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { type LibraryPlace, projectNameOf } from "../place.ts";
import { ResourceListLoadError } from "./loadError.tsx";
import { PAGE_SIZE } from "./loadItems.ts";
import { EmptyTrashButton } from "../emptyTrashButton.tsx";
import { useServerChanges } from "../serverChanges.ts";
import { TRASH_ROW_PX, TrashRow, WaitingTrashRow } from "../trashRow.tsx";

/** What was deleted lately, with the way back. */
export function TrashList({ place, isInSight }: { place: LibraryPlace; isInSight: boolean }) {
  const { t } = useTranslation("context");
  const { organizationId, spaceId } = place;
  // The selector gives a boolean, so changes to spaces that leave the answer alone don't render
  // the list again.
  const isOfProject = useSpaceStore((state) => projectNameOf(spaceId, state) !== undefined);
  // The loaded pages live in this object, so it must stay the same between renders; only another
  // organisation or space makes a new one.
  const pages = useMemo(() => {
    const load = (page: number) => {
      const query = { page, page_size: PAGE_SIZE };
      return spaceId
        ? apiService.call(WORKSPACE.TRASH(spaceId), { query })
        : apiService.call(ORGANIZATION.TRASH(organizationId), { query });
    };
    return createPages({ load, pageSize: PAGE_SIZE });
  }, [organizationId, spaceId]);
  const { total, error, itemAt } = useSyncExternalStore(pages.subscribe, pages.list);
  useServerChanges(pages.readAgain, !isInSight);
  // The list gets bare positions, and items are looked up when drawn: a total of 3 gives 0, 1, 2,
  // and an unknown total gives none.
  const places = useMemo(() => Array.from({ length: total ?? 0 }, (_, at) => at), [total]);
  // An error takes the whole view only while no total is known; after that, the rows stay.
  if (total === undefined && error) return <ResourceListLoadError error={error} onRetry={pages.readAgain} />;
  // Strictly zero, since undefined means that the total isn't known yet.
  if (total === 0)
    return (
      <EmptyState
        className="m-auto"
        icon={<Trash2 size={28} strokeWidth={1.5} aria-hidden />}
        title={t("library.trashEmpty", "回收站是空的")}
        description={t("library.trashHint", "删除的内容会在这里保留 30 天。")}
      />
    );
  return (
    <VirtualList
      items={places}
      rowHeight={TRASH_ROW_PX}
      onSight={pages.see}
      role="list"
      className="@container flex-1 px-3 pb-6"
      before={
        <div className="flex min-h-10 items-center gap-2 px-2 py-1">
          <p className="min-w-0 flex-1 text-sm text-muted">
            {t("library.trashHint", "删除的内容会在这里保留 30 天。")}
          </p>
          {/* a workspace's own trash is a part of it */}
          {(!spaceId || isOfProject) && (
            <EmptyTrashButton organizationId={organizationId} projectId={spaceId} disabled={!total} />
          )}
        </div>
      }
    >
      {(at) => {
        const item = itemAt(at);
        return item ? <TrashRow item={item} /> : <WaitingTrashRow />;
      }}
    </VirtualList>
  );
}
