/*
 * Lays out a window that holds the messages page under a slim header. The page alone sits inside
 * the error boundary, so the header and the menus, dialogs and panels after it are not part of
 * what the boundary replaces. Those hosts are mounted here once for the whole frame, next to the
 * page and not within it.
 */
import { useTranslation } from "react-i18next";
import { ConnectionStatusIndicator } from "#src/accounts/connectionIndicator.tsx";
import { useConnectionRecovery } from "#src/accounts/connectionRecovery.ts";
import { useSleepRecovery } from "#src/accounts/sleepRecovery.ts";
import { ResourceLightbox } from "#src/files/resourceLightbox.tsx";
import { SendToHost } from "#src/im/sendToHost.tsx";
import { usePresenceHeartbeat } from "#src/realtime/presence.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { UploadFloatPanel } from "#src/ui/uploadPanel.tsx";
import MessagesPage from "../messages/messagesPage.tsx";
import { startRoomsOnceSignedIn } from "../startRooms.ts";
import { DirtyExitConfirmHost } from "./dirtyExitConfirmHost.tsx";
import { ResourceLinkContextMenu } from "./resourceLinkContextMenu.tsx";
import { PictureMenu } from "./pictureMenu.tsx";
import { SidebarToggleButton } from "./sidebarToggleButton.tsx";

// Runs when the module is first loaded, not when the frame is mounted, so drawing the frame anew
// or mounting it again doesn't start the rooms a second time.
startRoomsOnceSignedIn();

/** A window of conversations alone, beside one's other work. */
export default function MessagesFrame() {
  const { t } = useTranslation("sidebar");
  useConnectionRecovery();
  useSleepRecovery();
  usePresenceHeartbeat({ enabled: true });
  return (
    <div className="flex h-full flex-col">
      <header className="flex h-(--bar-height) shrink-0 items-center gap-2 px-3 select-none">
        <SidebarToggleButton />
        <h1 className="flex-1 truncate font-semibold">{t("rail.domains.messages", "消息")}</h1>
        <ConnectionStatusIndicator />
      </header>
      <div className="relative flex min-h-0 flex-1 overflow-clip">
        <ErrorBoundary variant="region">
          <LateParts>
            <MessagesPage isInSight />
          </LateParts>
        </ErrorBoundary>
      </div>
      <ResourceLinkContextMenu />
      <PictureMenu />
      <ResourceLightbox />
      <UploadFloatPanel isAboveField />
      <SendToHost />
      <DirtyExitConfirmHost />
    </div>
  );
}
