/*
 * Builds the description of the chat form in which somebody says what a new deck should be like.
 * The main fields ask for the subject and the rough shape of the deck, and two addon groups hold
 * styling and extra wishes. Field labels are translated while the object is built, so a descriptor
 * keeps the language of that moment, and requestSlideAgent therefore builds a new one for each
 * request. The descriptor's own label and skill are passed on as keys, not as text.
 */
import type { ComposerPresetDescriptor, ComposerPresetField } from "#src/chat/runtime/presets.ts";
import i18n from "#src/services/i18n.ts";

/** What an agent needs to know of a deck that it shall make, in the language that the person reads. */
export function createSlidePreset(): ComposerPresetDescriptor {
  // Taken inside the function and not when the module loads, so each call translates into the
  // language set by then. The second argument of t is the text shown where a key has no
  // translation.
  const { t } = i18n;
  // Turns a map from value to label into a select of half width. The first key becomes the
  // default, so the order of the entries matters: { auto: "自动", blue: "蓝调" } gives the default
  // "auto". String keys keep the order in which they are written, but keys that look like whole
  // numbers would be moved to the front.
  const select = (
    key: string,
    label: string,
    options: Readonly<Record<string, string>>,
  ): ComposerPresetField => ({
    key,
    type: "select",
    col: 6,
    label,
    defaultValue: Object.keys(options)[0],
    options: Object.entries(options).map(([value, name]) => ({ value, label: name })),
  });
  // Only the topic is required. The page count starts at 10 and must be a whole number from 3 to
  // 50; its error message spells out the same range, so both have to change together. Option
  // values such as data_driven stay the same in every language, while their labels are translated.
  // The template field spreads a select and adds a config to it, which select itself doesn't set.
  return {
    id: "kivslide.createSlide",
    category: "kivslide",
    labelKey: "kivslide:preset.createSlide.label",
    skillKey: "platform:slides",
    fields: [
      {
        key: "topic",
        type: "textarea",
        required: true,
        label: t("kivslide:createForm.topic", "演讲主题"),
        placeholder: t(
          "kivslide:createForm.topicExample",
          "描述这个 Slide 要讲什么。例：「Q3 业务复盘 + Q4 重点策略」",
        ),
        errorMessage: t("kivslide:createForm.topicMissing", "请填写主题"),
        config: { rows: 3 },
      },
      {
        key: "audience",
        type: "input",
        col: 6,
        label: t("kivslide:createForm.audience", "目标听众"),
        placeholder: t("kivslide:createForm.audienceExample", "例：管理团队 / 投资人 / 内部周会"),
      },
      {
        key: "page_count",
        type: "number",
        col: 6,
        label: t("kivslide:createForm.pageCount", "页数预估"),
        defaultValue: 10,
        validate: { min: 3, max: 50, type: "integer" },
        errorMessage: t("kivslide:createForm.pageCountWrong", "页数 3-50 之间"),
        config: { suffix: t("kivslide:createForm.pages", "页") },
      },
      {
        ...select("template", t("kivslide:createForm.template", "版式"), {
          business: t("kivslide:createForm.templates.business", "商业"),
          academic: t("kivslide:createForm.templates.academic", "学术"),
          minimal: t("kivslide:createForm.templates.minimal", "极简"),
          creative: t("kivslide:createForm.templates.creative", "创意"),
        }),
        config: { variant: "button-group" },
      },
      select("tone", t("kivslide:createForm.tone", "风格"), {
        rigorous: t("kivslide:createForm.tones.rigorous", "严谨"),
        lively: t("kivslide:createForm.tones.lively", "活泼"),
        storytelling: t("kivslide:createForm.tones.storytelling", "叙事"),
        data_driven: t("kivslide:createForm.tones.dataDriven", "数据驱动"),
      }),
      {
        key: "reference_image",
        type: "upload",
        label: t("kivslide:createForm.image", "参考图（可选）"),
        placeholder: t("kivslide:createForm.imageHint", "点击上传你想参考的封面或风格图"),
        config: { accept: "image/*" },
      },
    ],
    addons: [
      {
        key: "styling",
        label: t("kivslide:createForm.styling", "配色与字体"),
        fields: [
          select("color_scheme", t("kivslide:createForm.colors", "主色系"), {
            auto: t("kivslide:createForm.colorSchemes.auto", "自动"),
            blue: t("kivslide:createForm.colorSchemes.blue", "蓝调"),
            warm: t("kivslide:createForm.colorSchemes.warm", "暖色"),
            mono: t("kivslide:createForm.colorSchemes.mono", "黑白"),
            green: t("kivslide:createForm.colorSchemes.green", "绿色"),
          }),
          select("language", t("kivslide:createForm.language", "语言"), {
            zh: "中文",
            en: "English",
            bilingual: t("kivslide:createForm.bilingual", "中英双语"),
          }),
        ],
      },
      {
        key: "extras",
        label: t("kivslide:createForm.extras", "额外要求"),
        fields: [
          {
            key: "must_include",
            type: "textarea",
            label: t("kivslide:createForm.mustInclude", "必须包含的要点"),
            placeholder: t(
              "kivslide:createForm.mustIncludeExample",
              "一行一个，例：\n收入同比 +28%\n华东市场拓展进度",
            ),
            config: { rows: 3 },
          },
          {
            key: "avoid",
            type: "input",
            label: t("kivslide:createForm.avoid", "避免提到"),
            placeholder: t("kivslide:createForm.avoidExample", "例：未公开的财务细节"),
          },
        ],
      },
    ],
  };
}
