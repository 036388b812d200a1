/*
 * Draws a static explanation of the import: a picture of conversations being copied from other
 * programs on the left, and three gains of continuing here on the right. It takes no props and
 * holds no state, so it changes only with the language.
 */
import { ArrowRight, Files, History, type LucideIcon, MessagesSquare, PanelsTopLeft } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Logo } from "#src/ui/logo.tsx";

/** Other programs keep what they have; and what is to be gained by going on here. */
export function ImportReadOnlyDiagram() {
  const { t } = useTranslation("import");
  // The translated label also serves as the React key of its list item, so no two labels may be
  // the same in any language.
  const gains: [LucideIcon, string][] = [
    [PanelsTopLeft, t("conversations.gains.together", "多个任务同时进行")],
    [History, t("conversations.gains.rewind", "每一步都能回退")],
    [Files, t("conversations.gains.oneWindow", "文档、表格、幻灯片在同一窗口")],
  ];
  // The icons with aria-hidden add nothing for screen readers, since the aria-label and the texts
  // beside them carry the meaning.
  return (
    <figure
      aria-label={t("conversations.diagram", "导入说明与 Norvane 优势")}
      className="flex flex-wrap items-center gap-x-10 gap-y-4 rounded-sheet bg-sunken px-5 py-4"
    >
      <div className="flex flex-1 flex-col gap-3">
        <div className="flex items-center gap-4 text-sm">
          <span className="flex flex-col items-center gap-1">
            <MessagesSquare size={32} strokeWidth={1.5} aria-hidden className="text-muted" />
            {t("conversations.otherTools", "本机其他平台")}
          </span>
          <span className="flex flex-col items-center gap-1 self-end text-muted">
            <ArrowRight size={20} aria-hidden />
            {t("conversations.copiesOnly", "只读复制")}
          </span>
          <span className="flex flex-col items-center gap-1">
            <Logo />
            Norvane
          </span>
        </div>
        <figcaption className="text-muted">
          {t("conversations.readOnly", "仅读取并复制，不会改动原平台数据")}
        </figcaption>
      </div>
      <ul className="flex flex-col gap-2">
        {gains.map(([Icon, label]) => (
          <li key={label} className="flex items-center gap-2">
            <Icon size={16} aria-hidden className="text-muted" />
            {label}
          </li>
        ))}
      </ul>
    </figure>
  );
}
