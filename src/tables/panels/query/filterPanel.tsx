/*
 * Edits the filter conditions of a view, one row per rule, without keeping any state of its own. A
 * change in a row produces a new rule, the panel puts it into a new list, and onChange receives
 * that whole list. How the conditions combine travels separately and can be chosen only when there
 * are at least two. Rules are matched by id throughout, so ids have to be unique within the list.
 */
import { useTranslation } from "react-i18next";
import type { FilterLogic, FilterRule, TableField } from "#protocol/tables/model.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { newRuleId } from "#src/tables/data/views.ts";
import { ComboboxSelect } from "#src/ui/combobox.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Select } from "#src/ui/select.tsx";
import { SortableRuleRow } from "#src/ui/sortableRuleRow.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { operatorsOf, ruleFor, withOperator } from "./filterRules.ts";
import { FilterValueInput } from "./filterValueInput.tsx";
import { moved, RuleList } from "./ruleList.tsx";
import { useOperatorNames } from "./useOperatorNames.ts";

interface FilterRulesPanelProps {
  fields: readonly TableField[];
  rules: readonly FilterRule[];
  logic: FilterLogic;
  /**
   * Carries only the part that changed: a new list leaves the logic out, and a new logic leaves
   * the list out.
   */
  onChange: (changes: { filters?: FilterRule[]; filter_logic?: FilterLogic }) => void;
}

/** The conditions by which records show. */
export function FilterRulesPanel({ fields, rules, logic, onChange }: FilterRulesPanelProps) {
  const { t } = useTranslation("view");
  // Expects the complete list, never a single rule, since it stands in for the previous filters.
  const change = (filters: FilterRule[]) => onChange({ filters });
  // Adding starts from fields[0] without a check and relies on canAdd, which is false when there
  // are no fields or the limit of rules is reached. Existing rules are never altered in place: an
  // edit maps to a new array and a removal filters one.
  return (
    <div className="@container/rules flex flex-col gap-3">
      {rules.length > 1 && (
        <Select
          aria-label={t("filterPanel.logic", "条件之间的关系")}
          value={logic}
          onValueChange={(filter_logic) => onChange({ filter_logic })}
          options={[
            { value: "and", label: t("filterPanel.all", "符合所有条件") },
            { value: "or", label: t("filterPanel.any", "符合任一条件") },
          ]}
          className="self-start"
        />
      )}
      <RuleList
        ids={rules.map(({ id }) => id)}
        empty={t("filterPanel.empty", "没有筛选条件")}
        add={t("filterPanel.add", "添加条件")}
        canAdd={fields.length > 0 && rules.length < TABLE_LIMITS.rules}
        onAdd={() => change([...rules, ruleFor(newRuleId(), fields[0]!)])}
        onMove={(from, to) => change(moved(rules, from, to))}
      >
        {rules.map((rule) => (
          <FilterRuleRow
            key={rule.id}
            rule={rule}
            fields={fields}
            canDrag={rules.length > 1}
            onChange={(next) => change(rules.map((other) => (other.id === rule.id ? next : other)))}
            onRemove={() => change(rules.filter((other) => other.id !== rule.id))}
          />
        ))}
      </RuleList>
    </div>
  );
}

interface FilterRuleRowProps {
  /**
   * An absent enabled counts as on; only an explicit false switches a condition off.
   */
  rule: FilterRule;
  fields: readonly TableField[];
  canDrag: boolean;
  onChange: (rule: FilterRule) => void;
  onRemove: () => void;
}

function FilterRuleRow({ rule, fields, canDrag, onChange, onRemove }: FilterRuleRowProps) {
  const { t } = useTranslation("view");
  const nameOf = useOperatorNames();
  // rules that agents wrote may name the field instead
  const field =
    fields.find(({ id }) => id === rule.field_id) ?? fields.find(({ name }) => name === rule.field_id);
  // Passing the rule's own operator keeps it in the list even where it isn't offered for new
  // conditions; otherwise the select would have no entry for its value.
  const operators = operatorsOf(field, rule.operator);
  // Choosing another field starts over with that field's first operator and value, because the old
  // ones may not apply to it; only the id and the on or off state carry over. Choosing another
  // operator goes through withOperator, which keeps the value if its shape still fits.
  return (
    <SortableRuleRow
      id={rule.id}
      canDrag={canDrag}
      onDelete={onRemove}
      className="@max-[560px]/rules:flex-wrap"
    >
      <FieldSelect
        fields={fields}
        value={field?.id}
        onSelect={(next) => onChange({ ...ruleFor(rule.id, next), enabled: rule.enabled !== false })}
      />
      <Select
        aria-label={t("filterPanel.operatorPlaceholder", "选择条件")}
        value={rule.operator}
        onValueChange={(operator) => onChange(withOperator(rule, field, operator))}
        options={operators.map((operator) => ({
          value: operator,
          label: nameOf(operator, field?.field_type),
        }))}
        disabled={operators.length < 2}
        className="w-32 shrink-0"
      />
      <div className="contents @max-[560px]/rules:order-last @max-[560px]/rules:flex @max-[560px]/rules:w-full @max-[560px]/rules:empty:hidden">
        <FilterValueInput
          rule={rule}
          field={field}
          disabled={false}
          onChange={(value) => onChange({ ...rule, value })}
        />
      </div>
      <Switch
        size="sm"
        aria-label={t("filterPanel.enabledLabel", "启用此条件")}
        checked={rule.enabled !== false}
        onCheckedChange={(enabled) => onChange({ ...rule, enabled })}
      />
    </SortableRuleRow>
  );
}

interface FieldSelectProps {
  fields: readonly TableField[];
  /**
   * Undefined when the rule's field can't be found; it is passed on as null, meaning nothing is
   * chosen.
   */
  value: string | undefined;
  onSelect: (field: TableField) => void;
}

/**
 * The lookup in onSelect can count on a match because the options are built from the same fields.
 * The search box is governed by searchFrom.
 */
export function FieldSelect({ fields, value, onSelect }: FieldSelectProps) {
  const { t } = useTranslation("view");
  return (
    <ComboboxSelect
      aria-label={t("filterPanel.fieldPlaceholder", "选择字段")}
      placeholder={t("filterPanel.fieldPlaceholder", "选择字段")}
      searchPlaceholder={t("filterPanel.searchPlaceholder", "搜索…")}
      noResults={t("filterPanel.noResults", "没有匹配项")}
      searchFrom={8}
      value={value ?? null}
      options={fields.map(({ id, name, field_type }) => ({
        value: id,
        label: name,
        icon: <FieldTypeIcon type={field_type} />,
      }))}
      onSelect={(id) => onSelect(fields.find((field) => field.id === id)!)}
      className="w-36 shrink-0"
    />
  );
}
