/*
 * Edits a connector as JSON text with an optional name and description, for a new connector as
 * well as an existing one. Saving first runs the form through `validateManualConnectionForm`,
 * which answers either a request for the host or the key of an error text. A valid request is sent
 * as a managed action, and only after it succeeds does the dialog close and hand the saved
 * connection to the parent. A failure at either point leaves the dialog open with everything
 * typed.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { localMcp } from "../data/queries.ts";
import { runManagedAction } from "../flow/actions.ts";
import { type ManualConnectionForm, validateManualConnectionForm } from "./manualForm.ts";

interface ManualDialogProps {
  form: ManualConnectionForm;
  /**
   * Affects only the success message after an edit: an organization's connector gets its own
   * wording.
   */
  source: McpConnection["source"]["kind"];
  /** The agent that gets the new connector. */
  agentId: string | null;
  onClose: () => void;
  onSaved: (connection: McpConnection) => void;
}

/**
 * Shown only as a placeholder. It holds a single server, as the validation turns down a
 * configuration with several.
 */
const EXAMPLE = `{
  "mcpServers": {
    "notes": { "command": "npx", "args": ["-y", "notes-mcp"], "env": { "NOTES_KEY": "…" } }
  }
}`;

/** A connector by its configuration, as services describe it for other programs. */
export function ManualDialog({ form: first, source, agentId, onClose, onSaved }: ManualDialogProps) {
  const { t, i18n } = useTranslation("space");
  // The form from the props is only the starting value. Unsaved writing is detected by comparing
  // object identity with it, so the caller has to pass the same object on every render. Typing a
  // change and undoing it still counts as written.
  const [form, setForm] = useState(first);
  const [error, setError] = useState<string>();
  const [isSaving, setIsSaving] = useState(false);
  // Stays the same while the dialog is open, because the fields change only the configuration,
  // name and description.
  const isNew = !form.connectionId;
  // Any edit clears the error, which spoke of the earlier input.
  const change = (next: Partial<ManualConnectionForm>) => {
    setForm({ ...form, ...next });
    setError(undefined);
  };

  const save = async () => {
    const request = validateManualConnectionForm(form);
    // A string is a text key that carries its own namespace. The message appears under the JSON
    // field, even when it is the name that is missing.
    if (typeof request === "string") return setError(i18n.t(request));
    setIsSaving(true);
    // Filled inside the callback, because `runManagedAction` answers only whether the action
    // worked, not what it returned.
    let saved: McpConnection | undefined;
    const isDone = await runManagedAction(`manual:${form.connectionId ?? "new"}`, async () => {
      // Only a new connector with a known agent is attached in the same request; otherwise the
      // spread adds no field.
      saved = await localMcp().saveManualConnection({
        ...request,
        ...(isNew && agentId && { attachToAgentId: agentId }),
      });
    });
    setIsSaving(false);
    // The managed action has already shown the error, so the form just stays open for another try.
    if (!isDone || !saved) return;
    // who gets a new one is asked next
    const said = isNew
      ? agentId &&
        t("mcpConnections.manual.createSuccessAgentScope", "手动 MCP 连接已创建，并已挂到当前 Agent")
      : source === "organization"
        ? t("mcpConnections.manual.organizationSaveSuccess", "个人补充配置已保存")
        : t("mcpConnections.manual.saveSuccess", "手动 MCP 连接已更新");
    if (said) toast.success(said);
    // Closes first, so if the parent opens a next dialog in `onSaved`, this call can't close it
    // again.
    onClose();
    onSaved(saved);
  };
  return (
    <WritingDialog onClose={onClose} isWritten={form !== first} isBusy={isSaving} className="max-w-[560px]">
      <DialogHeader>
        <DialogTitle>
          {isNew
            ? t("mcpConnections.manual.newTitle", "按配置添加连接器")
            : t("mcpConnections.manual.editTitle", "编辑连接器")}
        </DialogTitle>
        <DialogDescription>
          {isNew
            ? t(
                "mcpConnections.manual.newHint",
                "粘贴服务提供的 MCP 配置。密钥会加密保存，只交给这个连接器。",
              )
            : t(
                "mcpConnections.manual.editHint",
                "已保存的密钥显示为 ••••，不改就保持原样。换地址或命令后需要重新填写。",
              )}
        </DialogDescription>
      </DialogHeader>
      <Field label={t("mcpConnections.manual.json", "JSON 配置")} error={error} required>
        <Textarea
          rows={8}
          spellCheck={false}
          className="font-mono text-sm"
          placeholder={EXAMPLE}
          value={form.jsonConfig}
          onChange={({ target }) => change({ jsonConfig: target.value })}
        />
      </Field>
      <Field label={t("mcpConnections.manual.name", "名称")}>
        <Input
          value={form.name}
          maxLength={200}
          placeholder={t("mcpConnections.manual.namePlaceholder", "不填则用配置里的名称")}
          onChange={({ target }) => change({ name: target.value })}
          onEnter={() => void save()}
        />
      </Field>
      <Field label={t("mcpConnections.manual.description", "描述")}>
        <Input
          value={form.description}
          maxLength={2_000}
          onChange={({ target }) => change({ description: target.value })}
          onEnter={() => void save()}
        />
      </Field>
      <DialogFooter>
        <Button disabled={isSaving} onClick={onClose}>
          {t("common:cancel", "取消")}
        </Button>
        <Button variant="primary" loading={isSaving} onClick={() => void save()}>
          {isNew ? t("mcpConnections.manual.add", "添加") : t("common:save", "保存")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
