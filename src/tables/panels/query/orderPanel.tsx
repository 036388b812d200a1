/*
 * Edits an ordered list of rules, each a field with a direction. The rules belong to the parent:
 * adding, moving, changing or deleting one builds a new array and passes it whole to onChange. The
 * panel offers a field to one rule at most, because the field's id is also the row's key and its
 * drag id. RuleList does the layout and the dragging, while useDirections words the two directions
 * to suit the type of the field.
 */
import { useTranslation } from "react-i18next";
import { classOfField, type FieldType } from "#protocol/tables/fieldTypes.ts";
import type { SortRule, TableField } from "#protocol/tables/model.ts";
import { Select } from "#src/ui/select.tsx";
import { SortableRuleRow } from "#src/ui/sortableRuleRow.tsx";
import { FieldSelect } from "./filterPanel.tsx";
import { moved, RuleList } from "./ruleList.tsx";

interface OrderRulesPanelProps {
  fields: readonly TableField[];
  rules: readonly SortRule[];
  max: number;
  /** What a new rule takes first. */
  prefers?: (field: TableField) => boolean;
  empty: string;
  add: string;
  onChange: (rules: SortRule[]) => void;
}

/** By which fields records are sorted or grouped, the first one first. */
export function OrderRulesPanel({ fields, rules, max, prefers, empty, add, onChange }: OrderRulesPanelProps) {
  const { t } = useTranslation("view");
  const directionsOf = useDirections();
  // Taken by no rule yet. A row has to add its own field to the free ones, or its select would
  // lack the current value.
  const isFree = ({ id }: TableField) => !rules.some(({ field_id }) => field_id === id);
  const free = fields.filter(isFree);
  // What the add button takes: the first free field that prefers accepts, else the first free one.
  // It is undefined once no field is free, which turns the button off.
  const next = (prefers && free.find(prefers)) ?? free[0];
  // Keeps what the patch leaves out, so a rule that gets another field keeps its direction.
  const change = (place: number, patch: Partial<SortRule>) =>
    onChange(rules.map((rule, index) => (index === place ? { ...rule, ...patch } : rule)));
  return (
    <RuleList
      ids={rules.map(({ field_id }) => field_id)}
      empty={empty}
      add={add}
      canAdd={next !== undefined && rules.length < max}
      onAdd={() => onChange([...rules, { field_id: next!.id, direction: "asc" }])}
      onMove={(from, to) => onChange(moved(rules, from, to))}
    >
      {rules.map(({ field_id, direction }, place) => {
        // Undefined when the rule's field isn't among those given; the row then has no field
        // selected, and its directions are worded as for text.
        const own = fields.find(({ id }) => id === field_id);
        return (
          <SortableRuleRow
            key={field_id}
            id={field_id}
            canDrag={rules.length > 1}
            onDelete={() => onChange(rules.toSpliced(place, 1))}
          >
            <FieldSelect
              fields={fields.filter((field) => field === own || isFree(field))}
              value={own?.id}
              onSelect={({ id }) => change(place, { field_id: id })}
            />
            <Select
              aria-label={t("sortPanel.direction", "顺序")}
              value={direction}
              onValueChange={(value) => change(place, { direction: value })}
              options={directionsOf(own?.field_type)}
              className="w-36"
            />
          </SortableRuleRow>
        );
      })}
    </RuleList>
  );
}

function useDirections() {
  const { t } = useTranslation("view");
  // The values stay asc and desc whatever the type; just the words differ, such as 从小到大 for a
  // number and 从早到晚 for a date.
  return (type: FieldType = "text") => {
    const [asc, desc] = labelsOf(type);
    return [
      { value: "asc" as const, label: asc },
      { value: "desc" as const, label: desc },
    ];
  };

  function labelsOf(type: FieldType): [string, string] {
    switch (classOfField(type)) {
      case "number":
        return [t("sortPanel.orderAscNumber", "从小到大"), t("sortPanel.orderDescNumber", "从大到小")];
      case "date":
        return [t("sortPanel.orderAscDate", "从早到晚"), t("sortPanel.orderDescDate", "从晚到早")];
      case "select":
      case "multi_select":
        return [t("sortPanel.orderAscSelect", "按选项顺序"), t("sortPanel.orderDescSelect", "按选项倒序")];
      default:
        return [t("sortPanel.orderAsc", "A → Z"), t("sortPanel.orderDesc", "Z → A")];
    }
  }
}
