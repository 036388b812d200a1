/*
 * Shows an organisation's deleted items in a virtual list that is filled page by page. A pager
 * held outside React state loads the pages; the list tells it which rows are in sight and draws
 * waiting rows for those without an item yet. The filter by kind is applied by the server, so
 * changing it starts a new pager. Deleted projects are drawn separately below the card and are not
 * part of its total.
 */
import { Trash2 } from "lucide-react";
import { useMemo, useState, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { OtherProjects, useHasTrashedProjects } from "#src/projects/otherProjects.tsx";
import { EmptyTrashButton } from "#src/resources/emptyTrashButton.tsx";
import { openableKinds } from "#src/resources/kinds.ts";
import { useServerChanges } from "#src/resources/serverChanges.ts";
import {
  TRASH_COLUMNS,
  TRASH_ROW_PX,
  TrashRow,
  WaitingTrashRow,
  WIDE_ONLY,
} from "#src/resources/trashRow.tsx";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { createPages } from "#src/services/pages.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Card, Page } from "#src/ui/page.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";

/**
 * Goes both to the pager and into the query, so that the two agree on where a page begins.
 */
const PAGE_SIZE = 100;

/** The settings section with everything that was deleted lately, and the way back for it. */
export default function OrganizationResourceTrashPanel() {
  const organizationId = useSelectedOrganizationId();
  // The key mounts a new trash for each organisation, which also sets the filter back to "all".
  return organizationId && <Trash key={organizationId} organizationId={organizationId} />;
}

function Trash({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation(["space", "context"]);
  const [type, setType] = useState<ResourceType | "all">("all");
  const { total, error, itemAt, see, readAgain } = useTrash(organizationId, type);
  // The list needs an entry for each row before the rows are loaded, so its items are mere
  // positions: a total of 3 gives 0, 1, 2. While the total is unknown the list is empty.
  const places = useMemo(() => Array.from({ length: total ?? 0 }, (_, at) => at), [total]);
  // nothing says that the trash is empty above projects that lie in it
  const holdsOnlyProjects = useHasTrashedProjects(organizationId) && type === "all" && total === 0;

  // The button for emptying is held back only in the unfiltered view, when the total is zero or
  // unknown. With a filter on, a total of zero speaks for that kind alone and says nothing about
  // the rest. The column headings go only once the total is known to be zero.
  return (
    <Page
      title={t("trash.title")}
      subtitle={t("trash.hint", "在这里放满 30 天的内容会被永久删除。")}
      actions={<EmptyTrashButton organizationId={organizationId} disabled={type === "all" && !total} />}
    >
      {error !== undefined && (
        <StatusNotice
          tone="danger"
          description={failureText(error, t("trash.loadFailed", "回收站加载失败"))}
          actions={
            <Button size="small" onClick={readAgain}>
              {t("common:retry")}
            </Button>
          }
        />
      )}
      <Card className={holdsOnlyProjects ? "hidden" : "@container"}>
        <div className={`${TRASH_COLUMNS} min-h-11 border-b border-line py-1.5 text-sm text-muted`}>
          <SegmentedControl
            look="flat"
            aria-label={t("context:home.assetBrowser.typeFilterAll")}
            className="col-span-full @min-[44rem]:col-span-1"
            value={type}
            onValueChange={setType}
            options={[
              { value: "all", label: t("context:home.assetBrowser.typeFilterAll") },
              ...openableKinds().map((kind) => ({ value: kind.type, label: t(kind.label) })),
            ]}
          />
          {total !== 0 && (
            <>
              <span aria-hidden className={WIDE_ONLY}>
                {t("trash.columns.deleted", "删除时间")}
              </span>
              <span aria-hidden className={WIDE_ONLY}>
                {t("trash.columns.left", "剩余")}
              </span>
            </>
          )}
        </div>
        <VirtualList
          inPage
          role="list"
          aria-label={t("trash.title")}
          items={places}
          keyOf={(at) => itemAt(at)?.id ?? String(at)}
          rowHeight={TRASH_ROW_PX}
          onSight={see}
          listClassName="divide-y divide-line"
        >
          {(at) => {
            // Undefined as long as the item at this position isn't loaded. The row's key falls
            // back to the position for that time and becomes the item's id afterwards.
            const item = itemAt(at);
            return item ? <TrashRow item={item} /> : <WaitingTrashRow />;
          }}
        </VirtualList>
        {total === 0 && (
          <EmptyState
            className="py-10"
            icon={<Trash2 size={28} strokeWidth={1.5} aria-hidden />}
            title={t("trash.empty")}
          />
        )}
      </Card>
      <OtherProjects isTrash organizationId={organizationId} />
    </Page>
  );
}

/**
 * Joins the pager to React: the current list is read as an external store, and the means to report
 * rows in sight and to read again are handed out beside it.
 */
function useTrash(organizationId: string, type: ResourceType | "all") {
  // Kept between renders, since a new pager each time would lose the pages already loaded. Another
  // organisation or kind does need a new one, as positions and total differ.
  const pages = useMemo(
    () =>
      createPages({
        pageSize: PAGE_SIZE,
        // For "all" the spread of false adds nothing, so the query carries no item_type at all.
        load: (page) =>
          apiService.call(ORGANIZATION.TRASH(organizationId), {
            query: { page, page_size: PAGE_SIZE, ...(type !== "all" && { item_type: type }) },
          }),
      }),
    [organizationId, type],
  );
  useServerChanges(pages.readAgain, false);
  // The pager's functions are passed on without their object, so they can't depend on being called
  // as its methods. The list function has to return the same object until something changes, or
  // React would render without end.
  return { ...useSyncExternalStore(pages.subscribe, pages.list), see: pages.see, readAgain: pages.readAgain };
}
