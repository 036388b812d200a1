/*
 * Draws a sent attachment inside its file menu, as a picture or as a card with name and size. Both
 * get the same availability, looked up once for the message, and a press on either opens the
 * preview. A picture turns into a card when the file is gone or can't be drawn, so the card has to
 * work for pictures too.
 */
import { ImageOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { formatFileSize } from "#src/services/fileSize.ts";
import { cx } from "#src/ui/className.ts";
import type { IMMessage } from "../model/messages.ts";
import {
  type AttachmentAvailability,
  useAttachmentAvailabilityStore,
  useAvailability,
} from "./availability.ts";
import { FileMenu } from "./fileMenu.tsx";
import { openIMAttachmentPreview } from "./openAttachment.ts";
import { pictureSize } from "./pictureSize.ts";

/** A picture or file that somebody has sent. A press shows it, pictures with the others around them. */
export function IMAttachment({ message }: { message: IMMessage }) {
  const availability = useAvailability(message);
  // Whatever isn't an image gets the card.
  const Sent = message.message_type === MESSAGE_TYPE.IMAGE ? SentPicture : IMFileCard;
  return (
    <FileMenu message={message} className="flex max-w-full">
      <Sent message={message} availability={availability} />
    </FileMenu>
  );
}

interface SentProps {
  message: IMMessage;
  availability: AttachmentAvailability | undefined;
}

/** How often a picture is tried, with a fresh address, too. */
const MOST_TRIES = 2;

function SentPicture({ message, availability }: SentProps) {
  const { t } = useTranslation("kivchat");
  // Serves as the count of failed tries and as the key of the image below.
  const [failures, setFailures] = useState(0);
  const name = message.metadata.file_name;
  // Without an address the button stays as an empty, disabled box of the final size.
  const url = availability?.downloadUrl;
  // one that is too large to be drawn can still be saved
  if (availability?.status === "unavailable" || failures >= MOST_TRIES)
    return <IMFileCard message={message} availability={availability} />;
  // The size comes from the metadata, before anything has loaded, so the messages around don't
  // jump when the picture appears.
  const { width, height } = pictureSize(message.metadata);
  return (
    <button
      type="button"
      aria-label={name || t("replyThread.openImage", "打开图片")}
      disabled={!url}
      onClick={() => openIMAttachmentPreview(message)}
      style={{ width, aspectRatio: `${width} / ${height}` }}
      className="block max-w-full overflow-hidden rounded-card bg-sunken"
    >
      {url && (
        <img
          key={failures}
          src={url}
          alt=""
          loading="lazy"
          draggable={false}
          onError={() => {
            // The new key mounts a new image element, so the picture is tried again even if the
            // address stays the same. The first error makes the count 1 and leads to a second try;
            // the next makes it 2, and the card takes over.
            setFailures(failures + 1);
            // Asks for the availability anew, since the address may be what failed.
            useAttachmentAvailabilityStore.getState().checkAgain(message);
          }}
          // of some nobody knows the shape before they are drawn, as of an SVG
          className={cx(
            "size-full dark:brightness-88",
            message.metadata.image_width ? "object-cover" : "object-contain",
          )}
        />
      )}
    </button>
  );
}

function IMFileCard({ message, availability }: SentProps) {
  const { t } = useTranslation("kivchat");
  const { file_name = "", file_size: size = 0 } = message.metadata;
  // Only a definite "unavailable" counts: while the answer is still awaited, the card looks usual
  // and can be pressed.
  const isGone = availability?.status === "unavailable";
  // The default above covers a missing name only; this covers an empty one as well.
  const name = file_name || t("unknown", "未知文件");
  // Without a file id there is nothing to open, though the card doesn't look gone. A size of 0 or
  // none leaves the second line empty.
  return (
    <button
      type="button"
      disabled={isGone || !message.metadata.file_id}
      onClick={() => openIMAttachmentPreview(message)}
      className={cx(
        "grid max-w-full grid-cols-[16px_minmax(0,auto)] gap-x-2 rounded-card border border-line bg-surface px-3 py-2 text-left",
        isGone ? "text-muted" : "enabled:hover:bg-hover",
      )}
    >
      <span className="mt-0.5 text-muted">{isGone ? <ImageOff size={16} /> : <FileIcon name={name} />}</span>
      <span className="truncate" title={name}>
        {name}
      </span>
      <span className="col-start-2 text-xs text-faint">
        {isGone ? t("fileUnavailable", "文件不可用") : size > 0 && formatFileSize(size)}
      </span>
    </button>
  );
}
