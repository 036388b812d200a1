/*
 * Lets somebody choose a picture file, crop it and store it, and hands its address to the owner. A
 * chosen file is checked and decoded into the picture state, which is what makes the crop dialog
 * appear. The dialog returns a PNG that is uploaded; only when the owner has taken the address is
 * the state cleared and the dialog gone. Failures end in a toast and leave the dialog open for
 * another try.
 */
import { type ChangeEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ApiError } from "#src/services/api.ts";
import {
  directUpload,
  type DirectUploadOptions,
  HostUploaderUnavailableError,
} from "#src/services/directUpload.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";
import { CropDialog } from "./avatar/cropDialog.tsx";

const log = createLogger("Avatar");

/**
 * Used for the file input's filter and again in choose, because the filter is only a hint to the
 * browser's file dialog.
 */
const TYPES = ["image/jpeg", "image/png", "image/gif", "image/webp"];
/**
 * The hint and the error text name 5MB in words, so they have to change along with this.
 */
const MAX_BYTES = 5 * 1024 * 1024;

export interface AvatarCropUploaderProps {
  currentAvatar?: string | null;
  disabled?: boolean;
  uploadOptions?: Pick<
    DirectUploadOptions,
    "module" | "folder" | "contextType" | "contextId" | "isPublic"
  > & {
    /**
     * Only for the stored file's name; it is taken out before the other options go to
     * directUpload.
     */
    fileNamePrefix?: string;
  };
  /** Receives the address of the stored picture. */
  onUploadComplete: (url: string) => unknown;
  /**
   * The button for removing shows only if this is given and there is an avatar.
   */
  onRemove?: () => unknown;
  /** Whose picture it is: its initials stand in until there is one. */
  label: string;
  /** What the colour behind the initials hangs on; without it the label. */
  seed?: string;
  hint?: ReactNode;
  cropTitle?: string;
  previewSize?: number;
  previewRounded?: boolean;
  /** What shows in place of the initials. */
  emptyPreview?: ReactNode;
}

/** A picture for a person or an organisation: chosen, cropped to a square and stored. */
export function AvatarCropUploader({
  currentAvatar,
  disabled = false,
  uploadOptions = {},
  onUploadComplete,
  onRemove,
  label,
  seed,
  hint,
  cropTitle,
  previewSize = 64,
  previewRounded = true,
  emptyPreview,
}: AvatarCropUploaderProps) {
  const { t } = useTranslation("space");
  const input = useRef<HTMLInputElement>(null);
  const [picture, setPicture] = useState<HTMLImageElement | null>(null);
  // An object URL keeps its file in memory until it is revoked. The cleanup runs when another
  // picture takes the place of this one, when the dialog closes and on unmount, so the address
  // holds as long as the dialog shows it.
  useEffect(() => () => URL.revokeObjectURL(picture?.src ?? ""), [picture]);

  const choose = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Has to be read before the value is cleared, since clearing it empties the list of files.
    const file = target.files?.[0];
    // so that the same file can be chosen again
    target.value = "";
    if (!file) return;
    if (!TYPES.includes(file.type)) return void toast.error(t("avatar.invalidType", "不支持的图片格式"));
    if (file.size > MAX_BYTES) return void toast.error(t("avatar.fileTooLarge", "图片不能超过 5MB"));
    try {
      // Only a decoded picture gets into the state, because the crop dialog needs its natural size
      // at once.
      setPicture(await decode(file));
    } catch {
      toast.error(t("avatar.decodeFailed", "无法读取图片，请换一张试试"));
    }
  };
  // Catches what the upload throws, so that the crop dialog, which waits for it, can release its
  // buttons.
  const upload = async (avatar: Blob) => {
    const { fileNamePrefix = "avatar", ...options } = uploadOptions;
    try {
      // The name carries the time in milliseconds: "avatar-1000.png" for the moment 1000. The
      // ending fits the PNG that the dialog draws, whatever type was chosen.
      const stored = await directUpload(avatar, `${fileNamePrefix}-${Date.now()}.png`, options);
      // With || an empty cdnUrl also gives way to accessUrl. The owner's work is awaited, so if it
      // rejects, that is shown as a failed upload too.
      await onUploadComplete(stored.cdnUrl || stored.accessUrl);
      setPicture(null);
    } catch (error) {
      log.warn("upload failed:", error);
      // A second toast appears only where showBillingErrorToast returned nothing truthy.
      if (!showBillingErrorToast(error)) toast.error(describeFailure(error));
    }
  };
  // emptyPreview shows only while there is no avatar. The file input is hidden, and the visible
  // button opens it through the ref.
  return (
    <div className="flex items-center gap-4">
      {currentAvatar || !emptyPreview ? (
        <UserAvatar
          name={label}
          seed={seed}
          avatarUrl={currentAvatar}
          size={previewSize}
          decorative
          className={previewRounded ? undefined : "rounded-card"}
        />
      ) : (
        emptyPreview
      )}
      <div className="flex min-w-0 flex-col gap-1.5">
        <div className="flex gap-2">
          <Button size="small" disabled={disabled} onClick={() => input.current?.click()}>
            {currentAvatar ? t("avatar.change", "更换头像") : t("avatar.upload", "上传头像")}
          </Button>
          {currentAvatar && onRemove && (
            <Button size="small" variant="ghost" disabled={disabled} onClick={() => void onRemove()}>
              {t("avatar.remove", "移除头像")}
            </Button>
          )}
        </div>
        <p className="text-sm text-muted">
          {hint ?? t("avatar.hint", "支持 JPG、PNG、GIF、WebP，最大 5MB。GIF 将转为静态图。")}
        </p>
      </div>
      <input
        ref={input}
        type="file"
        accept={TYPES.join()}
        aria-label={t("avatar.upload", "上传头像")}
        hidden
        onChange={(event) => void choose(event)}
      />
      {picture && (
        <CropDialog
          picture={picture}
          title={cropTitle ?? t("avatar.cropTitle", "裁剪头像")}
          isRound={previewRounded}
          onCrop={upload}
          onClose={() => setPicture(null)}
        />
      )}
    </div>
  );
}

/**
 * On success the object URL stays valid and the caller has to revoke it, which the effect above
 * does.
 */
async function decode(file: Blob): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = URL.createObjectURL(file);
  try {
    await picture.decode();
    return picture;
  } catch (error) {
    // The picture never reaches the state in this case, so no effect would release its address.
    URL.revokeObjectURL(picture.src);
    throw error;
  }
}

/**
 * Uses the shared i18n instance, as hooks don't work outside a component. Of the ApiErrors only
 * status 403 has its own text; other kinds of errors get the general one.
 */
function describeFailure(error: unknown): string {
  if (error instanceof HostUploaderUnavailableError)
    return i18n.t("common:avatarUploader.errors.ossConfigUnavailable");
  if (error instanceof ApiError)
    return error.status === 403
      ? i18n.t("common:avatarUploader.errors.ossPermissionDenied")
      : i18n.t("common:avatarUploader.errors.presignFailed");
  return i18n.t("common:avatarUploader.errors.uploadFailed");
}
