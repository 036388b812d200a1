/*
 * Draws a still picture of a field's input, chosen by the field's type. It has no handlers and no
 * form controls, so nothing in it can be typed into or focused.
 */
import { Link2, Star, Upload } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TableField } from "#protocol/tables/model.ts";
import { maxRating } from "#src/tables/data/cellDisplay.ts";
import { cx } from "#src/ui/className.ts";

/**
 * The common frame of the text-like previews; long text and attachments ask for a greater height
 * on top of it.
 */
const BOX = "flex h-7 items-center gap-2 rounded-control border border-line px-2 text-faint";

/** What a field will look like to those who fill in the form. It takes nothing. */
export function FormFieldPreview({ field }: { field: TableField }) {
  const { t } = useTranslation("view");
  switch (field.field_type) {
    case "long_text":
      return <div className={cx(BOX, "h-16 items-start py-1")}>{field.name}</div>;
    case "checkbox":
      return <div className="size-4 rounded-[4px] border border-line-strong" />;
    // As many stars as the field allows: a highest rating of 5 gives five.
    case "rating":
      return (
        <div className="flex gap-1 text-faint">
          {Array.from({ length: maxRating(field) }, (_, star) => (
            <Star key={star} size={16} />
          ))}
        </div>
      );
    case "attachment":
      return (
        <div className={cx(BOX, "h-12 justify-center border-dashed")}>
          <Upload size={14} />
          {t("form.attachmentPlaceholder", "点击或拖拽上传附件")}
        </div>
      );
    case "link":
      return (
        <div className={BOX}>
          <Link2 size={14} />
          {t("form.linkPlaceholder", "关联记录")}
        </div>
      );
    // Other types, such as text, number or url, share one line with the field's name as its faint
    // text.
    default:
      return <div className={BOX}>{field.name}</div>;
  }
}
