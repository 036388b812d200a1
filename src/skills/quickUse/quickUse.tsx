import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { getSkillCommand } from "../catalog/search.ts";
import {
  canSubmitQuickUse,
  collectQuickUsePresets,
  type QuickUseDescriptor,
  type QuickUseVariable,
  renderQuickUseTemplate,
} from "./presets.ts";

/** Ready-made tasks of a skill, which begin a new one with their words. */
export function QuickUse({ skill, onUsed }: { skill: SkillRecord; onUsed: () => void }) {
  const presets = collectQuickUsePresets(skill);
  const use = (words: string) => {
    onUsed();
    openTaskWith({ prompt: `${getSkillCommand(skill)} ${words}` });
  };
  if (presets.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {presets.map((preset) => (
        <Preset key={preset.presetId} preset={preset} onUse={use} />
      ))}
    </div>
  );
}

function Preset({ preset, onUse }: { preset: QuickUseDescriptor; onUse: (words: string) => void }) {
  const { t } = useTranslation("context");
  const [isOpen, setIsOpen] = useState(false);
  const [state, setState] = useState(preset.defaultState);
  if (!isOpen)
    return (
      <Button
        // without gaps there is nothing to fill
        onClick={() => (preset.variables.length > 0 ? setIsOpen(true) : onUse(preset.promptTemplate))}
      >
        {preset.label}
      </Button>
    );
  const words = renderQuickUseTemplate(preset, state);
  return (
    <section
      aria-label={preset.label}
      className="flex w-full flex-col gap-3 rounded-card border border-line p-3"
    >
      <h3 className="font-semibold">{preset.label}</h3>
      {preset.variables.map((variable) => (
        <QuickUseVariableField
          key={variable.key}
          variable={variable}
          value={state[variable.key]}
          onChange={(value) => setState({ ...state, [variable.key]: value })}
        />
      ))}
      <div>
        <div className="text-sm text-muted">{t("skills.quickUse.previewLabel", "将发送给 Agent")}</div>
        <p className="max-h-40 overflow-y-auto whitespace-pre-wrap">{words}</p>
      </div>
      <div className="flex justify-end gap-2">
        <Button onClick={() => setIsOpen(false)}>{t("skills.quickUse.cancelAction", "取消使用")}</Button>
        <Button variant="primary" disabled={!canSubmitQuickUse(preset, state)} onClick={() => onUse(words)}>
          {t("skills.quickUse.begin", "放入新任务")}
        </Button>
      </div>
    </section>
  );
}

interface QuickUseVariableFieldProps {
  variable: QuickUseVariable;
  value: unknown;
  onChange: (value: unknown) => void;
}

function QuickUseVariableField({ variable, value, onChange }: QuickUseVariableFieldProps) {
  const { key, type, label = key, placeholder, options = [], config = {} } = variable;
  if (type === "toggle")
    return (
      <Checkbox checked={Boolean(value)} onCheckedChange={onChange}>
        {label}
      </Checkbox>
    );
  if (type === "multiselect") {
    const chosen = Array.isArray(value) ? value : [];
    return (
      <fieldset className="flex flex-col gap-1.5">
        <legend className="mb-1 text-sm font-semibold">{label}</legend>
        {options.map((option) => (
          <Checkbox
            key={option.value}
            checked={chosen.includes(option.value)}
            onCheckedChange={(isOn) =>
              onChange(isOn ? [...chosen, option.value] : chosen.filter((one) => one !== option.value))
            }
          >
            {option.label}
          </Checkbox>
        ))}
      </fieldset>
    );
  }
  const shown = typeof value === "string" || typeof value === "number" ? String(value) : "";
  const isNumber = type === "number" || type === "slider";
  return (
    <Field label={label}>
      {type === "select" ? (
        <Select value={shown || options[0]?.value} onValueChange={onChange} options={options} />
      ) : isNumber ? (
        <Input
          type="number"
          value={shown}
          placeholder={placeholder}
          onChange={({ target }) => onChange(target.value === "" ? undefined : target.valueAsNumber)}
        />
      ) : (
        <Textarea
          rows={type === "textarea" ? Number(config["rows"]) || 2 : 1}
          value={shown}
          placeholder={placeholder}
          onChange={({ target }) => onChange(target.value)}
        />
      )}
    </Field>
  );
}
