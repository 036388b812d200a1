/*
 * Shows a form view either as a designer or as the form itself, and decides which by rights, lock,
 * embedding and the chosen mode. FormView takes one controller from useFormView and hands it to
 * the designer, the settings menu or FilledForm. FilledForm turns the same controller into layout
 * data and a source bound to the open table, which FormFiller then works with.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { useTableMemberDisplayNames } from "#src/tables/data/members.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import type { ViewBodyProps } from "../pane/viewBody.tsx";
import { FormDesigner } from "./formDesigner.tsx";
import { FormFiller } from "./formFiller.tsx";
import { formMetaOf } from "./formLayout.ts";
import { FormSettingsMenu } from "./formSettingsMenu.tsx";
import { FormShareMenu } from "./formShareMenu.tsx";
import { type FormViewController, useFormView } from "./useFormView.ts";
import { windowFormSource } from "./windowFormSource.ts";

/** A form that makes records: to be designed, shared, and filled in. */
export function FormView({ isEmbedded = false }: ViewBodyProps) {
  const { t } = useTranslation("view");
  const form = useFormView();
  const rights = useTable((state) => state.rights);
  // Counts only for those who may design: with mayDesign false the form is shown for filling in,
  // though the mode still says "edit".
  const [mode, setMode] = useState<"edit" | "fill">("edit");
  // All hooks stand above this return, since their order must not change when the view appears or
  // goes.
  if (!form) return null;
  const mayDesign = rights.views && !form.view.is_locked && !isEmbedded;
  const isDesigned = mayDesign && mode === "edit";
  return (
    <div className="@container/form flex min-h-0 flex-1 flex-col">
      {!isEmbedded && (
        <div className="flex h-9 shrink-0 items-center gap-2 px-3 select-none">
          {mayDesign && (
            <SegmentedControl
              aria-label={t("types.form", "表单")}
              value={mode}
              onValueChange={setMode}
              options={[
                { value: "edit", label: t("form.editMode", "编辑") },
                { value: "fill", label: t("form.fillMode", "填写") },
              ]}
            />
          )}
          <span className="flex-1" />
          {isDesigned && <FormSettingsMenu form={form} />}
          {rights.records && <FormShareMenu viewId={form.view.id} />}
        </div>
      )}
      {isDesigned ? <FormDesigner form={form} /> : <FilledForm form={form} />}
    </div>
  );
}

function FilledForm({ form }: { form: FormViewController }) {
  const { t } = useTranslation("view");
  const { session } = useTableSurface();
  const fields = useTable((state) => state.fields);
  // Without this right the form stays visible as a preview: the disabled fieldset below switches
  // off the native controls inside it.
  const mayFill = useTable(({ rights }) => rights.records);
  const { people } = useTableMemberDisplayNames();
  const { view, coverUrl, logoUrl } = form;
  // The source stays the same object until the table, the view or the list of people changes, so a
  // mere redraw doesn't hand FormFiller a new one.
  const source = useMemo(
    () => windowFormSource(session.tableId, view.id, people),
    [session.tableId, view.id, people],
  );
  return (
    <div className="min-h-0 flex-1 overflow-y-auto p-6">
      <div className="mx-auto flex max-w-160 flex-col gap-4">
        {!mayFill && (
          <p role="status" className="text-muted">
            {t("form.viewerModeNotice", "您当前为查看者角色，仅可预览表单")}
          </p>
        )}
        <fieldset disabled={!mayFill} className="contents">
          <FormFiller
            meta={formMetaOf(view, fields, { cover_url: coverUrl, logo_url: logoUrl })}
            source={source}
            onGone={() => void session.rebuild().catch(() => undefined)}
          />
        </fieldset>
      </div>
    </div>
  );
}
