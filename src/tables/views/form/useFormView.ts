/*
 * Gives the form designer its data and the functions that change it. Every change runs through one
 * helper that calls changeView and turns the result into a SaveOutcome, so callers read an outcome
 * instead of catching errors. Pictures are looked up separately, because the config holds only
 * their file ids.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import type { UpdateViewRequest } from "#protocol/api/table.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import type { FormConfig } from "#protocol/tables/form.ts";
import type { TableView } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { changeView } from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";
import { isSilence } from "#src/tables/data/statistics.ts";
import type { SaveOutcome } from "./keptText.tsx";
import { type FormFields, layoutOfForm, splitFormFields, withFieldsAdded } from "./formLayout.ts";

/** What a form's designer shows and changes. Each change shows at once, and goes back when the server refuses it. */
export interface FormViewController extends FormFields {
  view: TableView;
  formConfig: FormConfig;
  coverUrl: string | null;
  logoUrl: string | null;
  updateFormConfig: (patch: Partial<FormConfig>) => Promise<SaveOutcome>;
  updateFieldConfig: (
    fieldId: string,
    patch: { description?: string; required?: boolean },
  ) => Promise<SaveOutcome>;
  /** Puts exactly these fields on the form, in this order. */
  setFields: (fieldIds: readonly string[]) => Promise<SaveOutcome>;
  /** Adds fields where they stood before they were taken off the form. */
  addFields: (fieldIds: readonly string[]) => Promise<SaveOutcome>;
}

export function useFormView(): FormViewController | undefined {
  const { t } = useTranslation("view");
  const { session } = useTableSurface();
  const view = useShownView();
  const fields = useTable((state) => state.fields);
  const config = (view?.config ?? {}) as FormConfig;
  const coverUrl = usePictureUrl(config.cover_file_id);
  const logoUrl = usePictureUrl(config.logo_file_id);
  // Must stay below the hooks, which also have to run while no view is shown; the config above
  // falls back to an empty object for that case.
  if (!view) return undefined;

  // The patch is a function, so that it builds on the view changeView passes in and not on the one
  // last drawn, which may be older.
  const change = async (patch: (latest: TableView) => UpdateViewRequest): Promise<SaveOutcome> => {
    try {
      await changeView(session, view.id, patch);
      return "saved";
    } catch (error) {
      toast.error(failureText(error, t("form.configSaveFailed", "配置保存失败")), { id: "form-not-saved" });
      // KeptText tries an unanswered text again by itself after a while; a refused one it leaves
      // alone until the person types on or leaves.
      return isSilence(error) ? "unanswered" : "refused";
    }
  };
  const setFields = (fieldIds: readonly string[]) =>
    change((latest) => {
      // Reads the fields from the store when the patch runs, not from the render that made this
      // function.
      const layout = layoutOfForm(latest, session.store.getState().fields, fieldIds);
      const { visible_fields } = layout;
      // The config's own visible_fields is rewritten only where it already exists, so that it
      // agrees with the new layout; otherwise the layout alone is sent.
      return latest.config["visible_fields"]
        ? { ...layout, config: { ...latest.config, visible_fields } }
        : layout;
    });
  return {
    view,
    formConfig: config,
    coverUrl,
    logoUrl,
    ...splitFormFields(view, fields),
    updateFormConfig: (patch) => change((latest) => ({ config: { ...latest.config, ...patch } })),
    updateFieldConfig: (fieldId, patch) =>
      change((latest) => {
        const { field_configs = {} } = latest.config as FormConfig;
        // Merges on two levels: with { description: "a" } stored, a patch of { required: true }
        // keeps the description, and the entries of other fields stay as they were.
        const own = { ...field_configs[fieldId], ...patch };
        return { config: { ...latest.config, field_configs: { ...field_configs, [fieldId]: own } } };
      }),
    setFields,
    // Works out the complete new list first, as setFields replaces the whole selection.
    addFields: (fieldIds) => setFields(withFieldsAdded(view, fields, fieldIds)),
  };
}

/** How long a picture's address counts as fresh, as addresses of stored files end. */
const FRESH_MS = 10 * 60_000;

function usePictureUrl(fileId: string | null | undefined): string | null {
  const { data } = useQuery({
    queryKey: ["stored-file", fileId],
    // The assertion holds because the query is disabled without a file id.
    queryFn: () => apiService.call(STORAGE.FILE(fileId!)),
    enabled: Boolean(fileId),
    staleTime: FRESH_MS,
  });
  // Null without a file id, while the address is loading, and when none could be got.
  return (fileId && data?.access_url) || null;
}
