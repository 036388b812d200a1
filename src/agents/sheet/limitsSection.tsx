/*
 * Edits how many steps and credits one run in this workspace may use. The stored limits become a
 * switch and two numbers that may be empty, useTyped holds the changes, and saving writes them to
 * the space, leaving out empty numbers.
 */
import { useTranslation } from "react-i18next";
import { isExecutionLimitsEnabled, normalizeExecutionLimitsForCostCap } from "#protocol/agent/config.ts";
import { updateSpace } from "#src/spaces/changeSpace.ts";
import { Field } from "#src/ui/input.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { Switch } from "#src/ui/switch.tsx";
import type { SectionProps } from "./agentSettingsSheet.tsx";
import { SettingsSectionForm } from "./settingsSectionForm.tsx";
import { useTyped } from "#src/shell/useTyped.ts";

/**
 * Null stands for an empty field. The inputs get undefined in its place, and clearing one sets it
 * back to null.
 */
interface Limits {
  enabled: boolean;
  steps: number | null;
  credits: number | null;
}

/** How long an agent may work in one go, until it says how far it came. */
export function ExecutionLimitsSection({ space, canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  const { execution_limits: limits = {} } = space;
  // The switch is forced on in a copy, so the numbers are read the same way whether the limits are
  // on or off. The real position of the switch comes from the untouched limits below.
  const held = normalizeExecutionLimitsForCostCap({ ...limits, enabled: true });
  const stored: Limits = {
    enabled: isExecutionLimitsEnabled(limits),
    steps: held?.max_iterations_per_run ?? null,
    credits: held?.max_credits_per_run ?? null,
  };
  const { values: now, change, forget } = useTyped(`space-limits:${space.id}`, stored);
  // Turning the switch off locks both number fields but keeps their values, so turning it on again
  // before saving brings the same numbers back.
  const isOff = !canEdit || !now.enabled;
  return (
    <SettingsSectionForm
      dirty={(Object.keys(stored) as (keyof Limits)[]).some((name) => now[name] !== stored[name])}
      saveDisabled={!canEdit}
      onSubmit={async () => {
        // Spreading null or 0 adds no key, so an empty limit is left out rather than sent as null.
        // Enabled with 50 steps and no credits sends { enabled: true, max_iterations_per_run: 50
        // }. The numbers go along even when enabled is false.
        await updateSpace(space.id, {
          execution_limits: {
            enabled: now.enabled,
            ...(now.steps && { max_iterations_per_run: now.steps }),
            ...(now.credits && { max_credits_per_run: now.credits }),
          },
        });
        // Comes after the awaited update, so the typed values are not dropped when saving fails.
        forget();
        return t("memory.saveSuccess", "设置已保存");
      }}
    >
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <div className="font-semibold">{t("limits.title", "限制单次运行")}</div>
          <p className="text-sm text-muted">
            {t("limits.hint", "达到上限时，Agent 会说明做到哪里，你可以让它继续。")}
          </p>
        </div>
        <Switch
          aria-label={t("limits.title", "限制单次运行")}
          checked={now.enabled}
          disabled={!canEdit}
          onCheckedChange={(enabled) => change({ enabled })}
        />
      </div>
      <Field
        label={t("limits.steps", "步数")}
        hint={t("limits.stepsHint", "每次模型回答算一步。留空时最多 100 步。")}
      >
        <NumberField
          value={now.steps ?? undefined}
          min={2}
          max={10_000}
          disabled={isOff}
          boxClassName="max-w-40"
          onChange={(steps) => change({ steps: Math.round(steps) })}
          onClear={() => change({ steps: null })}
        />
      </Field>
      <Field
        label={t("limits.credits", "额度")}
        hint={t("limits.creditsHint", "1 个额度约为模型首次阅读 1000 个 token。留空表示不限。")}
      >
        <NumberField
          value={now.credits ?? undefined}
          min={1}
          max={1_000_000}
          disabled={isOff}
          boxClassName="max-w-40"
          onChange={(credits) => change({ credits })}
          onClear={() => change({ credits: null })}
        />
      </Field>
    </SettingsSectionForm>
  );
}
