import { create } from "zustand";
import type { MessageCard } from "#protocol/api/im.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { AccessQuestion } from "#src/sharing/offerAccess.tsx";
import type { SharedResource } from "#src/sharing/shareDialogHost.tsx";
import { resourceCard } from "./model/cards.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";

export interface CardToSend {
  organizationId: string;
  title: string;
  /** The card to send; nothing for what conversations have no card for. */
  card: MessageCard | undefined;
  /** Makes the file to send; each conversation gets one of its own. */
  file?: () => Promise<File>;
}

const SendToDialog = late(async () => ({
  default: (await import("./sendTo/sendToDialog.tsx")).SendToIMDialog,
}));

const useSendTo = create<{ sent: CardToSend | null }>()(() => ({ sent: null }));

registerStoreReset("im-send-to", useSendTo);

/** Asks to whom something shall go, and sends it there. */
export const openSendTo = (sent: CardToSend): void => useSendTo.setState({ sent });

export const openSendResourceTo = ({
  organizationId,
  resourceType,
  resourceId,
  resourceTitle,
}: Omit<SharedResource, "canManage">): void =>
  openSendTo({
    organizationId,
    title: resourceTitle,
    card: resourceCard(resourceType, resourceId, resourceTitle),
  });

/** Whether a thing can be sent: conversations have cards for these types. */
export const canBeSent = (type: ResourceType): boolean => type === "kivdoc" || type === "kivdata";

/** Stands in the window's frame, since lists and panes open it alike. */
export function SendToHost() {
  const { sent } = useSendTo();
  const shown = useLastGiven(sent);
  return (
    <>
      {shown && (
        <LateParts>
          <SendToDialog
            key={JSON.stringify(shown.card)}
            sent={shown}
            isOpen={sent !== null}
            onClose={() => useSendTo.setState({ sent: null })}
          />
        </LateParts>
      )}
      <AccessQuestion />
    </>
  );
}
