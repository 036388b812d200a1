/*
 * Draws a form as a list of fields with the finished prompt below it; both come from the same
 * state at each render, so the preview follows the edits.
 */
import { useTranslation } from "react-i18next";
import { type ComposerRendererProps, registerComposerRenderer } from "#src/chat/runtime/presets.ts";
import { FieldGroupList } from "#src/chat/view/formFields.tsx";
import { renderQuickUseTemplate } from "./renderQuickUseTemplate.ts";
import { asFormFields, valuesIn } from "#src/chat/view/presetFields.ts";

// Runs on import, which is all that presetCard.tsx imports this module for. The component can be
// named before it is declared, because function declarations are hoisted.
registerComposerRenderer("skillQuickUsePreview", SkillQuickUsePreview);

/** The gaps of a text as fields, and below them what the agent will get. */
function SkillQuickUsePreview({ preset: { form, state }, onChange }: ComposerRendererProps) {
  const { t } = useTranslation("context");
  const { promptTemplate, variables = [] } = form;
  const values = valuesIn(state);
  return (
    <div className="flex flex-col gap-3">
      <FieldGroupList
        fields={asFormFields(variables)}
        values={values}
        around={values}
        onChange={(change) => onChange((before) => change(valuesIn(before)))}
      />
      {promptTemplate && (
        <div>
          <div className="text-sm text-muted">{t("skills.quickUse.previewLabel", "将发送给 Agent")}</div>
          <p className="max-h-40 overflow-y-auto [overflow-wrap:anywhere] whitespace-pre-wrap">
            {renderQuickUseTemplate(promptTemplate, variables, state)}
          </p>
        </div>
      )}
    </div>
  );
}
