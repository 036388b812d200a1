/*
 * Builds the one preset for drawing a picture: a prompt with three gaps and the fields that fill
 * them, in the language in use at the time of the call.
 */
import type { PresetForm } from "#src/chat/runtime/presets.ts";
import i18n from "#src/services/i18n.ts";

/** A picture of whatever the person names, filled in so that it can be sent as it is. */
export function widgetPreset() {
  const { t } = i18n;
  // These words serve as both value and label of the options, so the chosen one goes into the
  // prompt as it reads, and the first is the default.
  const styles = [
    t("context:skills.widgetUse.style.plain", "清晰简洁"),
    t("context:skills.widgetUse.style.business", "商务汇报"),
    t("context:skills.widgetUse.style.technical", "科技感"),
    t("context:skills.widgetUse.style.sketch", "手绘白板"),
  ];
  // The texts write gaps as [subject], which the replacement turns into {{subject}} after
  // translation. A translation must keep the names in brackets unchanged, as they have to equal
  // the keys of the variables below. All three have a default, and focus is the one that isn't
  // required.
  return {
    id: "skill.norvaneWidget.quickUse",
    labelKey: t("context:skills.widgetUse.title", "画一张图"),
    // i18next would fill these gaps itself
    promptTemplate: t(
      "context:skills.widgetUse.prompt",
      "帮我生成一个 [subject]。\n视觉风格：[style]\n重点展示：[focus]",
    ).replace(/\[(\w+)\]/g, "{{$1}}"),
    variables: [
      {
        key: "subject",
        type: "textarea",
        required: true,
        label: t("context:skills.widgetUse.subject", "要画什么"),
        placeholder: t(
          "context:skills.widgetUse.subjectPlaceholder",
          "例：一个产品增长飞轮 / 新用户 onboarding 流程 / 数据看板结构",
        ),
        defaultValue: t("context:skills.widgetUse.subjectDefault", "上海未来一周天气趋势图"),
      },
      {
        key: "style",
        type: "select",
        required: true,
        label: t("context:skills.widgetUse.styleLabel", "视觉风格"),
        options: styles.map((style) => ({ value: style, label: style })),
        defaultValue: styles[0],
      },
      {
        key: "focus",
        type: "textarea",
        label: t("context:skills.widgetUse.focus", "重点信息"),
        placeholder: t(
          "context:skills.widgetUse.focusPlaceholder",
          "例：突出输入、处理、输出三段关系；展示关键指标变化",
        ),
        defaultValue: t("context:skills.widgetUse.focusDefault", "最重要的信息，以及由此得出的结论"),
      },
    ],
  } satisfies PresetForm & { id: string };
}
