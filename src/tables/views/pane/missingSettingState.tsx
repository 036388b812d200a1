/*
 * Stands in for a view that lacks a required field and lets the person pick one on the spot. The
 * fields that suit the setting decide what is offered: a choice among them, or a button to add a
 * field if there are none. Choosing one saves it to the view through changeView, and a failure is
 * reported in a toast.
 */
import { useTranslation } from "react-i18next";
import type { TableView } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { changeView } from "#src/tables/data/views.ts";
import { useFieldSettingsPanel } from "#src/tables/panels/panelsStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";
import { completeConfig, fieldsFor, type ViewSetting } from "./viewSettings.ts";

interface MissingSettingStateProps {
  view: TableView;
  setting: ViewSetting & { kind: "field" };
}

/** Shows in place of a view that doesn't know yet which field it shall show its records by. */
export function MissingSettingState({ view, setting }: MissingSettingStateProps) {
  const { t } = useTranslation("view");
  const { session } = useTableSurface();
  const panel = useFieldSettingsPanel();
  const fields = useTable((state) => state.fields);
  const rights = useTable((state) => state.rights);
  // With no suitable field, the hint and the add button depend on this being empty; the button
  // also needs the right to change fields. Otherwise the select needs the right to change views
  // and an unlocked view. Whoever lacks these sees only the text.
  const able = fieldsFor(setting, fields);
  const choose = async (id: string) => {
    try {
      // The chosen id is put on top of the config that changeView passes in, so other settings
      // stay, and completeConfig gets the result together with the view type and all fields.
      await changeView(session, view.id, ({ config }) => ({
        config: completeConfig(view.view_type, { ...config, [setting.key]: id }, fields),
      }));
    } catch (error) {
      // The error is caught here because the select calls choose without waiting for it; the
      // select stays in place for another try.
      toast.error(t("switcher.saveFailedTitle", "保存视图失败"), {
        description: failureText(error, t("switcher.saveFailedDesc", "无法保存视图配置，请稍后重试。")),
      });
    }
  };
  return (
    <EmptyState
      className="m-auto"
      icon={<ViewTypeIcon type={view.view_type} size={28} />}
      title={t(setting.label)}
      description={able.length === 0 && setting.hint && t(setting.hint)}
      action={
        able.length === 0
          ? rights.fields && (
              <Button onClick={() => panel.openForAdd()}>
                {t("form.sidebar.addNewField", "添加新字段")}
              </Button>
            )
          : rights.views &&
            !view.is_locked && (
              <Select
                aria-label={t(setting.label)}
                value={undefined}
                placeholder={t(setting.placeholder)}
                className="w-56"
                onValueChange={(id: string) => void choose(id)}
                options={able.map(({ id, name, field_type }) => ({
                  value: id,
                  label: name,
                  icon: <FieldTypeIcon type={field_type} />,
                }))}
              />
            )
      }
    />
  );
}
