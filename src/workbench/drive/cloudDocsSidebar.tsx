/*
 * Lays out the column beside Drive: a switch between views, the chosen view, and the dock of open
 * tabs. The view comes from the stored preferences and decides between the full tree, which also
 * has the menu for creating, and a shortlist for the other views. The active key of the place's
 * tab scope goes to whichever is drawn, so both can mark what is open.
 */
import { useTranslation } from "react-i18next";
import { CloudDocsCreateMenu } from "#src/resources/createMenu.tsx";
import { ItemShortlist } from "#src/resources/itemShortlist.tsx";
import { KnowledgeTree } from "#src/resources/knowledgeTree.tsx";
import type { LibraryPlace } from "#src/resources/place.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { DRIVE_VIEWS, useSpaceViewPrefsStore } from "#src/shell/useSpaceViewPrefsStore.ts";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { SidebarHeading } from "#src/ui/sidebarRow.tsx";
import { SidebarColumn } from "../layout/sidebarColumn.tsx";
import { CloudDocsOpenTabsDock } from "./cloudDocsOpenTabsDock.tsx";

/** The person's documents as a tree, or what was open lately, or what others share; below it what is open now. */
export function CloudDocsSidebar({ place, isInSight }: { place: LibraryPlace; isInSight: boolean }) {
  const { t } = useTranslation(["sidebar", "context"]);
  const { activeKey } = useTabScope(place.tabScopeKey);
  const { driveView: view, setDriveView } = useSpaceViewPrefsStore();
  // Looked up by the values in DRIVE_VIEWS, so a view added there needs its label here too.
  const labels = {
    all: t("cloudDocs.views.all", "全部"),
    recent: t("cloudDocs.views.recent", "最近"),
    shared: t("cloudDocs.views.shared", "共享"),
  };
  // The keys on the tree and the shortlist make React mount them anew for another organisation or
  // another view. Without them, state such as what was loaded or unfolded could carry over from
  // the one before.
  return (
    <SidebarColumn>
      <div className="px-2 pt-1">
        <SegmentedControl
          aria-label={t("cloudDocs.browse.label", "云文档浏览")}
          value={view}
          onValueChange={setDriveView}
          options={DRIVE_VIEWS.map((value) => ({ value, label: labels[value] }))}
          className="w-full! *:flex-1"
        />
      </div>
      <div className="flex min-h-0 flex-1 flex-col">
        {view === "all" ? (
          <>
            <div className="px-2">
              <SidebarHeading actions={<CloudDocsCreateMenu place={place} />}>
                {t("context:library.tree", "文档和表格")}
              </SidebarHeading>
            </div>
            <KnowledgeTree
              key={place.organizationId}
              place={place}
              activeKey={activeKey}
              isInSight={isInSight}
            />
          </>
        ) : (
          <div className="flex min-h-0 flex-1 flex-col pt-2">
            <ItemShortlist key={view} place={place} view={view} activeKey={activeKey} isInSight={isInSight} />
          </div>
        )}
      </div>
      <CloudDocsOpenTabsDock tabScopeKey={place.tabScopeKey} />
    </SidebarColumn>
  );
}
