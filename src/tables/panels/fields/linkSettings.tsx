/*
 * Edits the options of a link field: the table it leads to, how many records it takes, whether the
 * links show there too, and which view and fields serve for choosing records. Each control passes
 * a complete options object to `onChange`, and the result shows once it comes back as `options`.
 * The tables of the organization are fetched as soon as the current table is known. A chosen
 * `foreignTableId` starts a second fetch, and the controls for view and fields appear only when it
 * has data.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { FIELD, TABLE, VIEW } from "#protocol/api/table.ts";
import type { FieldOptions, Relationship, TableInfo } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { OptionPicker } from "#src/tables/data/optionPicker.tsx";
import { useTable } from "#src/tables/data/scope.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Field } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { formatMoment } from "#src/ui/times.ts";

interface LinkSettingsProps {
  options: FieldOptions;
  /** Whether the field is new: a saved one keeps its table and its counterpart there. */
  isNew: boolean;
  problem: string | undefined;
  /**
   * Gets the whole options, not just the part that changed. Picking a table passes only the table,
   * the relationship and `isOneWay`, so that a view or fields of the table chosen before don't
   * stay behind.
   */
  onChange: (options: FieldOptions) => void;
}

/** To which table a field leads, and what of it people see when they choose records. */
export function LinkSettings({ options, isNew, problem, onChange }: LinkSettingsProps) {
  const { t, i18n } = useTranslation("field");
  const table = useTable((state) => state.table);
  const { data: tables } = useQuery({
    queryKey: ["linkable-tables", table?.organization_id],
    // `table!` holds because the query is not enabled while `table` is null.
    queryFn: () => apiService.call(TABLE.LIST, { query: { organization_id: table!.organization_id } }),
    enabled: table !== null,
  });
  // The defaults are for showing only: opening the form doesn't write them into `options`.
  const { foreignTableId, relationship = "ManyMany", isOneWay = false } = options;
  const { data: foreign } = useQuery({
    queryKey: ["linked-table", foreignTableId],
    // nobody needs it to save the field: whoever may not read that table keeps what is set
    queryFn: async () => {
      // Both lists or neither: if one request fails, `foreign` stays undefined, the two controls
      // stay hidden and `options` is left untouched.
      const [{ fields }, { views }] = await Promise.all([
        apiService.call(FIELD.LIST(foreignTableId!)),
        apiService.call(VIEW.LIST(foreignTableId!)),
      ]);
      return { fields, views };
    },
    enabled: foreignTableId !== undefined,
    retry: false,
  });
  // Empty while the tables are loading, which also makes `mayWriteIn` answer false for any id
  // until then.
  const known = tables?.tables ?? [];
  /** The counterpart is a new field of that table. */
  const mayWriteIn = (id: string | undefined) => {
    // An undefined id finds nothing and counts as not writable, so the checkbox for both ways is
    // disabled until a table is chosen.
    const found = known.find((one) => one.id === id);
    return found !== undefined && found.current_user_role !== "viewer" && !found.is_archived;
  };
  /** Lists that come every month bear the same name each time. */
  const nameOf = ({ id, name, created_at }: TableInfo) => ({
    value: id,
    label: name,
    ...(known.some((one) => one.name === name && one.id !== id) && {
      description: formatMoment(created_at, i18n.language),
    }),
  });
  // "OneMany" ticks the box too, but the box itself writes only `SEVERAL` or `ONE`: unticking and
  // ticking it again turns "OneMany" into "ManyMany".
  const takesSeveral = relationship === "ManyMany" || relationship === "OneMany";

  return (
    <>
      <Field label={t("lookup.foreignTable", "目标表格")} error={problem}>
        <Select
          value={foreignTableId}
          disabled={!isNew}
          placeholder={t("lookup.selectForeignTable", "选择目标表格")}
          onValueChange={(id) => onChange({ foreignTableId: id, relationship, isOneWay: !mayWriteIn(id) })}
          options={known.map(nameOf)}
        />
      </Field>
      {isNew && (
        <>
          <Checkbox
            checked={takesSeveral}
            onCheckedChange={(isOn) => onChange({ ...options, relationship: isOn ? SEVERAL : ONE })}
          >
            {t("linkSettings.several", "可关联多条记录")}
          </Checkbox>
          <Checkbox
            checked={!isOneWay && foreignTableId !== undefined}
            disabled={!mayWriteIn(foreignTableId)}
            onCheckedChange={(isOn) => onChange({ ...options, isOneWay: !isOn })}
          >
            {t("linkSettings.bothWays", "在目标表格中也显示这些关联")}
          </Checkbox>
        </>
      )}
      {foreign && (
        <>
          <Field label={t("linkSettings.view", "可选记录的范围")}>
            <Select
              value={options.filterByViewId || ALL}
              onValueChange={(id) => {
                // `ALL` exists only in the select. Choosing it removes the key, so that no filter
                // is stored as a missing `filterByViewId` and not as the id of a view.
                const { filterByViewId: _, ...rest } = options;
                onChange(id === ALL ? rest : { ...rest, filterByViewId: id });
              }}
              options={[
                { value: ALL, label: t("linkSettings.allRecords", "全部记录") },
                ...foreign.views.map(({ id, name }) => ({ value: id, label: name })),
              ]}
            />
          </Field>
          <Field label={t("linkSettings.columns", "选择记录时显示的字段")}>
            <OptionPicker
              isMultiple
              placeholder={t("linkSettings.allFields", "全部字段")}
              values={options.visibleFieldIds ?? []}
              options={foreign.fields.map(({ id, name }) => ({ value: id, label: name }))}
              onChange={(visibleFieldIds) => {
                // An empty selection means all fields, as the placeholder says, and is likewise
                // stored by leaving the key out.
                const { visibleFieldIds: _, ...rest } = options;
                onChange(visibleFieldIds.length > 0 ? { ...rest, visibleFieldIds } : rest);
              }}
            />
          </Field>
        </>
      )}
    </>
  );
}

/**
 * Shares the select with the ids of views, so it must differ from each of them.
 */
const ALL = "all";
const SEVERAL: Relationship = "ManyMany";
const ONE: Relationship = "ManyOne";
