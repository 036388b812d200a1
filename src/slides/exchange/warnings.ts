/*
 * Puts the warnings of an import into words. warningTexts looks up the sentence for each kind in
 * TEXTS and adds the page numbers where there are some. The Chinese texts are defaults, which
 * i18n.t uses when a key has no translation.
 */
import type { PptxWarning, PptxWarningKind } from "#protocol/api/slide.ts";
import i18n from "#src/services/i18n.ts";

/**
 * Functions rather than strings, so that the language is the one in use when the text is made, not
 * the one at load. The Record type has the compiler demand an entry for each kind.
 */
const TEXTS: Readonly<Record<PptxWarningKind, () => string>> = {
  pages: () => i18n.t("kivslide:import.warnings.pages", "无法读取的页面已略过"),
  damage: () => i18n.t("kivslide:import.warnings.damage", "文件已损坏，部分内容缺失"),
  comments: () => i18n.t("kivslide:import.warnings.comments", "批注未导入"),
  macros: () => i18n.t("kivslide:import.warnings.macros", "宏未导入"),
  pictures: () => i18n.t("kivslide:import.warnings.pictures", "部分图片格式不受支持（如 EMF、WMF），已略过"),
  media: () => i18n.t("kivslide:import.warnings.media", "部分音视频格式不受支持，已略过"),
  linkedFiles: () => i18n.t("kivslide:import.warnings.linkedFiles", "文件之外的图片和媒体未载入"),
  charts: () => i18n.t("kivslide:import.warnings.charts", "部分图表改用了相近的类型"),
  objects: () => i18n.t("kivslide:import.warnings.objects", "嵌入对象以图片显示"),
  shapes: () => i18n.t("kivslide:import.warnings.shapes", "部分形状以矩形显示"),
  tables: () => i18n.t("kivslide:import.warnings.tables", "大型表格已转为文本"),
  animations: () => i18n.t("kivslide:import.warnings.animations", "部分动画改用了相近的效果"),
  fonts: () => i18n.t("kivslide:import.warnings.fonts", "部分嵌入字体无法在此显示"),
};

export const unreadableText = (format: "PPTX" | "JSON", reason: string): string =>
  i18n.t("kivslide:import.unreadable", "{{format}} 解析失败: {{reason}}", { format, reason });

const MOST_PAGES = 8;

/** What isn't in a deck as its file had it, each with the pages that it concerns. */
export const warningTexts = (warnings: readonly PptxWarning[]): string[] =>
  warnings.map(({ kind, pages }) => {
    const text = TEXTS[kind]();
    if (pages.length === 0) return text;
    // Ten pages give the first eight and " …"; exactly eight are listed in full.
    const named = pages.slice(0, MOST_PAGES).join(", ") + (pages.length > MOST_PAGES ? " …" : "");
    return i18n.t("kivslide:import.warnings.onPages", "{{text}}（第 {{pages}} 页）", { text, pages: named });
  });
