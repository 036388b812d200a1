import { Search, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { usePaused } from "#src/ui/usePaused.ts";
import { CreateConversationDialog } from "./people/createConversationDialog.tsx";
import { ConnectionStrip } from "./sidebar/connectionStrip.tsx";
import { IMConversationList } from "./sidebar/conversationList.tsx";
import { IMLabelFilterBar } from "./sidebar/labelFilterBar.tsx";
import { SidebarIMPrimaryNav } from "./sidebar/primaryNav.tsx";
import { focusFirstRow } from "./sidebar/rowKeys.ts";
import { SearchResults } from "./sidebar/searchResults.tsx";
import { useIMStore } from "./useIMStore.ts";

/** What stands left of a conversation: all of them, and what finds one. */
export function SidebarIMSection() {
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  // a search ends with its organisation
  return organizationId && <Sidebar key={organizationId} organizationId={organizationId} />;
}

function Sidebar({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("kivchat");
  const [typed, setTyped] = useState("");
  const words = usePaused(typed.trim());
  const view = useIMStore((state) => state.imSidebarView);
  const [isCreating, setCreating] = useState(false);
  return (
    <div data-rows className="flex min-h-0 flex-1 flex-col gap-1 px-2 pt-1">
      <div className="flex items-center gap-1">
        <Input
          type="search"
          aria-label={t("search", "搜索消息")}
          placeholder={t("searchPlaceholder", "搜索消息")}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          onEscape={() => setTyped("")}
          onKeyDown={focusFirstRow}
          icon={<Search aria-hidden />}
          trailing={
            typed && (
              <IconButton
                size="small"
                label={t("close", "关闭")}
                onClick={() => setTyped("")}
                className="-mr-1.5"
              >
                <X size={14} />
              </IconButton>
            )
          }
          boxClassName="min-w-0 flex-1 border-transparent bg-hover"
          className="[&::-webkit-search-cancel-button]:hidden"
        />
        <SidebarIMPrimaryNav
          isContactsActive={view === "contacts"}
          onToggleContacts={() =>
            useIMStore.getState().setImSidebarView(view === "contacts" ? "inbox" : "contacts")
          }
          onCreateGroup={() => setCreating(true)}
        />
      </div>
      <ConnectionStrip />
      {words ? (
        <SearchResults organizationId={organizationId} words={words} />
      ) : (
        <>
          <IMLabelFilterBar organizationId={organizationId} />
          <IMConversationList organizationId={organizationId} />
        </>
      )}
      {isCreating && (
        <CreateConversationDialog organizationId={organizationId} onClose={() => setCreating(false)} />
      )}
    </div>
  );
}
