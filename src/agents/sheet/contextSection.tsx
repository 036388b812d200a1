/*
 * Edits the working memory settings stored in the configuration of the sheet's agent. The stored
 * record is laid over the defaults to get four plain form values, useTyped holds what the person
 * has changed, and saving merges those values back into the stored record. Because the settings
 * belong to the agent, changing them takes the right to change that agent as well as canEdit from
 * the sheet.
 */
import { useTranslation } from "react-i18next";
import { MEMORY_DEFAULTS_V2 } from "#protocol/agent/config.ts";
import { isRecord } from "#src/bridge/values.ts";
import { inWords } from "#src/services/failureText.ts";
import { inSentences } from "#src/services/phrases.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Field } from "#src/ui/input.tsx";
import { NumberField } from "#src/ui/numberField.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { useMayChangeAgent } from "../rights.ts";
import type { SectionProps } from "./agentSettingsSheet.tsx";
import { SettingsSectionForm } from "./settingsSectionForm.tsx";
import { useSheetAgent } from "./useSheetAgent.ts";
import { useTyped } from "#src/shell/useTyped.ts";

/**
 * The fields carry the names used in working_memory, so saving can spread them straight in. All
 * are primitives, which lets the form find changes with a plain comparison per field.
 */
interface MemoryForm {
  strategy: "auto_condense" | "prune_only";
  /**
   * A fraction, while the field shows a percentage: 0.8 appears as 80, and entering 85 stores
   * 0.85. The field rounds for display because the multiplication can leave a tiny remainder.
   */
  pressure_threshold: number;
  emergency_keep_messages: number;
  max_summary_tokens: number;
}

/** How an agent keeps long conversations within what its model can read. */
export function ContextManagementSection({ canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  const agent = useSheetAgent();
  // The form is a component of its own, so its hooks can rely on an agent being there.
  if (!agent)
    return (
      <p className="text-muted">
        {t("profileSheet.noExecutionContext", "暂无法保存此工作空间的执行设置，请刷新后重试")}
      </p>
    );
  // The key starts a fresh form when the sheet's agent changes.
  return <ContextForm key={agent.id} agent={agent} canEdit={canEdit} />;
}

function ContextForm({ agent, canEdit }: { agent: Agent; canEdit: boolean }) {
  const { t } = useTranslation("space");
  // The hook stands before && so that it runs on every render; behind canEdit it would be skipped
  // at times and break the order of hooks.
  const mayChange = useMayChangeAgent(agent) && canEdit;
  const memory = recordIn(agent.agent_config, "memory");
  const stored = deriveMemoryFormState(memory);
  const { values: now, change, forget } = useTyped(`agent-context:${agent.id}`, stored);
  // Also decides whether the summary length can be edited, as pruning writes no summary.
  const condenses = now.strategy !== "prune_only";

  const save = async () => {
    // The order of the spreads matters: keys the form does not know survive, while version and the
    // four form values replace what was stored. A working_memory of { x: 1, strategy: "prune_only"
    // } keeps x and takes the strategy from the form.
    const next = {
      ...memory,
      version: MEMORY_DEFAULTS_V2.version,
      working_memory: { ...recordIn(memory, "working_memory"), ...now },
    };
    await inWords(
      useAgentStore.getState().updateAgent(agent.id, { agent_config: { memory: next } }),
      t("errors.updateFailed", "更新失败"),
    );
    // Reached only if the update did not throw, so a failed save leaves the typed values in place.
    forget();
    return t("memory.saveSuccess", "设置已保存");
  };

  return (
    <SettingsSectionForm
      dirty={(Object.keys(stored) as (keyof MemoryForm)[]).some((name) => now[name] !== stored[name])}
      saveDisabled={!mayChange}
      onSubmit={save}
    >
      <p className="text-sm text-muted">
        {inSentences(
          t("memory.contextMovedHint"),
          t("memory.ofAgent", { name: agent.name, defaultValue: "「{{name}}」在哪里工作都按这些设置。" }),
        )}
      </p>
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <div className="font-semibold">{t("memory.session.autoSummaryLabel", "自动总结")}</div>
          <p className="text-sm text-muted">
            {condenses
              ? t("memory.session.autoSummaryOnHint", "较早的消息会被压缩成摘要")
              : t("memory.session.autoSummaryOffHint", "较早的消息会被直接截断")}
          </p>
        </div>
        <Switch
          aria-label={t("memory.session.autoSummaryLabel", "自动总结")}
          checked={condenses}
          disabled={!mayChange}
          onCheckedChange={(isOn) => change({ strategy: isOn ? "auto_condense" : "prune_only" })}
        />
      </div>
      <Field
        label={t("memory.session.threshold", "窗口用到多少时处理")}
        hint={t("memory.session.thresholdHint", "占模型上下文窗口的百分比")}
      >
        <NumberField
          value={Math.round(now.pressure_threshold * 100)}
          min={20}
          max={95}
          step={5}
          trailing="%"
          disabled={!mayChange}
          boxClassName="max-w-40"
          onChange={(percent) => change({ pressure_threshold: percent / 100 })}
        />
      </Field>
      <Field label={t("memory.session.keep", "保持原样的最新消息数")}>
        <NumberField
          value={now.emergency_keep_messages}
          min={1}
          max={200}
          disabled={!mayChange}
          boxClassName="max-w-40"
          onChange={(count) => change({ emergency_keep_messages: Math.round(count) })}
        />
      </Field>
      <Field label={t("memory.session.summaryLength", "摘要最多多少个 token")}>
        <NumberField
          value={now.max_summary_tokens}
          min={128}
          max={16_384}
          step={128}
          disabled={!mayChange || !condenses}
          boxClassName="max-w-40"
          onChange={(count) => change({ max_summary_tokens: Math.round(count) })}
        />
      </Field>
    </SettingsSectionForm>
  );
}

/**
 * Fills gaps from the defaults: a stored working_memory with just max_summary_tokens 1024 yields
 * 1024 and the usual values for the other three. Any strategy other than "prune_only" reads as
 * "auto_condense", so the switch has a definite position.
 */
function deriveMemoryFormState(memory: Record<string, unknown>): MemoryForm {
  const usual = MEMORY_DEFAULTS_V2.working_memory;
  const given = { ...usual, ...recordIn(memory, "working_memory") };
  return {
    strategy: (given.strategy as string) === "prune_only" ? "prune_only" : "auto_condense",
    pressure_threshold: given.pressure_threshold,
    emergency_keep_messages: given.emergency_keep_messages,
    max_summary_tokens: given.max_summary_tokens,
  };
}

/**
 * Gives an empty record when the key is absent or holds something isRecord rejects, so callers can
 * spread the result or look into it without checking.
 */
function recordIn(owner: Record<string, unknown>, name: string): Record<string, unknown> {
  const value = owner[name];
  return isRecord(value) ? value : {};
}
