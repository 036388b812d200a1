/*
 * Shows a count of the resources that can't be saved, with a menu that leads to each of them. The
 * list comes from a hook, so the button appears and goes with it. A chosen entry is opened by its
 * type: files through the local file opener, everything else as if it had been found by the
 * search.
 */
import { TriangleAlert } from "lucide-react";
import { useTranslation } from "react-i18next";
import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { type UnsavedResource, useUnsaveableResources } from "#src/shell/unsavedResources.ts";
import { resolveActiveSpaceTarget } from "#src/spaces/activeSpace.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { navigateToSearchResult } from "../palette/openHit.ts";

/** Says that something can't be saved, wherever it is open; there only as long as that is so. Its list leads there. */
export function ResourceMonitorIndicator() {
  const { t } = useTranslation("monitor");
  const unsaveable = useUnsaveableResources();
  if (unsaveable.length === 0) return null;
  // An entry is named by its title, or else by its type's display label, or else by its id, so
  // that it has a name even when no handler is registered for the type.
  return (
    <Menu>
      <MenuTrigger>
        <Button
          size="small"
          icon={<TriangleAlert size={14} aria-hidden className="text-warning-mark" />}
          title={t("resourceMonitor.unsaveableHint", "这些内容暂时无法保存，请先不要关闭窗口")}
        >
          {t("resourceMonitor.unsaveable", "无法保存：{{count}}", { count: unsaveable.length })}
        </Button>
      </MenuTrigger>
      <MenuContent align="end" className="max-w-96">
        <MenuEntries
          entries={unsaveable.map((resource) => ({
            label: resource.title || (contextRegistry.getHandler(resource.type)?.displayLabel ?? resource.id),
            suffix: (
              <span className="text-faint">{contextRegistry.getHandler(resource.type)?.displayLabel}</span>
            ),
            onSelect: () => void open(resource),
          }))}
        />
      </MenuContent>
    </Menu>
  );
}

/**
 * A file without a space opens in the active one. Anything else is dressed up as a search result
 * whose own type is always resource, with the real type in the metadata: kivdoc d1 becomes a
 * resource d1 with item_type kivdoc.
 */
const open = ({ type, id, title, spaceId }: UnsavedResource): Promise<unknown> =>
  type === "file"
    ? openLocalFileInSpace(spaceId ?? resolveActiveSpaceTarget().spaceId, id)
    : navigateToSearchResult({
        type: "resource",
        id,
        title,
        space_id: spaceId,
        metadata: { item_type: type },
      });
