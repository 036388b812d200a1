/*
 * Chooses what a home tab shows from its app id: the page to begin from, the folder pane, or the
 * library narrowed to one kind of resource.
 */
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Library } from "#src/resources/library.tsx";
import type { PaneContext } from "#src/shell/contextRegistry.ts";
import { appHomeLook, FOLDERS } from "./appHomes.tsx";
import { HomePage } from "./homePage.tsx";
import { HOME } from "./homeTabs.ts";
import { KivFolderHomePane } from "./kivFolderHomePane.tsx";

/** Where to begin beside a task, or all that its workspace has of one kind. */
export function DesktopHomePane({ appId, context }: { appId: string; context: PaneContext }) {
  const { i18n } = useTranslation();
  const { spaceId, tabScopeKey, isVisible } = context;
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  if (appId === HOME) return <HomePage context={{ spaceId, tabScopeKey }} isInSight={isVisible} />;
  if (appId === FOLDERS) return <KivFolderHomePane context={{ spaceId, tabScopeKey }} />;
  // Only the library below needs an organisation, so the two panes above are chosen before this
  // check.
  if (!organizationId) return null;
  // An unknown app id gets the cloud entry, which has no type, so the library is not narrowed.
  const { label, type } = appHomeLook(appId);
  return (
    <Library
      place={{ organizationId, spaceId, tabScopeKey }}
      name={i18n.t(label)}
      type={type}
      isInSight={isVisible}
    />
  );
}
DesktopHomePane.displayName = "DesktopHomePane";
