import {
  canMakeColumns,
  classOfField,
  isPrimaryFieldAllowedType,
  isSystemField,
  makesColumns,
} from "#protocol/tables/fieldTypes.ts";
import type { TableField, TableView, ViewConfig, ViewType } from "#protocol/tables/model.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/** What a view of some type needs to know beside its records, as its `config` keeps it. */
export type ViewSetting = { key: string; label: TextKey } & (
  | {
      kind: "field";
      placeholder: TextKey;
      takes: (field: TableField) => boolean;
      /** Whether a field serves well: such ones stand first, and only one of them is taken without asking. */
      prefers?: (field: TableField) => boolean;
      /** The choice of no field; without it the view can't do without one. */
      none?: TextKey;
      /** Whether the setting is taken without asking although the view could do without it. */
      isWanted?: true;
      /** Whether the records' own titles serve without such a field. */
      isTitle?: true;
      /** Words that say which fields would do, where the table has none. */
      hint?: TextKey;
    }
  | { kind: "choice"; initial: string; values: readonly { value: string; label: TextKey }[] }
  | { kind: "switch" }
);

const isDate = ({ field_type }: TableField) => classOfField(field_type) === "date";
const isFiles = ({ field_type }: TableField) => field_type === "attachment";
const isTitle = ({ field_type }: TableField) => isPrimaryFieldAllowedType(field_type);

const SETTINGS: Partial<Record<ViewType, readonly ViewSetting[]>> = {
  kanban: [
    {
      kind: "field",
      key: "group_by_field",
      label: "view:editor.kanban.groupLabel",
      placeholder: "view:editor.kanban.groupPlaceholder",
      takes: canMakeColumns,
      prefers: makesColumns,
      hint: "view:editor.kanban.groupEmpty",
    },
    {
      kind: "field",
      key: "card_title_field",
      label: "view:editor.kanban.titleLabel",
      placeholder: "view:editor.kanban.titlePlaceholder",
      takes: isTitle,
      isTitle: true,
    },
    {
      kind: "field",
      key: "cover_field",
      label: "view:editor.kanban.coverLabel",
      placeholder: "view:editor.kanban.coverPlaceholder",
      takes: isFiles,
      none: "view:editor.kanban.coverNone",
      hint: "view:editor.kanban.coverHint",
    },
  ],
  calendar: [
    {
      kind: "field",
      key: "date_field",
      label: "view:editor.calendar.dateLabel",
      placeholder: "view:editor.calendar.datePlaceholder",
      takes: isDate,
      hint: "view:editor.calendar.dateEmpty",
    },
    {
      kind: "field",
      key: "end_date_field",
      label: "view:editor.calendar.endLabel",
      placeholder: "view:editor.calendar.datePlaceholder",
      takes: isDate,
      none: "view:editor.calendar.endNone",
    },
    {
      kind: "field",
      key: "title_field",
      label: "view:editor.calendar.titleLabel",
      placeholder: "view:editor.calendar.titlePlaceholder",
      takes: isTitle,
      isTitle: true,
    },
  ],
  gallery: [
    {
      kind: "field",
      key: "title_field",
      label: "view:editor.gallery.titleLabel",
      placeholder: "view:editor.gallery.titlePlaceholder",
      takes: isTitle,
      isTitle: true,
    },
    {
      kind: "field",
      key: "description_field",
      label: "view:editor.gallery.descriptionLabel",
      placeholder: "view:editor.gallery.descriptionPlaceholder",
      takes: isTitle,
      none: "view:editor.gallery.descriptionNone",
    },
    {
      kind: "field",
      key: "cover_field",
      label: "view:editor.gallery.coverLabel",
      placeholder: "view:editor.gallery.coverPlaceholder",
      takes: isFiles,
      none: "view:editor.gallery.coverNone",
      isWanted: true,
      hint: "view:editor.gallery.coverHint",
    },
    {
      kind: "choice",
      key: "card_size",
      initial: "medium",
      label: "view:editor.gallery.sizeLabel",
      values: [
        { value: "small", label: "view:editor.gallery.sizeSmall" },
        { value: "medium", label: "view:editor.gallery.sizeMedium" },
        { value: "large", label: "view:editor.gallery.sizeLarge" },
      ],
    },
  ],
  flashcard: [
    {
      kind: "field",
      key: "front_field",
      label: "view:editor.flashcard.frontLabel",
      placeholder: "view:editor.flashcard.frontPlaceholder",
      takes: isTitle,
    },
    {
      kind: "field",
      key: "back_field",
      label: "view:editor.flashcard.backLabel",
      placeholder: "view:editor.flashcard.backPlaceholder",
      takes: isTitle,
    },
    {
      kind: "field",
      key: "mastery_field",
      label: "view:editor.flashcard.masteryLabel",
      placeholder: "view:editor.flashcard.masteryPlaceholder",
      takes: ({ field_type }) => field_type === "checkbox",
      none: "view:editor.flashcard.masteryNone",
    },
    {
      kind: "field",
      key: "tags_field",
      label: "view:editor.flashcard.tagsLabel",
      placeholder: "view:editor.flashcard.tagsPlaceholder",
      takes: makesColumns,
      none: "view:editor.flashcard.tagsNone",
    },
    { kind: "switch", key: "auto_shuffle", label: "view:editor.flashcard.autoShuffle" },
  ],
};

/** The settings of a type of view. A form has its own in its designer, a grid none. */
export const settingsOf = (type: ViewType): readonly ViewSetting[] => SETTINGS[type] ?? [];

/** The fields that a setting can be given. */
export const fieldsFor = (
  { takes, prefers = takes }: ViewSetting & { kind: "field" },
  fields: readonly TableField[],
): TableField[] => fields.filter(takes).sort((one, other) => Number(prefers(other)) - Number(prefers(one)));

/**
 * What is missing in a view's config, from the fields that the table has: a new view shows something at once. No field
 * serves two settings while another one would do.
 */
export function completeConfig(
  type: ViewType,
  config: ViewConfig,
  fields: readonly TableField[],
): ViewConfig {
  const next: ViewConfig = { ...config };
  const used = new Set<unknown>();
  for (const setting of settingsOf(type)) {
    if (setting.kind !== "field") continue;
    // nobody has said yet that they want none
    const isOpen = setting.isWanted && next[setting.key] === undefined;
    if (setting.none && !isOpen) continue;
    const able = fields.filter(setting.prefers ?? setting.takes);
    const isSet = fields.some((field) => field.id === next[setting.key] && setting.takes(field));
    const found = able.find(({ id }) => !used.has(id)) ?? able[0];
    if (!isSet && found) next[setting.key] = found.id;
    used.add(next[setting.key]);
  }
  return next;
}

/** How many facts stand on cards beside their titles. */
const FACTS_ON_CARDS = 4;

/** Cards with everything that a large table knows would be too long to look through; people add what they miss. */
export function firstOnCards(type: ViewType, fields: readonly TableField[]): string[] | undefined {
  const others = fields.filter(({ is_primary, field_type }) => !is_primary && !isSystemField(field_type));
  if ((type !== "kanban" && type !== "gallery") || others.length <= FACTS_ON_CARDS) return undefined;
  const shown = new Set(others.slice(0, FACTS_ON_CARDS));
  return fields.filter((field) => field.is_primary || shown.has(field)).map(({ id }) => id);
}

/** The first thing that keeps the view from being drawn. */
export function missingSetting(
  { view_type, config }: Pick<TableView, "view_type" | "config">,
  fields: readonly TableField[],
): ViewSetting | undefined {
  return settingsOf(view_type).find(
    (setting) =>
      setting.kind === "field" &&
      !setting.none &&
      !setting.isTitle &&
      !fields.some((field) => field.id === config[setting.key] && setting.takes(field)),
  );
}
