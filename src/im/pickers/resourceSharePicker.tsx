/*
 * Loads the documents and tables of an organisation, filters them by name as the person types, and
 * hands the chosen one's card to the caller. useShareableResources fetches both kinds once per
 * opening and merges them into one list; the search then works on that list without asking the
 * server again. usePick holds the words and the busy state, and PickDialog gives back a row id
 * that leads to the card again.
 */
import { useQuery } from "@tanstack/react-query";
import { FileText, Table2 } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { MessageCard } from "#protocol/api/im.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { namedSpace } from "#src/opening/injectContext.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { resourceCard } from "../model/cards.ts";
import { PickDialog } from "./pickDialog.tsx";
import { usePick } from "./usePick.ts";

const log = createLogger("KivChat");
/**
 * Applies to each of the two kinds, and no further page is fetched: the search finds nothing
 * beyond the first 200 documents and 200 tables.
 */
const PAGE_SIZE = 200;

export interface ResourceSharePickerProps {
  isOpen: boolean;
  onClose: () => void;
  organizationId: string | null;
  onPick: (card: MessageCard) => Promise<unknown>;
}

/** One of the organisation's tables or documents, to be shared in a conversation. */
export function ResourceSharePicker({ isOpen, onClose, organizationId, onPick }: ResourceSharePickerProps) {
  const { t } = useTranslation("kivchat");
  const { search, setSearch, isBusy, pick } = usePick({
    onPick,
    onClose,
    failure: ["share resource failed:", t("resourceShareFailed", "分享资源失败")],
  });
  // Null while closed switches the query off and empties the list. As nothing is cached after use,
  // the next opening fetches afresh.
  const { cards, isLoading } = useShareableResources(isOpen ? organizationId : null);
  const words = search.toLocaleLowerCase();
  // Spaces alone would match just the names that contain them, so a blank search shows everything.
  // Otherwise any part of the name will do: "lan" finds "Plan".
  const shown = search.trim() ? cards.filter(({ name }) => name.toLocaleLowerCase().includes(words)) : cards;
  return (
    <PickDialog
      open={isOpen}
      onClose={onClose}
      title={t("resourcePickerTitle", "分享资源")}
      search={search}
      onSearch={setSearch}
      searchLabel={t("resourcePickerSearch", "搜索表格 / 文档")}
      isLoading={isLoading}
      emptyText={
        organizationId
          ? t("resourcePickerEmpty", "没有可分享的表格或文档")
          : t("resourcePickerMissingOrganization", "无法确定当前组织，暂不能加载资源")
      }
      rows={shown.map(({ card, name, spaceName }) => {
        // The row id below joins type and resource id, as both kinds share one list. onPick builds
        // the same string to find the card, so the two must change together.
        const isTable = card.type === "table";
        const kind = isTable ? t("resourceCardTable", "表格") : t("resourceCardDocument", "文档");
        const Icon = isTable ? Table2 : FileText;
        return {
          id: `${card.type}:${String(card["resource_id"])}`,
          icon: <Icon size={16} aria-hidden className="shrink-0 text-muted" />,
          name: name || kind,
          about: spaceName ? `${kind} · ${spaceName}` : kind,
        };
      })}
      isBusy={isBusy}
      onPick={(id) =>
        void pick(cards.find(({ card }) => `${card.type}:${String(card["resource_id"])}` === id)?.card)
      }
    />
  );
}

/** The resources that can be shared, those changed last first. */
function useShareableResources(organizationId: string | null) {
  const { t } = useTranslation("kivchat");
  const {
    data = [],
    isFetching,
    error,
  } = useQuery({
    queryKey: ["im-shareable-resources", organizationId],
    // The ! relies on enabled, which keeps this from running without an organisation. Both kinds
    // are asked for at once, and if either request fails the whole query fails, so half a list is
    // never shown.
    queryFn: async () => {
      const pages = await Promise.all(
        ["kivdoc", "kivdata"].map((item_type) =>
          apiService.call(ORGANIZATION.CONTEXT_ITEMS(organizationId!), {
            query: { item_type, page_size: PAGE_SIZE, sort: "updated", direction: "desc" },
          }),
        ),
      );
      // Each page comes sorted, but two joined pages aren't: documents changed at 9 and 7 and a
      // table changed at 8 must become 9, 8, 7. The times are compared as text.
      return pages
        .flatMap(({ items }) => items)
        .toSorted((one, other) => other.updated_at.localeCompare(one.updated_at))
        .flatMap(({ item_type, resource_id, title, space_id }) => {
          // An item for which resourceCard gives no card becomes an empty array, which flatMap
          // drops.
          const card = resourceCard(item_type, resource_id, title);
          return card ? { card, name: title, spaceName: namedSpace(space_id)?.name ?? "" } : [];
        });
    },
    enabled: organizationId !== null,
    retry: false,
    gcTime: 0,
  });
  useEffect(() => {
    if (!error) return;
    log.error("load resources failed:", error);
    toast({ title: t("resourcePickerLoadFailed", "加载资源失败"), variant: "destructive" });
  }, [error, t]);
  // isFetching is also true when a list already there is loaded again; PickDialog then keeps
  // showing the rows, and its spinner appears only without any.
  return { cards: data, isLoading: isFetching };
}
