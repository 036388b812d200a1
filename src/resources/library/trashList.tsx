import { Trash2 } from "lucide-react";
import { useMemo, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { ContextItem } from "#protocol/api/resource.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { apiService } from "#src/services/api.ts";
import { createPages } from "#src/services/pages.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { restoreEntries } from "./entryActions.ts";
import { itemEntry, nameOf } from "./entries.ts";
import { EntryIcon } from "./entryParts.tsx";
import { ROW_HEIGHT, WaitingRow } from "./libraryRow.tsx";
import { type LibraryPlace, projectNameOf, useProjectPlace } from "../place.ts";
import { ResourceListLoadError } from "./loadError.tsx";
import { PAGE_SIZE } from "./loadItems.ts";
import { EmptyTrashButton } from "../emptyTrashButton.tsx";
import { useServerChanges } from "../serverChanges.ts";

/** What was deleted lately, with the way back. */
export function TrashList({ place, isInSight }: { place: LibraryPlace; isInSight: boolean }) {
  const { t } = useTranslation("context");
  const { organizationId, spaceId } = place;
  const isOfProject = useSpaceStore((state) => projectNameOf(spaceId, state) !== undefined);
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
  const places = useMemo(() => Array.from({ length: total ?? 0 }, (_, at) => at), [total]);
  if (total === undefined && error) return <ResourceListLoadError error={error} onRetry={pages.readAgain} />;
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
      rowHeight={ROW_HEIGHT}
      onSight={pages.see}
      role="list"
      className="flex-1 px-3 pb-6"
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
        return item ? <TrashedRow item={item} /> : <WaitingRow />;
      }}
    </VirtualList>
  );
}

function TrashedRow({ item }: { item: ContextItem }) {
  const { t } = useTranslation("context");
  const place = useProjectPlace(item);
  return (
    <div
      style={{ height: ROW_HEIGHT }}
      className="flex items-center gap-2 rounded-control px-2 hover:bg-hover"
    >
      <EntryIcon entry={itemEntry(item)} />
      <span title={item.title} className="min-w-0 flex-1 truncate">
        {nameOf(itemEntry(item))}
      </span>
      <span title={place} className="max-w-2/5 shrink-0 truncate text-sm text-muted">
        {place}
      </span>
      {item.trashed_at && <Age time={item.trashed_at} />}
      <Button size="small" onClick={() => void restoreEntries({ items: [item.id], folders: [] })}>
        {t("library.restore", "恢复")}
      </Button>
    </div>
  );
}
