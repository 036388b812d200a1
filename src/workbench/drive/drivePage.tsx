/*
 * Puts the Drive of the current organisation on the screen: the sidebar on one side, and a canvas
 * with the library as its home on the other. One tab scope, derived from the organisation, ties
 * them together, so a tab chosen in the sidebar is what the canvas shows. A null active key means
 * that the library itself is showing.
 */
import { Cloud } from "lucide-react";
import { Activity, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Library } from "#src/resources/library.tsx";
import type { LibraryPlace } from "#src/resources/place.ts";
import { splitKeys } from "#src/shell/splits.ts";
import { splitOf, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { cx } from "#src/ui/className.ts";
import { CanvasSheet } from "../canvas/canvasSheet.tsx";
import { useTabKeys } from "../canvas/useTabKeys.tsx";
import { Stage } from "../layout/stage.tsx";
import { useRoomForEditor, wideKindOf } from "../layout/useRoomForEditor.ts";
import { SHEET } from "../tasks/sheets.tsx";
import { CloudDocsSidebar } from "./cloudDocsSidebar.tsx";
import { driveScopeKey } from "#src/resources/driveScope.ts";

/** Everything that the person, and agents for them, have made in this organisation. */
export default function DrivePage({ isInSight }: { isInSight: boolean }) {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  // Stopping here lets Drive run its hooks with an organisation that is known to be set.
  if (!organizationId) return null;
  return <Drive organizationId={organizationId} isInSight={isInSight} />;
}

function Drive({ organizationId, isInSight }: { organizationId: string; isInSight: boolean }) {
  const { t } = useTranslation("sidebar");
  const tabScopeKey = driveScopeKey(organizationId);
  // The same object is kept until the organisation changes, so that children which compare it by
  // identity see no change on other renders.
  const place = useMemo(
    (): LibraryPlace => ({ organizationId, spaceId: null, tabScopeKey }),
    [organizationId, tabScopeKey],
  );
  const scope = useTabScope(tabScopeKey);
  const { activeKey } = scope;
  const split = activeKey === null ? undefined : splitOf(scope, activeKey);
  // What shows is judged by both halves of a split or by the single active tab, while isOpen looks
  // at the whole order, so a wide tab in the background counts there too. Out of sight, neither
  // asks for room.
  useRoomForEditor(tabScopeKey, {
    isInSight,
    shown: isInSight ? wideKindOf(split ? splitKeys(split) : [activeKey ?? ""]) : undefined,
    isOpen: isInSight && wideKindOf(scope.order) !== undefined,
  });
  useTabKeys({ spaceId: null, tabScopeKey }, { isActive: isInSight, isInSight, hasHome: true });
  const name = t("rail.domains.cloud-docs", "云文档");
  return (
    <>
      <Activity mode={isInSight ? "visible" : "hidden"}>
        <CloudDocsSidebar place={place} isInSight={isInSight} />
      </Activity>
      <Stage isInSight={isInSight}>
        <section className={cx(SHEET, "flex-1")}>
          <CanvasSheet
            spaceId={null}
            tabScopeKey={tabScopeKey}
            isInSight={isInSight}
            home={{
              label: name,
              icon: <Cloud aria-hidden />,
              content: <Library place={place} name={name} isInSight={isInSight && activeKey === null} />,
            }}
          />
        </section>
      </Stage>
    </>
  );
}
