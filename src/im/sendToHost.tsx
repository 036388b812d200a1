import { create } from "zustand";
import type { ResourceType } from "#protocol/api/resource.ts";
import type { SharedResource } from "#src/sharing/shareDialogHost.tsx";
import { AccessQuestion } from "./pickers/accessQuestion.tsx";
import { registerStoreReset } from "#src/services/resets.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";

export type ResourceToSend = Omit<SharedResource, "canManage">;

const SendToDialog = late(async () => ({
  default: (await import("./sendTo/sendToDialog.tsx")).SendResourceToIMDialog,
}));

const useSendTo = create<{ resource: ResourceToSend | null }>()(() => ({ resource: null }));

registerStoreReset("im-send-to", useSendTo);

/** Asks to whom, and sends it there. */
export const openSendTo = (resource: ResourceToSend): void => useSendTo.setState({ resource });

/** Conversations have cards for these. */
export const canBeSent = (type: ResourceType): boolean => type === "kivdoc" || type === "kivdata";

/** Stands in the window's frame, since lists and panes open it alike. */
export function SendToHost() {
  const { resource } = useSendTo();
  const shown = useLastGiven(resource);
  return (
    <>
      {shown && (
        <LateParts>
          <SendToDialog
            key={`${shown.resourceType}/${shown.resourceId}`}
            resource={shown}
            isOpen={resource !== null}
            onClose={() => useSendTo.setState({ resource: null })}
          />
        </LateParts>
      )}
      <AccessQuestion />
    </>
  );
}
