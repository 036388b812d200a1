import { type MessageToSend, useIMStore } from "../useIMStore.ts";

/**
 * Sends a message for dialogs that send into other conversations: answers whether it is there, or goes by itself once
 * the connection is back. One that was refused leaves nothing behind that could be sent beside the next try.
 */
export async function sendOnce(message: MessageToSend & { clientRequestId: string }): Promise<boolean> {
  const { sendMessage, discardFailedMessage } = useIMStore.getState();
  if (await sendMessage(message)) return true;
  const refused = useIMStore
    .getState()
    .pending[message.convId]?.find(
      ({ metadata, _failed }) => metadata.message_ref === message.clientRequestId && _failed,
    );
  if (refused) discardFailedMessage(refused);
  return !refused;
}
