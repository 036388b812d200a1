import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";
import type { SharedResource } from "./dialog/shareDialog.tsx";

export type { SharedResource };

const ShareDialog = late(async () => ({ default: (await import("./dialog/shareDialog.tsx")).ShareDialog }));

const useShareDialogStore = create<{ resource: SharedResource | null }>()(() => ({ resource: null }));

registerStoreReset("share-dialog", useShareDialogStore);

/** Shows who may see a document, table, deck or file; managers change it there. */
export const openShareDialog = (resource: SharedResource): void => useShareDialogStore.setState({ resource });

/** How something reaches people as a message. */
export interface ResourceSender {
  canSend(type: SharedResource["resourceType"]): boolean;
  send(resource: SharedResource): void;
}

let sender: ResourceSender | undefined;

/** Registers how resources are sent to people; done by the conversations between them. */
export function registerResourceSender(owned: ResourceSender): void {
  sender = owned;
}

/** Stands in the window's frame, since lists and panes open it alike. */
export function ShareDialogHost() {
  const { resource } = useShareDialogStore();
  const shown = useLastGiven(resource);
  if (!shown) return null;
  return (
    <LateParts>
      <ShareDialog
        {...shown}
        key={`${shown.resourceType}/${shown.resourceId}`}
        open={resource !== null}
        sender={sender}
        onOpenChange={(open) => !open && useShareDialogStore.setState({ resource: null })}
      />
    </LateParts>
  );
}
