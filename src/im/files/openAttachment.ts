/*
 * Opens a message's picture or file in the lightbox. The clicked message and the list around it
 * become a gallery and the index to start at, and each message in it is then turned into a
 * lightbox resource. The order of the list is the order of the gallery.
 */
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import {
  type LightboxResource,
  resourceFromAttachment,
  useResourceLightboxStore,
} from "#src/files/useResourceLightboxStore.ts";
import { getIMMessageKey, type IMMessage, isSameIMMessage } from "../model/messages.ts";
import { useIMStore } from "../useIMStore.ts";
import { useAttachmentAvailabilityStore } from "./availability.ts";

const NONE: readonly IMMessage[] = [];

/** A picture shows among the others around it: without a list, those of the conversation that the window holds. */
export function openIMAttachmentPreview(message: IMMessage, around?: readonly IMMessage[]): void {
  const others = around ?? useIMStore.getState().messages[message.conversation_id] ?? NONE;
  const { messages, clickedIndex } = buildIMImageGallery(others, message);
  useResourceLightboxStore.getState().open(messages.map(resourceOf), clickedIndex);
}

/** Files stand alone. A picture that isn't in the list comes last. */
function buildIMImageGallery(
  around: readonly IMMessage[],
  clicked: IMMessage,
): { messages: readonly IMMessage[]; clickedIndex: number } {
  if (!isPicture(clicked)) return { messages: [clicked], clickedIndex: 0 };
  const { statuses } = useAttachmentAvailabilityStore.getState();
  // The clicked picture stays whatever its status, so that its index can be found. Others drop out
  // only once they are known to be unavailable; those not checked yet stay.
  const pictures = around.filter(
    (message) =>
      isSameIMMessage(message, clicked) ||
      (isPicture(message) && statuses[getIMMessageKey(message)]?.status !== "unavailable"),
  );
  const clickedIndex = pictures.findIndex((message) => isSameIMMessage(message, clicked));
  // findIndex gives -1 for a picture outside the list. With three others it is appended as the
  // fourth, at index 3, which is the old length.
  return clickedIndex < 0
    ? { messages: [...pictures, clicked], clickedIndex: pictures.length }
    : { messages: pictures, clickedIndex };
}

const isPicture = ({ message_type, metadata, is_deleted }: IMMessage) =>
  message_type === MESSAGE_TYPE.IMAGE && Boolean(metadata.file_id) && !is_deleted;

function resourceOf(message: IMMessage): LightboxResource {
  const {
    file_id,
    file_name: filename = "",
    file_type: mime_type = "",
    file_size: size = 0,
  } = message.metadata;
  const type = message.message_type === MESSAGE_TYPE.IMAGE ? "image" : "file";
  // The other pictures have passed isPicture and so have a file id; the clicked message must bring
  // its own.
  const attachment = { type, filename, mime_type, size, file_id: file_id! } as const;
  // chat.ts looks for a recalled message in the preview by this same key, so both places must
  // build it alike.
  return resourceFromAttachment(attachment, getIMMessageKey(message))!;
}
