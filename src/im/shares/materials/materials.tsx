/*
 * Shows the searchable list of materials of one shared task and lets a writer attach them to the
 * next message. The typed words pass through a pause into the paged query, whose result decides
 * between the revoked note, the loading placeholder and the list. Each row opens its material in
 * the given tab scope. For writers it also adds the material to the shared reference store, under
 * a scope key built from session, share and user. Rows read that same store, so a reference added
 * or removed elsewhere shows here too.
 */
import { Check, File, FileText, Link2, Plus, RefreshCw, Search, Table2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { SHARE_LIMITS, type SharedResource } from "#protocol/api/sessionShare.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import {
  buildSharedReferenceScope,
  useSharedWorkbenchReferenceStore,
} from "#src/chat/runtime/useSharedWorkbenchReferenceStore.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Skeleton } from "#src/ui/skeleton.tsx";
import { formatDay } from "#src/ui/times.ts";
import { usePaused } from "#src/ui/usePaused.ts";
import { useSharedWorkbenchResources } from "./useMaterials.ts";

interface SharedWorkbenchMaterialsProps {
  sessionId: string;
  shareId: string;
  tabScopeKey: string;
  /** Whether the person can write there: then the next message can point to the materials. */
  canWrite: boolean;
}

/** What a shared task has made and used: to be opened, and to be pointed to. */
export function SharedWorkbenchMaterials({
  sessionId,
  shareId,
  tabScopeKey,
  canWrite,
}: SharedWorkbenchMaterialsProps) {
  const { t } = useTranslation("context");
  const [typed, setTyped] = useState("");
  // The input shows `typed` at once, while the query gets the value that comes out of usePaused.
  // As the text is trimmed first, a space typed at the end does not make a new search.
  const search = usePaused(typed.trim());
  const materials = useSharedWorkbenchResources({ sessionId, shareId, search });
  // The order in which these are tested matters. A revoked share comes with no items, so it has to
  // be caught before the list, or it would read as a task without materials. An error does not
  // replace the list: pages that were loaded before stay visible below the failure notice, and the
  // empty note is held back.
  const { items, isRevoked, isPending, isError, isFetching, hasNextPage, isFetchingNextPage } = materials;
  const ownId = useAuthStore((state) => state.user?.id);
  // The rows get this key only if the person can write. A row without it shows no reference
  // button, whatever the material itself allows.
  const scope = buildSharedReferenceScope(sessionId, shareId, ownId);
  const label = t("sharedWorkbench.search", "搜索任务资料");
  return (
    <section
      aria-label={t("sharedWorkbench.materials", "任务资料")}
      className="flex max-h-[45%] shrink-0 flex-col gap-2 border-b border-line px-5 py-2"
    >
      <div className="flex items-center gap-1">
        <Input
          type="search"
          icon={<Search />}
          aria-label={label}
          placeholder={label}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          boxClassName="min-w-0 flex-1"
        />
        <IconButton
          label={t("sharedWorkbench.refresh", "刷新资料")}
          disabled={isFetching}
          onClick={() => void materials.refetch()}
        >
          <RefreshCw size={14} />
        </IconButton>
      </div>
      <div className="-mx-2 min-h-0 overflow-y-auto">
        {isRevoked ? (
          <Words>{t("sharedWorkbench.revoked", "共享已停止或无权查看这些资料")}</Words>
        ) : isPending ? (
          <div role="status" aria-label={t("sharedWorkbench.loading", "正在加载资料…")} className="p-2">
            <Skeleton width="60%" />
          </div>
        ) : (
          <>
            {isError && (
              <LoadFailure
                title={t("sharedWorkbench.loadFailed", "资料加载失败，请重试")}
                onRetry={materials.refetch}
              />
            )}
            {items.map((item) => (
              <SharedMaterialItem
                key={item.id}
                item={item}
                tabScopeKey={tabScopeKey}
                scope={canWrite ? scope : undefined}
              />
            ))}
            {items.length === 0 && !isError && (
              <Words>
                {search
                  ? t("sharedWorkbench.noResults", "没有找到匹配的资料")
                  : t("sharedWorkbench.empty", "任务对话中的资料会显示在这里")}
              </Words>
            )}
            {hasNextPage && (
              <Button
                variant="quiet"
                size="small"
                loading={isFetchingNextPage}
                onClick={() => void materials.fetchNextPage()}
              >
                {t("sharedWorkbench.loadMore", "加载更多")}
              </Button>
            )}
          </>
        )}
      </div>
    </section>
  );
}

/**
 * A short note in place of the list. The status role lets screen readers announce it when it
 * replaces something else, for example when a search finds nothing.
 */
const Words = ({ children }: { children: string }) => (
  <p role="status" className="px-2 py-1 text-muted">
    {children}
  </p>
);

/**
 * Icons by the kind of a material. A kind that is not listed here falls back to the plain file
 * icon in the row.
 */
const ICONS = { local_file: File, file: File, document: FileText, table: Table2, link: Link2 };
/**
 * One shared empty array, so that the store selector below returns the same value each time there
 * are no references. A new array written inside the selector would count as a change at every read
 * and could make the row render without end.
 */
const NONE: readonly { id: string }[] = [];

interface SharedMaterialItemProps {
  item: SharedResource;
  tabScopeKey: string;
  /** The scope of the next message's references; nothing for whoever only reads. */
  scope: string | undefined;
}

/**
 * One row. The title button stretches an invisible layer over the whole row, so a click anywhere
 * opens the material. The reference button is positioned and comes later in the row, which puts it
 * above that layer; without its `relative` class its clicks would open the material instead.
 */
function SharedMaterialItem({ item, tabScopeKey, scope }: SharedMaterialItemProps) {
  const { t } = useTranslation("context");
  const { id, title, kind, capabilities, source_created_at: createdAt } = item;
  const references = useSharedWorkbenchReferenceStore(
    (state) => state.referencesByScope[scope ?? ""] ?? NONE,
  );
  // Only the id decides whether a material is referenced, so a changed title does not make it
  // count as another one.
  const isReferenced = references.some((reference) => reference.id === id);
  // The limit blocks new references only. When the list is full, a row that is not in it gets a
  // disabled button with the limit as its label, while a row that is in it keeps its check mark.
  const isFull = references.length >= SHARE_LIMITS.references && !isReferenced;
  const Icon = ICONS[kind] ?? File;
  // A date that can't be parsed gives false here and is filtered out before joining, so the line
  // then holds only the access words. Editing is tested before previewing, so a material that
  // allows both is called editable.
  const about = [
    !Number.isNaN(Date.parse(createdAt)) && formatDay(createdAt, getCurrentLanguage()),
    capabilities.edit
      ? t("sharedWorkbench.editable", "可编辑")
      : capabilities.preview
        ? t("sharedWorkbench.previewOnly", "仅预览")
        : t("sharedWorkbench.unavailable", "暂不可打开"),
  ];
  return (
    <div className="relative flex h-9 items-center gap-2 rounded-control px-2 hover:bg-hover">
      <Icon size={16} aria-hidden className="shrink-0 text-muted" />
      <button
        type="button"
        title={title}
        disabled={!capabilities.preview}
        aria-label={t("sharedWorkbench.openNamed", "打开 {{title}}", { title })}
        onClick={() => void openResourceUrlInSpace(item.href, tabScopeKey)}
        className="min-w-0 flex-1 truncate text-left after:absolute after:inset-0 disabled:text-muted"
      >
        {title}
      </button>
      <span className="shrink-0 text-xs text-faint">{about.filter(Boolean).join(" · ")}</span>
      {scope && capabilities.reference && (
        <IconButton
          size="small"
          pressed={isReferenced}
          disabled={isFull}
          label={
            isFull
              ? t("sharedWorkbench.referenceLimit", "每条消息最多引用 10 份资料")
              : isReferenced
                ? t("sharedWorkbench.referenced", "已引用")
                : t("sharedWorkbench.referenceNamed", "引用 {{title}}", { title })
          }
          onClick={() =>
            !isReferenced &&
            useSharedWorkbenchReferenceStore.getState().addReference(scope, { id, title, kind })
          }
          className="relative"
        >
          {isReferenced ? <Check size={14} /> : <Plus size={14} />}
        </IconButton>
      )}
    </div>
  );
}
