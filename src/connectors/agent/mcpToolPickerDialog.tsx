/*
 * Lists in a dialog what can be added to an agent, narrowed by a search, and reports the chosen
 * item to the caller. The search text is its only state: whether it is open, the items, and the
 * pending and loading flags come in as props. A pick doesn't close the dialog by itself, so the
 * caller decides whether it stays open for another.
 */
import { Search, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { McpCatalogEntry } from "#protocol/connectors/catalog.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import type { ConnectorIconQuery } from "../icons/brands.ts";
import { ConnectorBrandIcon } from "../icons/connectorBrandIcon.tsx";

/**
 * What all kinds of item have in common. Search and rows use these fields alone, so the list
 * needn't tell the kinds apart; the record under each kind is there for whoever handles onPick.
 */
interface Named {
  /**
   * Needs to be unique within its kind only, as the row key puts the kind in front of it.
   */
  id: string;
  name: string;
  description: string;
  /**
   * Shown before the description and searched as well, so typing a source's label finds all items
   * from it.
   */
  sourceLabel: string;
  icon: ConnectorIconQuery;
}

/** Something that an agent doesn't have yet. */
export type McpPickerItem = Named &
  (
    | { kind: "connection"; connection: McpConnection }
    | { kind: "recommended"; entry: McpCatalogEntry }
    | { kind: "organization"; shared: OrgMcpConnection }
  );

interface McpToolPickerDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  items: readonly McpPickerItem[];
  /**
   * Disables the add buttons but leaves the search usable.
   */
  pending: boolean;
  /**
   * Puts a skeleton in place of the list, even if there are items, and disables the search.
   */
  loading: boolean;
  /**
   * Offered only when there are no items at all, not when a search finds none.
   */
  onRetry: () => void;
  onPick: (item: McpPickerItem) => void;
  /** Shows all connectors, and how to set up further ones. */
  onMore: () => void;
}

export function McpToolPickerDialog({
  open,
  onOpenChange,
  items,
  pending,
  loading,
  onRetry,
  onPick,
  onMore,
}: McpToolPickerDialogProps) {
  const { t } = useTranslation("space");
  const [query, setQuery] = useState("");
  // Blanks at the ends and case don't count. An empty search leaves "", which every string
  // includes, so all items are found.
  const words = query.trim().toLowerCase();
  // The search is one piece of text looked up in the joined fields, not word by word. For an item
  // "Shop" with the description "Orders", "shop ord" matches across the join, while "orders shop"
  // finds nothing.
  const found = items.filter(({ name, description, sourceLabel }) =>
    [name, description, sourceLabel].join(" ").toLowerCase().includes(words),
  );
  const change = (isOpen: boolean) => {
    // The next opening should start with the full list, so the search is emptied on closing,
    // before the caller hears of it.
    if (!isOpen) setQuery("");
    onOpenChange(isOpen);
  };
  // Loading is checked first, so that an empty list isn't reported as final while it is still
  // being read. After that, no items at all gives the hint with a refresh button, and a search
  // without a match gives its own text. The clear button goes by the untrimmed query, so it also
  // appears for blanks, which filter nothing.
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent className="flex max-w-[480px] flex-col overflow-hidden">
        <DialogHeader>
          <DialogTitle>{t("mcpConnections.agentScope.pickerTitle", "添加工具")}</DialogTitle>
          <DialogDescription>
            {t(
              "mcpConnections.agentScope.pickerDescription",
              "从连接器库里挑一个挂到当前 AI 分身（推荐、组织精选、我的里还未挂上的）。",
            )}
          </DialogDescription>
        </DialogHeader>
        <Input
          type="search"
          icon={<Search />}
          aria-label={t("mcpConnections.marketplace.searchLabel", "搜索连接器")}
          placeholder={t("mcpConnections.marketplace.searchPlaceholder", "搜索连接器")}
          value={query}
          disabled={loading}
          onChange={({ target }) => setQuery(target.value)}
          trailing={
            query && (
              <IconButton
                size="small"
                label={t("mcpConnections.agentScope.clearSearch", "清空搜索")}
                onClick={() => setQuery("")}
              >
                <X size={14} />
              </IconButton>
            )
          }
        />
        <DialogScrollBody>
          {loading ? (
            <div role="status" aria-label={t("mcpConnections.agentScope.pickerLoading", "正在加载工具列表")}>
              <ListRowsSkeleton count={3} />
            </div>
          ) : found.length > 0 ? (
            <ul>
              {found.map((item) => (
                <li key={`${item.kind}:${item.id}`} className="flex min-h-12 items-center gap-3 py-1">
                  <ConnectorBrandIcon query={item.icon} size={28} />
                  <div className="min-w-0 flex-1">
                    <div className="truncate">{item.name}</div>
                    <OverflowTooltipText
                      text={[item.sourceLabel, item.description].filter(Boolean).join(" · ")}
                      className="text-sm text-muted"
                    />
                  </div>
                  <Button
                    size="small"
                    disabled={pending}
                    onClick={() => onPick(item)}
                    aria-label={labelled(t("mcpConnections.agentScope.pickAction", "添加"), item.name)}
                  >
                    {t("mcpConnections.agentScope.pickAction", "添加")}
                  </Button>
                </li>
              ))}
            </ul>
          ) : (
            <EmptyState
              size="sm"
              className="py-6"
              title={
                items.length === 0
                  ? t(
                      "mcpConnections.agentScope.pickerEmptyPool",
                      "连接器库里还没有可添加的工具。可先在「技能和连接器 → 连接器」接入推荐或组织精选，或在「我的」里手动添加。",
                    )
                  : words
                    ? t("mcpConnections.marketplace.noSearchResults", "没有匹配的连接器")
                    : t("mcpConnections.agentScope.pickerEmpty", "可添加的工具都已经挂上了。")
              }
              action={
                items.length === 0 && (
                  <Button size="small" onClick={onRetry}>
                    {t("mcp.refresh", "Refresh")}
                  </Button>
                )
              }
            />
          )}
        </DialogScrollBody>
        <DialogFooter>
          <Button variant="quiet" onClick={onMore}>
            {t("mcpConnections.agentScope.more", "全部连接器…")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
