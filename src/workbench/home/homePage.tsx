/*
 * Draws the page to begin from: recent things first, then pinned and starting entries, then a
 * button that unfolds the other groups. Entries and groups come from the hooks in appEntries, and
 * pressing one runs its open function through inPlaceOfHome. A right press on an entry sets the
 * menu state, which one shared context menu reads to pin or unpin it. The pins live in their own
 * store, so a change there regroups the page.
 */
import { ChevronRight, Pin, PinOff } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { RESOURCE_TYPES } from "#protocol/api/resource.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { PageRow, RecentItems } from "#src/resources/itemShortlist.tsx";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { Age } from "#src/ui/age.tsx";
import { Button } from "#src/ui/button.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { Keys } from "#src/ui/keys.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { toast } from "#src/ui/toast.tsx";
import { currentItem, iconOf, labelOf } from "../canvas/tabLook.tsx";
import {
  type SpaceAppEntry,
  type SpaceAppGroup,
  useSpaceAppEntries,
  useSpaceAppGroups,
} from "./appEntries.tsx";
import { HOME_TYPE, inPlaceOfHome } from "./homeTabs.ts";
import { usePinnedApps } from "./usePinnedApps.ts";

interface HomePageProps {
  context: TabContext;
  isInSight: boolean;
}

const MOST_RECENT = 8;
const MOST_CLOSED = 3;
/**
 * One day in milliseconds: 24 × 60 × 60 × 1,000. Something closed exactly a day ago no longer
 * counts as recent.
 */
const RECENT_MS = 86_400_000;
const isRecent = (time: number) => Date.now() - time < RECENT_MS;

/** What the person had open last, what can be begun beside a task, and behind a press what else there is. */
export function HomePage({ context, isInSight }: HomePageProps) {
  const { t } = useTranslation("context");
  const entries = useSpaceAppEntries(context);
  const groups = useSpaceAppGroups(entries, context);
  // These two groups show at once; the others wait behind the button, which is not drawn when
  // there are none.
  const isFirst = ({ id }: SpaceAppGroup) => id === "pinned" || id === "start";
  const others = groups.filter((group) => !isFirst(group));
  const [isWhole, setWhole] = useState(false);
  // Holds both the entry and the point where its menu opens; null means that it is closed.
  const [menu, setMenu] = useState<{ entry: SpaceAppEntry; x: number; y: number } | null>(null);
  const page = useRef<HTMLDivElement>(null);
  // Looks only once, after mounting. If the focus is anywhere else it stays there, so a page that
  // appears by other means does not take the keyboard away.
  useEffect(() => {
    // whoever pressed "+" goes on by the keyboard here
    if (document.activeElement?.matches("[data-new-tab]"))
      page.current?.querySelector<HTMLElement>("[data-app-entry]")?.focus();
  }, []);
  // The begin group has no visible heading because the button above it carries the same words. Its
  // label still names the section for screen readers.
  const draw = (group: SpaceAppGroup) => (
    <Section key={group.id} label={group.label} heading={group.id === "begin" ? null : group.label}>
      <div className="grid grid-cols-2 gap-x-2">
        {group.entries.map((entry) => (
          <AppButton
            key={entry.id}
            entry={entry}
            onOpen={() => void inPlaceOfHome(context, entry.open)}
            onMenu={(x, y) => setMenu({ entry, x, y })}
          />
        ))}
      </div>
    </Section>
  );
  // Key presses bubble up to this element, so one handler moves the focus among whatever carries
  // data-app-entry. The button that unfolds the rest carries it too and so is part of the same
  // round.
  return (
    <div
      ref={page}
      role="presentation"
      onKeyDown={(event) => moveFocusByArrows(event, "[data-app-entry]")}
      className="@container min-h-0 flex-1 overflow-y-auto"
    >
      <div className="mx-auto flex max-w-160 flex-col gap-5 px-4 pt-6 pb-20">
        <Recent context={context} isInSight={isInSight} />
        {groups.filter(isFirst).map(draw)}
        {others.length > 0 && (
          <Button
            variant="quiet"
            data-app-entry=""
            aria-expanded={isWhole}
            icon={<ChevronRight size={16} className={isWhole ? "rotate-90" : undefined} />}
            onClick={() => setWhole(!isWhole)}
            className="-my-2 self-start px-2 text-muted"
          >
            {t("desktop.sidebar.moreApps", "更多")}
          </Button>
        )}
        {isWhole && others.map(draw)}
      </div>
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <PinEntry id={menu.entry.id} entries={entries} />}
      </ContextMenu>
    </div>
  );
}

interface SectionProps {
  label: string;
  /** The section's heading; nothing where what is above names it already. */
  heading?: string | null;
  children: ReactNode;
}

/**
 * The default applies only when heading is left out. An explicit null is kept and hides the
 * heading.
 */
function Section({ label, heading = label, children }: SectionProps) {
  return (
    <section aria-label={label}>
      {heading && <h2 className="mb-1 px-2 text-xs font-semibold text-muted">{heading}</h2>}
      {children}
    </section>
  );
}

interface AppButtonProps {
  entry: SpaceAppEntry;
  onOpen: () => void;
  /**
   * Takes a point in the viewport, as the mouse event and the button's rectangle both give it.
   */
  onMenu: (x: number, y: number) => void;
}

function AppButton({ entry: { label, icon, keys }, onOpen, onMenu }: AppButtonProps) {
  return (
    <button
      type="button"
      data-app-entry=""
      title={label}
      onClick={onOpen}
      onContextMenu={(event) => {
        // Keeps the browser's own menu from opening over this one.
        event.preventDefault();
        const { left, bottom } = event.currentTarget.getBoundingClientRect();
        // A menu opened by the keyboard can report the point 0, 0, which would put it in the
        // corner of the window. It then opens at the button's lower left: for a left of 40 and a
        // bottom of 200, at 40, 200. A pointer at 0, 190 is still taken as it is, since both must
        // be zero.
        const isByKey = event.clientX === 0 && event.clientY === 0;
        onMenu(isByKey ? left : event.clientX, isByKey ? bottom : event.clientY);
      }}
      className="flex h-7 min-w-0 items-center gap-2 rounded-control px-2 text-left hover:bg-hover focus-visible:outline-2 focus-visible:outline-ring"
    >
      <span aria-hidden className="flex shrink-0 text-muted [&_svg]:size-4">
        {icon}
      </span>
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {keys && (
        <span aria-hidden className="hidden text-xs text-faint @sm:inline">
          <Keys>{keys}</Keys>
        </span>
      )}
    </button>
  );
}

function PinEntry({ id, entries }: { id: string; entries: readonly SpaceAppEntry[] }) {
  const { t } = useTranslation("context");
  const { pinnedAppIds, pinApp, unpinApp } = usePinnedApps();
  const isPinned = pinnedAppIds.includes(id);
  const pin = () => {
    // Pinning may push out another pin, whose id comes back. The message needs its label, so it
    // appears only if that id is still among the entries.
    const droppedId = pinApp(id);
    const dropped = entries.find((entry) => entry.id === droppedId);
    if (dropped)
      toast.info(t("desktop.pinDropped", "置顶已满，「{{name}}」已取消置顶", { name: dropped.label }));
  };
  return (
    <ContextMenuEntries
      entries={[
        isPinned
          ? { label: t("library.unpin", "取消置顶"), icon: <PinOff />, onSelect: () => unpinApp(id) }
          : { label: t("library.pin", "置顶"), icon: <Pin />, onSelect: pin },
      ]}
    />
  );
}

/**
 * Types left out of the closed tabs: reopening a home tab from the home page would lead nowhere
 * new, and resources come from RecentItems.
 */
const WITHOUT: ReadonlySet<string> = new Set([HOME_TYPE, ...RESOURCE_TYPES]);

/** What was closed beside this task, and what the person has looked at anywhere. */
function Recent({ context, isInSight }: HomePageProps) {
  const { t } = useTranslation("context");
  const { spaceId, tabScopeKey } = context;
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const { closed } = useTabScope(tabScopeKey);
  const reopen = (tabKey: string) => useSpaceContextTabsStore.getState().reopenClosedTab(tabScopeKey, tabKey);
  // Stands after the hooks, so that their number is the same on each render whether or not an
  // organisation is known.
  if (!organizationId) return null;
  // resources are among what was looked at
  const tabs = closed
    .filter(({ type, closedAt }) => !WITHOUT.has(type) && isRecent(closedAt))
    .toReversed()
    .slice(0, MOST_CLOSED);
  // Closed tabs and looked-at items share eight rows. With five suitable tabs closed in the last
  // day, the last three in the list are taken, latest position first, and five rows are left for
  // items; with none closed, all eight go to items. If both turn out empty, the section is not
  // drawn, heading included.
  return (
    <RecentItems
      place={{ organizationId, spaceId, tabScopeKey }}
      isInSight={isInSight}
      most={MOST_RECENT - tabs.length}
      onOpen={(open) => void inPlaceOfHome(context, open)}
    >
      {(rows) =>
        (tabs.length > 0 || rows.length > 0) && (
          <Section label={t("desktop.group.recent", "最近")}>
            {tabs.map((tab) => (
              <PageRow
                key={tab.tabKey}
                label={labelOf(currentItem(tab, context))}
                leading={iconOf(tab)}
                trailing={<Age time={new Date(tab.closedAt).toISOString()} />}
                onClick={() => void inPlaceOfHome(context, () => reopen(tab.tabKey))}
              />
            ))}
            {rows}
          </Section>
        )
      }
    </RecentItems>
  );
}
