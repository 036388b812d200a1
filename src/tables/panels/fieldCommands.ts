import type { TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { addField } from "#src/tables/data/addField.ts";
import { setPrimaryField } from "#src/tables/data/fields.ts";
import { freeName } from "#src/tables/data/freeName.ts";
import { newRuleId } from "#src/tables/data/views.ts";
import { changeQuery, rulesOf, viewOf } from "#src/tables/data/views.ts";
import type { TableSurface } from "#src/tables/data/types.ts";
import { toast } from "#src/ui/toast.tsx";
import { ruleFor } from "./query/filterRules.ts";

/** What can be done with a field from its column and from the list of all; each tells its own failure. */

/** Adds a field with the same settings beside this one, without its cells. */
export async function duplicateField(surface: TableSurface, field: TableField): Promise<void> {
  const { fields } = surface.session.store.getState();
  const { symmetricFieldId: _, ...options } = field.options;
  const { name, field_type, description, width, default_value, validation_rules, visibility_roles } = field;
  try {
    await addField(surface, {
      name: freeName(`${name} ${i18n.t("table:field.copySuffix", "副本").trim()}`.trim(), fields),
      field_type,
      options,
      description,
      width,
      default_value,
      validation_rules,
      visibility_roles,
      insert_position: "after",
      reference_field_id: field.id,
    });
  } catch (error) {
    toast.error(failureText(error, i18n.t("table:field.duplicateFailedTitle", "复制字段失败")));
  }
}

export async function makePrimary({ session }: TableSurface, field: TableField): Promise<void> {
  try {
    await setPrimaryField(session, field.id);
    toast.success(i18n.t("field:actions.setPrimarySuccess", "已设为主字段"));
  } catch (error) {
    toast.error(failureText(error, i18n.t("field:errors.setPrimaryFailedTitle", "设置主字段失败")));
  }
}

/** A condition about the field, unless there is one. */
export function filterByField(surface: TableSurface, field: TableField): void {
  const { filters } = rulesOf(viewOf(surface), surface.store.getState());
  if (filters.some(({ field_id }) => field_id === field.id)) return;
  changeQuery(surface, { filters: [...filters, ruleFor(newRuleId(), field)] });
}

/** Groups by a field, within the groups that there are. */
export function groupByField(surface: TableSurface, field: TableField, most: number): void {
  const { groups } = rulesOf(viewOf(surface), surface.store.getState());
  if (groups.some(({ field_id }) => field_id === field.id)) return;
  const rule = { field_id: field.id, direction: "asc" as const };
  changeQuery(surface, { groups: groups.length < most ? [...groups, rule] : [rule] });
}
