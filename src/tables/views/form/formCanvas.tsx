/*
 * Draws the form as a sheet on which the pictures, title, description and submit label are edited
 * where they stand. Each edit goes straight to updateFormConfig with just the key that changed, so
 * there is no draft of the whole form here. The fields come in as children, which leaves dragging
 * and ordering to the component that renders this one. Pictures take one step more: the file is
 * uploaded first, and only its id is put into the config.
 */
import { ImagePlus, X } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { toast } from "#src/ui/toast.tsx";
import { KeptText } from "./keptText.tsx";
import type { FormViewController } from "./useFormView.ts";

/** The form as it will look, with everything on it that can be written or changed in place. */
export function FormCanvas({ form, children }: { form: FormViewController; children: ReactNode }) {
  const { t } = useTranslation("view");
  // The config holds the ids of the pictures, while the addresses to show come separately as
  // coverUrl and logoUrl. A new id is therefore written under cover_file_id or logo_file_id, and
  // the picture changes when the controller gives another address.
  const { formConfig: config, coverUrl, logoUrl, view, onForm, updateFormConfig } = form;
  // This names the input for assistive technology; the words on the button itself are the
  // submit_label of the config, with a placeholder while that is empty.
  const label = t("form.submitButtonText", "提交按钮文字");
  return (
    <div className="min-h-0 min-w-0 flex-1 overflow-y-auto bg-sunken p-6 @max-[640px]/form:p-3">
      <div className="mx-auto max-w-160 rounded-sheet border border-line bg-surface p-6 @max-[640px]/form:p-4">
        <div className={cx("mb-2 -ml-2 flex flex-wrap gap-x-1", (coverUrl || logoUrl) && "ml-0 gap-y-3")}>
          <Picture
            isWide
            url={coverUrl}
            className="h-40 w-full object-cover"
            words={{
              upload: t("form.coverUpload", "上传封面"),
              replace: t("form.coverReplace", "更换封面"),
              remove: t("form.coverReset", "移除封面"),
              uploading: t("form.uploadingCover", "正在上传封面…"),
            }}
            onChange={(cover_file_id) => updateFormConfig({ cover_file_id })}
          />
          <Picture
            url={logoUrl}
            className="size-16 object-contain"
            words={{
              upload: t("form.logoUpload", "上传标志"),
              replace: t("form.logoReplace", "更换标志"),
              remove: t("form.logoReset", "移除标志"),
              uploading: t("form.uploadingLogo", "正在上传标志…"),
            }}
            onChange={(logo_file_id) => updateFormConfig({ logo_file_id })}
          />
        </div>
        <KeptText
          isLine
          label={t("form.titlePlaceholder", "表单标题")}
          placeholder={view.name || t("form.titlePlaceholder", "表单标题")}
          value={config.title ?? ""}
          onSave={(title) => updateFormConfig({ title })}
          finish={(text) => text.trim()}
          className="text-2xl font-semibold"
        />
        <KeptText
          label={t("form.descriptionPlaceholder", "添加表单说明")}
          placeholder={t("form.descriptionPlaceholder", "添加表单说明")}
          value={config.description ?? ""}
          onSave={(description) => updateFormConfig({ description })}
          className="mb-4 text-muted"
        />
        {onForm.length === 0 && <p className="pb-4 text-muted">{t("form.noFields", "还没有字段")}</p>}
        {children}
        <div className="inline-block max-w-full rounded-control bg-primary text-on-primary">
          <KeptText
            isLine
            label={label}
            placeholder={t("form.submitLabelPlaceholder", "提交")}
            value={config.submit_label ?? ""}
            onSave={(submit_label) => updateFormConfig({ submit_label })}
            finish={(text) => text.trim()}
            className="mx-0 w-auto min-w-20 px-4 text-center font-semibold placeholder:text-on-primary"
          />
        </div>
      </div>
    </div>
  );
}

/**
 * Two pictures share this shape, the cover and the logo; they differ in size, words and the config
 * key that their onChange writes.
 */
interface PictureProps {
  /**
   * Null means that no picture is set: there is then nothing to remove, and the button offers an
   * upload in place of a replacement.
   */
  url: string | null;
  className: string;
  /** Whether what can be done with the picture lies over it, else beside it. */
  isWide?: boolean;
  /**
   * All four words come from the caller, so that each is a full phrase naming its picture and none
   * has to be put together here.
   */
  words: Record<"upload" | "replace" | "remove" | "uploading", string>;
  /**
   * Gets the id of the uploaded file, or null to remove the picture. An upload waits for the
   * promise, so the button shows as loading until the config has been updated as well.
   */
  onChange: (fileId: string | null) => Promise<unknown>;
}

/**
 * The visible button only clicks a hidden file input, whose change event starts the upload. With
 * isWide and a picture, the buttons lie in its upper right corner; without a picture they stay in
 * the normal flow, as there is nothing to cover.
 */
function Picture({ url, className, isWide = false, words, onChange }: PictureProps) {
  const { t } = useTranslation("view");
  const input = useRef<HTMLInputElement>(null);
  const [isUploading, setIsUploading] = useState(false);
  const upload = async (file: File) => {
    setIsUploading(true);
    try {
      // The name is passed beside the file, and only the id is used of what comes back.
      const { fileId } = await directUpload(file, file.name, { module: "kivdata", folder: "form-pictures" });
      // Awaited inside the try, so that a failure to update the config is shown in the same way as
      // a failed upload.
      await onChange(fileId);
    } catch (error) {
      toast.error(failureText(error, t("form.uploadFailed", "上传失败，请重试")));
    }
    // The catch above doesn't rethrow, so this line is reached after a failure too and the button
    // can be used again.
    setIsUploading(false);
  };
  return (
    <div className={cx("relative flex items-center gap-2", url && "w-full")}>
      {url && <img src={url} alt="" className={`rounded-card ${className}`} />}
      <span
        className={cx(
          "flex gap-1",
          url && isWide && "absolute top-2 right-2 rounded-control bg-raised shadow-raised",
        )}
      >
        <Button
          size="small"
          variant="quiet"
          icon={<ImagePlus size={14} />}
          loading={isUploading}
          onClick={() => input.current?.click()}
        >
          {isUploading ? words.uploading : url ? words.replace : words.upload}
        </Button>
        {url && (
          <IconButton size="small" label={words.remove} onClick={() => void onChange(null)}>
            <X size={14} />
          </IconButton>
        )}
      </span>
      <input
        ref={input}
        type="file"
        accept="image/*"
        hidden
        aria-label={words.upload}
        onChange={({ target }) => {
          // The input isn't multiple, so there is one file at most, and none if the choice is
          // empty. It has to be taken out before the value is cleared, which empties the list;
          // clearing lets the same file be chosen again.
          const [file] = target.files ?? [];
          target.value = "";
          if (file) void upload(file);
        }}
      />
    </div>
  );
}
