/*
 * Draws short lists of resources, either recently opened or shared, as a few rows within a page or
 * as a virtual list in a sidebar. Both components rely on one hook, which subscribes to the paged
 * listing and hands back the total, a function that draws the row at a position, and the context
 * menu. The components decide how many rows to draw and what to show while the total is unknown.
 * Each must render the returned menu beside its rows, or a right click would show nothing.
 */
import { Fragment, type ReactNode, useMemo, useState, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SidebarNote, SidebarRow, type SidebarRowProps } from "#src/ui/sidebarRow.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { describeResourcePreview, formatRelativeTime } from "./library/details.ts";
import { endEntryDrag, startEntryDrag } from "./library/dragEntries.ts";
import { type Entry, itemEntry } from "./library/entries.ts";
import { openItem, batchDeleteResources } from "./library/entryActions.ts";
import { useResourceContextMenu } from "./library/entryMenu.tsx";
import { ResourceListLoadError } from "./library/loadError.tsx";
import { EntryIcon } from "./library/entryParts.tsx";
import type { LibraryPlace } from "./place.ts";
import { useServerChanges } from "./serverChanges.ts";
import { usePagesOf } from "./library/useListing.ts";
import { tabOfResource } from "./tabs/resourceTab.ts";

export interface ItemShortlistProps {
  place: LibraryPlace;
  view: "recent" | "shared";
  /** The key of the tab that the person looks at. */
  activeKey: string | null;
  isInSight: boolean;
}

interface RecentItemsProps extends Pick<ItemShortlistProps, "place" | "isInSight"> {
  /** How many things to show at most. */
  most: number;
  /** Opens a thing, and does whatever else the page does then. */
  onOpen: (open: () => void) => void;
  /** What stands around the rows, as long as there are any. */
  children: (rows: ReactNode[]) => ReactNode;
}

/** The few that the person had open last, within a page. */
export function RecentItems({ most, children, ...rest }: RecentItemsProps) {
  // An unknown total counts as 0, so while loading or after a failure the children function gets
  // an empty array and decides itself what to show.
  const { total = 0, draw, menu } = useShortlist({ ...rest, view: "recent", activeKey: null, isPage: true });
  const rows = Array.from({ length: Math.min(total, most) }, (_, at) => (
    <Fragment key={at}>{draw(at)}</Fragment>
  ));
  return (
    <>
      {children(rows)}
      {menu}
    </>
  );
}

/** What the person had open last, or what others share with them, for a sidebar. */
export function ItemShortlist(props: ItemShortlistProps) {
  const { t } = useTranslation("context");
  const { total, error, readAgain, see, draw, menu } = useShortlist(props);
  // The virtual list gets positions instead of items, since draw looks each item up by its
  // position. The memo keeps the same array until the total changes.
  const places = useMemo(() => Array.from({ length: total ?? 0 }, (_, at) => at), [total]);
  // An error replaces the list only as long as no total is known; with a total at hand, the rows
  // stay even if an error is set.
  if (total === undefined && error)
    return <ResourceListLoadError isSmall error={error} onRetry={readAgain} />;
  if (total === undefined) return <Spinner late className="mx-auto mt-6 text-muted" />;
  if (total === 0)
    return (
      <div className="px-2">
        <SidebarNote>
          {props.view === "recent"
            ? t("library.recentEmpty", "你打开过的内容会显示在这里。")
            : t("library.sharedEmpty", "别人与你共享的内容会显示在这里。")}
        </SidebarNote>
      </div>
    );
  return (
    <>
      <VirtualList items={places} rowHeight={28} onSight={see} className="flex-1 px-2 pb-2">
        {draw}
      </VirtualList>
      {menu}
    </>
  );
}

interface PageRowProps extends SidebarRowProps {
  /**
   * Has to be plain text, because PageRow also uses it as the tooltip and the accessible name,
   * while the visible label becomes an element with the detail added.
   */
  label: string;
  /** How the page's text begins. */
  detail?: string;
}

/** A row with more room, as libraries have them. */
export const PageRow = ({ label, detail, ...rest }: PageRowProps) => (
  <SidebarRow
    {...rest}
    data-app-entry=""
    aria-label={label}
    title={label}
    label={
      <>
        {label}
        <span className="pl-2 text-sm text-muted">{detail}</span>
      </>
    }
    className="h-9"
  />
);

interface ShortlistOptions extends ItemShortlistProps, Partial<Pick<RecentItemsProps, "onOpen">> {
  isPage?: boolean;
}

function useShortlist(options: ShortlistOptions) {
  // Without an onOpen the click opens the thing directly. A caller that passes one receives the
  // opening as a function and has to call it.
  const { place, view, activeKey, isInSight, onOpen = (open) => open(), isPage = false } = options;
  const { t } = useTranslation("context");
  const { organizationId, tabScopeKey } = place;
  // The listing covers the organization with no space, folder, type or search words set; only the
  // view tells recent from shared.
  const pages = usePagesOf({
    place: { organizationId, spaceId: null },
    view,
    folderId: null,
    type: null,
    words: "",
    sort: null,
    direction: null,
  });
  const { total, error, itemAt } = useSyncExternalStore(pages.subscribe, pages.list);
  useServerChanges(pages.readAgain, !isInSight);
  // Holds the entry that was clicked and the pointer's position; null means that the menu is
  // closed.
  const [menu, setMenu] = useState<{ entry: Entry; x: number; y: number } | null>(null);
  const entriesOf = useResourceContextMenu({
    tabScopeKey,
    onOpen: (entry) => entry.kind === "item" && openItem(entry.item, tabScopeKey),
    onTrash: (entries) => void batchDeleteResources(entries),
  });
  const draw = (at: number) => {
    const item = itemAt(at);
    // The total can count positions for which no item is at hand. A blank row fills such a place,
    // so the rows after it keep their positions.
    if (!item) return <SidebarRow label="" />;
    const tab = tabOfResource(item);
    const entry = itemEntry(item);
    const person = item.shared_by?.display_name;
    const row: PageRowProps = {
      label: item.title || t("home.untitled", "未命名"),
      leading: <EntryIcon entry={entry} />,
      trailing: view === "recent" ? formatRelativeTime(item.last_visited_at) : person,
      active: activeKey === `${tab.type}:${tab.id}`,
      // The opening is handed over unexecuted, which lets the page act before or after it.
      onClick: () => onOpen(() => openItem(item, tabScopeKey)),
      // into a folder of the library beside it
      draggable: true,
      onDragStart: ({ dataTransfer }) =>
        startEntryDrag(dataTransfer, { entries: [entry], from: null, label: "" }),
      onDragEnd: endEntryDrag,
      onContextMenu(event) {
        // Keeps the browser's own menu from opening over this one.
        event.preventDefault();
        setMenu({ entry, x: event.clientX, y: event.clientY });
      },
    };
    // Only the page variant asks for a preview of the text; sidebar rows have no detail.
    return isPage ? <PageRow {...row} detail={describeResourcePreview(item)} /> : <SidebarRow {...row} />;
  };
  return {
    total,
    error,
    readAgain: pages.readAgain,
    see: pages.see,
    draw,
    menu: (
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={entriesOf([menu.entry])} />}
      </ContextMenu>
    ),
  };
}
