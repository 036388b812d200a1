/*
 * Handles a comment's pictures from choosing to viewing. Files from the button or the field go to
 * the hook's `add`, which uploads them side by side and shows each from a local address meanwhile.
 * A finished upload is handed to the caller, who owns the list of attached images; the hook only
 * knows those still under way.
 */
import { ImageIcon, X } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CommentAttachment } from "#protocol/api/comment.ts";
import { failureText } from "#src/services/failureText.ts";
import { newId } from "#protocol/ids.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { CommentFiles } from "../commentFiles.ts";

/**
 * Counts attached pictures and those still uploading together.
 */
const MAX_COMMENT_IMAGES = 9;

interface CommentImagesOptions {
  files: CommentFiles | undefined;
  /** How many the comment has. */
  count: number;
  /**
   * Called once for each picture as its upload ends, so in order of finishing and not of choosing.
   */
  onUploaded: (image: CommentAttachment) => void;
  onFailed: (reason: string) => void;
}

/** The pictures on their way into a comment. */
export function useCommentImages({ files, count, onUploaded, onFailed }: CommentImagesOptions) {
  const { t } = useTranslation("record");
  const [uploading, setUploading] = useState<readonly { id: string; url: string }[]>([]);
  const add = (chosen: readonly File[]) => {
    const images = chosen.filter(({ type }) => type.startsWith("image/"));
    // With 5 attached and 2 uploading there is room for 2: of 3 chosen, the first 2 are sent and
    // the limit is reported.
    const room = MAX_COMMENT_IMAGES - count - uploading.length;
    if (images.length > room)
      onFailed(t("comments.tooManyImages", "最多添加 {{count}} 张图片", { count: MAX_COMMENT_IMAGES }));
    // A negative room must become 0, because `slice(0, -1)` would send all but the last.
    for (const image of images.slice(0, Math.max(room, 0))) void send(image);
  };
  const send = async (image: File) => {
    // The id tells uploads apart, even when the same file is sent twice.
    const one = { id: newId(), url: URL.createObjectURL(image) };
    setUploading((all) => [...all, one]);
    try {
      // `files` is there, as `add` is handed out only with it.
      onUploaded(await files!.upload(image));
    } catch (error) {
      onFailed(failureText(error, t("comments.imageFailed", "图片上传失败")));
    }
    // Runs after failures too. The preview leaves the list along with its address, which must be
    // revoked or the browser keeps the file in memory.
    setUploading((all) => all.filter(({ id }) => id !== one.id));
    URL.revokeObjectURL(one.url);
  };
  // `add` is undefined where a place takes no files, and the composer then leaves out its image
  // button.
  return { uploading, add: files && add };
}

/** Has the person choose pictures. */
export function ImageButton({ onChoose }: { onChoose: (images: readonly File[]) => void }) {
  const { t } = useTranslation("record");
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton label={t("comments.addImage", "添加图片")} onClick={() => input.current!.click()}>
        <ImageIcon size={16} />
      </IconButton>
      <input
        ref={input}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ target }) => {
          // Copied into an array first, since clearing the value below empties the input's own
          // list.
          onChoose([...(target.files ?? [])]);
          // the same one can be chosen again
          target.value = "";
        }}
      />
    </>
  );
}

interface ChosenImagesProps {
  files: CommentFiles | undefined;
  images: readonly CommentAttachment[];
  uploading: readonly { id: string; url: string }[];
  onRemove: (fileId: string) => void;
}

/** The pictures that go with the comment that is being written. */
export function ChosenImages({ files, images, uploading, onRemove }: ChosenImagesProps) {
  const { t } = useTranslation("record");
  // Avoids an empty padded row in the composer.
  if (images.length + uploading.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-1.5 px-3 pb-2">
      {images.map((image) => (
        <span key={image.file_id} className="relative">
          <img src={files?.addressOf(image)} alt={image.metadata.file_name ?? ""} className={THUMBNAIL} />
          <IconButton
            size="small"
            label={t("comments.removeImage", "移除图片")}
            onClick={() => onRemove(image.file_id)}
            className="absolute -top-1.5 -right-1.5 bg-raised shadow-raised"
          >
            <X size={12} />
          </IconButton>
        </span>
      ))}
      {uploading.map(({ id, url }) => (
        <span key={id} className="relative flex">
          <img src={url} alt="" className={`${THUMBNAIL} opacity-50`} />
          <Spinner size={16} className="absolute inset-0 m-auto" />
        </span>
      ))}
    </div>
  );
}

interface CommentAttachmentsProps {
  attachments: readonly CommentAttachment[];
  files: CommentFiles | undefined;
}

/** What goes with a comment, to look at. */
export function CommentAttachments({ attachments, files }: CommentAttachmentsProps) {
  // Without `files` there is neither an address to draw from nor a way to open anything.
  if (!files || attachments.length === 0) return null;
  return (
    <div className="mt-1 flex flex-wrap gap-1.5">
      {attachments.map((attachment) => {
        const { file_id, type, metadata } = attachment;
        // `||` also replaces an empty name, which would leave the button without a label.
        const name = metadata.file_name || "attachment";
        return (
          <button
            key={file_id}
            type="button"
            onClick={() => files.open(attachment, attachments)}
            className="max-w-full truncate rounded-card underline decoration-mark"
          >
            {type === "image" ? (
              <img src={files.addressOf(attachment)} alt={name} loading="lazy" className={THUMBNAIL} />
            ) : (
              name
            )}
          </button>
        );
      })}
    </div>
  );
}

const THUMBNAIL = "size-16 rounded-card border border-line object-cover dark:brightness-[0.88]";
