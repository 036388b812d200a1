/*
 * Edits one subagent template, or makes a new one, in a dialog. The fields write through change
 * into a single draft, and save sends that draft as a PATCH for an existing template or to the
 * adding route for a new one. On success the parent hears onSaved and then onClose; on failure the
 * dialog stays open with the draft and the reason. The starting value is kept beside the draft, so
 * that the dialog knows whether anything was written.
 */
import { type FormEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  SUBAGENT_TYPES,
  type SubagentRoleTemplate,
  type SubagentTemplateRequest,
  WORKSPACE,
} from "#protocol/api/workspace.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import { DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";
import { EFFORT_TEXTS, TYPE_TEXTS } from "./subagentTypes.ts";

/**
 * What a new subagent starts with. It is shared by all openings, so it must not be mutated; change
 * copies instead.
 */
const NEW: SubagentTemplateRequest = { name: "", subagent_type: "explore", mode: "wait" };
/**
 * In the order of the menu. The literal types let each value index EFFORT_TEXTS.
 */
const EFFORTS = ["off", "low", "medium", "high"] as const;

interface SubagentDialogProps {
  workspaceId: string;
  /** The subagent to change; without one, a new one is made. */
  template: SubagentRoleTemplate | undefined;
  onClose: () => void;
  onSaved: () => void;
}

/**
 * The state is set up from template on mount alone, so the parent has to mount the dialog anew for
 * another template.
 */
export function SubagentDialog({ workspaceId, template, onClose, onSaved }: SubagentDialogProps) {
  const { t } = useTranslation(["space", "common"]);
  // Held in state without a setter: if the parent passes a fresh template object after a refetch,
  // the comparison with draft below still refers to the value that editing began with.
  const [begun] = useState<SubagentTemplateRequest>(template ?? NEW);
  const [draft, setDraft] = useState(begun);
  const [error, setError] = useState("");
  const [isSaving, setIsSaving] = useState(false);
  const models = useModelStore((state) => state.availableModels);
  // The void makes the effect return undefined; React would take a returned value for a cleanup
  // function.
  useEffect(() => void useModelStore.getState().refreshModelsIfStale(), []);
  // Makes a new object each time, so the draft counts as written even when the old text is typed
  // again. It spreads the draft of this render: call it once per event, as a second call in the
  // same handler would undo the first.
  const change = (next: Partial<SubagentTemplateRequest>) => setDraft({ ...draft, ...next });
  // The default for mode serves the display; a draft without a mode is also sent without one.
  const { name, mode = "wait", model_id: modelId, thinking_level: effort } = draft;

  const save = async (event: FormEvent) => {
    event.preventDefault();
    // The button is held back in these cases too, but the form's submit event is what starts the
    // request, so the check stands here as well.
    if (isSaving || !name.trim()) return;
    setIsSaving(true);
    setError("");
    // An existing template's draft carries id and version, which stay out of the body. The
    // defaults in front give a new draft these two keys as well, so that both cases can be taken
    // apart alike.
    const { id: _, version: __, ...body } = { id: "", version: 0, ...draft };
    try {
      if (template)
        await apiService.call(WORKSPACE.UPDATE_SUBAGENT(workspaceId, template.id), { method: "PATCH", body });
      else await apiService.call(WORKSPACE.ADD_SUBAGENT(workspaceId), { body });
      toast.success(
        template
          ? t("subagent.updateSuccess", "子 Agent 已保存")
          : t("subagent.createSuccess", "子 Agent 已创建"),
      );
      // The list is told before the dialog goes. isSaving stays true on this path, so no second
      // save can start while it closes.
      onSaved();
      onClose();
    } catch (failure) {
      const whatFailed = template
        ? t("subagent.updateError", "子 Agent 保存失败")
        : t("subagent.createError", "子 Agent 创建失败");
      setError(failureText(failure, whatFailed));
      // Reset after a failure alone, which makes the form usable again with everything that was
      // typed.
      setIsSaving(false);
    }
  };

  // Both menus use an empty string for the system default, and change turns it into null. Picking
  // "high" and then the default thus sends thinking_level as null, while a field never touched
  // stays as it was.
  return (
    <WritingDialog
      onClose={onClose}
      isWritten={draft !== begun}
      isBusy={isSaving}
      closeLabel={t("common:close", "关闭")}
      className="max-w-[560px]"
    >
      <form onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
        <DialogHeader>
          <DialogTitle>
            {template ? t("subagent.editTitle", "编辑子 Agent") : t("subagent.createTitle", "新建子 Agent")}
          </DialogTitle>
        </DialogHeader>
        <Field label={t("subagent.name", "名称")}>
          <Input
            value={name}
            maxLength={100}
            placeholder={t("subagent.namePlaceholder", "例如：代码审查")}
            onChange={({ target }) => change({ name: target.value })}
          />
        </Field>
        <Field label={t("subagent.description", "描述")}>
          <Input
            value={draft.description ?? ""}
            maxLength={500}
            placeholder={t("subagent.descPlaceholder", "这个子 Agent 用来做什么？")}
            onChange={({ target }) => change({ description: target.value })}
          />
        </Field>
        <Field label={t("subagent.systemPrompt", "角色设定")}>
          <Textarea
            rows={4}
            value={draft.system_prompt ?? ""}
            maxLength={20_000}
            placeholder={t("subagent.systemPromptPlaceholder", "描述它的角色、任务和需要遵守的规则")}
            onChange={({ target }) => change({ system_prompt: target.value })}
          />
        </Field>
        <Field label={t("subagent.type", "任务类型")}>
          <RadioGroup
            look="rows"
            value={draft.subagent_type}
            onValueChange={(subagent_type) => change({ subagent_type })}
            options={SUBAGENT_TYPES.map((value) => ({
              value,
              label: t(`subagent.${TYPE_TEXTS[value]}`),
              description: t(`subagent.${TYPE_TEXTS[value]}Desc`),
            }))}
          />
        </Field>
        <div className="grid grid-cols-2 gap-4">
          <Field label={t("subagent.model", "模型")}>
            <Select
              value={modelId ?? ""}
              onValueChange={(id) => change({ model_id: id || null })}
              options={[
                { value: "", label: t("subagent.modelDefault", "跟随系统默认") },
                ...models.map(({ id, display_name }) => ({ value: id, label: display_name })),
              ]}
            />
          </Field>
          <Field label={t("subagent.thinkingLevel", "思考深度")}>
            <Select
              value={effort ?? ""}
              onValueChange={(level) => change({ thinking_level: level || null })}
              options={[
                { value: "", label: t("subagent.thinkingDefault", "跟随系统默认") },
                ...EFFORTS.map((value) => ({ value, label: t(`subagent.${EFFORT_TEXTS[value]}`) })),
              ]}
            />
          </Field>
        </div>
        <Field label={t("subagent.mode", "执行方式")}>
          <SegmentedControl
            value={mode}
            onValueChange={(next) => change({ mode: next })}
            options={[
              { value: "wait", label: t("subagent.modeWait", "同步等待") },
              { value: "background", label: t("subagent.modeBackground", "后台执行") },
            ]}
          />
        </Field>
        <ToolNames
          label={t("subagent.allowedTools", "工具白名单")}
          hint={t(
            "subagent.toolsHint",
            "工具名称，用逗号分隔，例如 read_file, grep_search。留空表示不限制。",
          )}
          names={draft.allowed_tools}
          onChange={(allowed_tools) => change({ allowed_tools })}
        />
        <ToolNames
          label={t("subagent.deniedTools", "工具黑名单")}
          names={draft.denied_tools}
          onChange={(denied_tools) => change({ denied_tools })}
        />
        {error && <StatusNotice tone="danger" description={error} />}
        <DialogFooter>
          <Button disabled={isSaving} onClick={onClose}>
            {t("common:cancel", "取消")}
          </Button>
          <Button type="submit" variant="primary" disabled={!name.trim()} loading={isSaving}>
            {t("actions.save", "保存")}
          </Button>
        </DialogFooter>
      </form>
    </WritingDialog>
  );
}

interface ToolNamesProps {
  label: string;
  hint?: string;
  /**
   * A template may lack the list; it is then shown as an empty field.
   */
  names: string[] | undefined;
  onChange: (names: string[]) => void;
}

/**
 * Keeps the raw text apart from the parsed names. Were the field filled from names, "read_file,"
 * would become "read_file" at once, and nobody could type the comma before the next name.
 */
function ToolNames({ label, hint, names = [], onChange }: ToolNamesProps) {
  // Read on mount alone; later changes of names don't rewrite what is being typed.
  const [text, setText] = useState(names.join(", "));
  return (
    <Field label={label} hint={hint}>
      <Input
        value={text}
        spellCheck={false}
        onChange={({ target }) => {
          setText(target.value);
          // Splits at runs of blanks and of Western or Chinese commas: "read_file, grep_search，"
          // gives read_file, grep_search and an empty piece, which the filter drops. An emptied
          // field gives an empty list, not undefined. Duplicates stay.
          onChange(target.value.split(/[\s,，]+/).filter(Boolean));
        }}
      />
    </Field>
  );
}
