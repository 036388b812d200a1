/*
 * Cuts a template at its gaps and draws, in place of each gap, the control of the variable with
 * that key. Values are read from the state that is passed in, and each edit goes up through
 * onChange as a change of one key, so nothing is kept here.
 */
import { use } from "react";
import type { ComposerPresetField, PresetChange, PresetState } from "#src/chat/runtime/presets.ts";
import { FieldControl, validateFormField, ProblemsShown } from "#src/chat/view/formFields.tsx";
import { InlineField } from "#src/ui/input.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { splitTemplate } from "./renderQuickUseTemplate.ts";
import { asFormFields, valuesIn } from "#src/chat/view/presetFields.ts";

interface InlinePromptTemplateProps {
  template: string;
  variables: readonly ComposerPresetField[];
  state: PresetState;
  onChange: (change: PresetChange) => void;
}

/** A text with its gaps to fill, where they stand. */
export function InlinePromptTemplate({ template, variables, state, onChange }: InlinePromptTemplateProps) {
  const fields = asFormFields(variables);
  const values = valuesIn(state);
  const areProblemsShown = use(ProblemsShown);
  return (
    <div className="leading-8 whitespace-pre-wrap">
      {splitTemplate(template).map((piece, place) => {
        if (!("key" in piece)) return piece.words;
        const { key } = piece;
        const field = fields.find((each) => each.key === key);
        // A gap without a variable stays readable as it was written, but for blanks inside its
        // braces, which splitTemplate drops.
        if (!field) return <span key={place} className="text-muted">{`{{${key}}}`}</span>;
        // The place is the React key, because a template may name one gap twice; both controls
        // then share one value. A control may hand over a function instead of a value: it is
        // applied to the state at that moment, so a late change doesn't build on an old value.
        return (
          <span
            key={place}
            aria-label={field.label}
            role="group"
            className="mx-1 inline-block min-w-40 align-middle leading-5"
          >
            {field.type === "switch" ? (
              <Switch
                aria-label={field.label}
                checked={values[key] === true}
                onCheckedChange={(isOn) => onChange({ [key]: isOn })}
              />
            ) : (
              <InlineField invalid={areProblemsShown && validateFormField(field, values[key]) !== undefined}>
                <FieldControl
                  field={field}
                  value={values[key]}
                  onChange={(change) =>
                    onChange((before) => ({
                      [key]: typeof change === "function" ? change(valuesIn(before)[key]) : change,
                    }))
                  }
                />
              </InlineField>
            )}
          </span>
        );
      })}
    </div>
  );
}
