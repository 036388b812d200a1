/*
 * Lists the subagents of a workspace as cards and lets those who may edit create, change, switch
 * and delete them. One query holds the list; no change is written into it locally, each is sent to
 * the server and followed by a refetch. Two pieces of state decide what lies above the list:
 * edited opens the form, deleted the confirmation. The cards hold no data of their own and report
 * clicks through callbacks.
 */
import { useQuery } from "@tanstack/react-query";
import { Bot, Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type SubagentRoleTemplate, WORKSPACE } from "#protocol/api/workspace.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { apiService } from "#src/services/api.ts";
import { labelled } from "#src/services/phrases.ts";
import { Badge } from "#src/ui/badge.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Card } from "#src/ui/page.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { SectionProps } from "./agentSettingsSheet.tsx";
import { SubagentDialog } from "./subagentDialog.tsx";
import { EFFORT_TEXTS, isEffort, isKnownType, TYPE_TEXTS } from "./subagentTypes.ts";

/**
 * The most characters of a system prompt that go into a card; the styling may cut the single line
 * shorter still.
 */
const MOST_INSTRUCTIONS = 100;

/** To whom the agents of this workspace can hand parts of their work. */
export function SubagentsSection({ space: { id: workspaceId }, canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  // Undefined closes the form, "new" opens it empty, and a template opens it for that one.
  const [edited, setEdited] = useState<SubagentRoleTemplate | "new">();
  // Awaits confirmation; nothing is deleted while it is merely set.
  const [deleted, setDeleted] = useState<SubagentRoleTemplate>();
  const { data, isError, refetch } = useQuery({
    queryKey: ["subagents", workspaceId],
    queryFn: async () => (await apiService.call(WORKSPACE.SUBAGENTS(workspaceId))).subagents,
    staleTime: 0,
  });

  // Sends the opposite of the state on the card, and nothing else of the template. The switch
  // moves when the refetch brings the new value, so after a failure it stays with what the server
  // has.
  const toggle = async ({ id, is_enabled }: SubagentRoleTemplate) => {
    try {
      await apiService.call(WORKSPACE.UPDATE_SUBAGENT(workspaceId, id), {
        method: "PATCH",
        body: { is_enabled: !is_enabled },
      });
    } catch (error) {
      // Not thrown again: the card's click handler drops the promise, so nobody would catch it.
      toastFailure(error, t("subagent.toggleError", "状态切换失败"));
    }
    await refetch();
  };
  // In contrast to toggle it passes the failure on, since its promise is handed to the
  // confirmation dialog.
  const remove = async ({ id }: SubagentRoleTemplate) => {
    try {
      await apiService.call(WORKSPACE.DELETE_SUBAGENT(workspaceId, id), { method: "DELETE" });
      toast.success(t("subagent.deleteSuccess", "子 Agent 已删除"));
    } catch (error) {
      toastFailure(error, t("subagent.deleteError", "子 Agent 删除失败"));
      throw error;
    } finally {
      // Finishes before the promise settles, so the list is already up to date when the dialog
      // hears the outcome.
      await refetch();
    }
  };
  // False without the right to edit, which React renders as nothing. It stands beside the subtitle
  // when there are subagents and inside the empty state when there are none, so it doesn't appear
  // twice.
  const create = canEdit && (
    <Button icon={<Plus size={14} aria-hidden />} onClick={() => setEdited("new")}>
      {t("subagent.create", "新建子 Agent")}
    </Button>
  );

  // While data is undefined and nothing has failed, just the subtitle shows. A failed refetch
  // keeps the cards of the last good answer, because the error state also requires that there is
  // no data. The form is mounted by edited, so each opening starts with fresh state.
  return (
    <>
      <div className="flex items-center gap-3">
        <p className="min-w-0 flex-1 text-sm text-muted">
          {t("subagent.subtitle", "预定义专用子 Agent，当前 Agent 执行任务时可按名称调用")}
        </p>
        {Boolean(data?.length) && create}
      </div>
      {isError && !data && (
        <EmptyState
          title={t("subagent.loadError", "子 Agent 加载失败")}
          action={<Button onClick={() => void refetch()}>{t("workingDir.retryAction", "重试")}</Button>}
        />
      )}
      {data?.length === 0 && (
        <Card>
          <EmptyState
            className="py-8"
            icon={<Bot size={28} strokeWidth={1.5} aria-hidden />}
            title={t("subagent.empty", "还没有子 Agent")}
            description={t("subagent.emptyHint", "为代码审查等专门任务新建一个")}
            action={create}
          />
        </Card>
      )}
      {data?.map((template) => (
        <SubagentTemplateCard
          key={template.id}
          template={template}
          canManage={canEdit}
          onEdit={() => setEdited(template)}
          onToggle={() => void toggle(template)}
          onDelete={() => setDeleted(template)}
        />
      ))}
      {edited && (
        <SubagentDialog
          workspaceId={workspaceId}
          template={edited === "new" ? undefined : edited}
          onClose={() => setEdited(undefined)}
          onSaved={() => void refetch()}
        />
      )}
      <ConfirmDialog
        open={deleted !== undefined}
        onOpenChange={() => setDeleted(undefined)}
        variant="destructive"
        title={t("subagent.deleteConfirmTitle", "确定要删除子 Agent 吗？")}
        description={t("subagent.deleteConfirmItemName", { name: deleted?.name })}
        confirmText={t("actions.confirmDelete", "永久删除")}
        onConfirm={() => deleted && remove(deleted)}
      />
    </>
  );
}

interface SubagentTemplateCardProps {
  template: SubagentRoleTemplate;
  /**
   * Without it the buttons and the switch are left out, not greyed.
   */
  canManage: boolean;
  onEdit: () => void;
  onToggle: () => void;
  onDelete: () => void;
}

function SubagentTemplateCard({
  template,
  canManage,
  onEdit,
  onToggle,
  onDelete,
}: SubagentTemplateCardProps) {
  const { t } = useTranslation("space");
  const { name, icon, description, subagent_type: type, is_enabled: isOn, model_id: modelId } = template;
  // Undefined when the template names no model or one the store doesn't list; in the latter case
  // the card shows the bare id.
  const model = useModelStore(({ availableModels }) => availableModels.find(({ id }) => id === modelId));
  // Trimmed before cutting, so leading blank lines don't use up the limit: 30 blanks before 250
  // characters still give the first 100 of those characters. A prompt of blanks alone becomes
  // empty, and its line is left out.
  const instructions = template.system_prompt.trim().slice(0, MOST_INSTRUCTIONS);
  // Version 1 without model and thinking level leaves the list empty, and the line disappears;
  // version 3 with level "high" gives two parts. A level unknown here is shown as it came.
  const meta = [
    modelId && labelled(t("subagent.cardModel", "模型"), model?.display_name ?? modelId),
    template.thinking_level &&
      labelled(
        t("subagent.cardThinking", "思维"),
        isEffort(template.thinking_level)
          ? t(`subagent.${EFFORT_TEXTS[template.thinking_level]}`)
          : template.thinking_level,
      ),
    // the first one is no news
    template.version > 1 && `v${template.version}`,
  ].filter(Boolean);
  // A type without a known text appears under its raw name in the badge, so a template of such a
  // type can still be listed.
  return (
    <Card className={cx("flex flex-col gap-1 px-4 py-3", !isOn && "opacity-60")}>
      <div className="flex items-center gap-2">
        {icon ? <span aria-hidden>{icon}</span> : <Bot size={16} aria-hidden className="text-muted" />}
        <span className="min-w-0 truncate font-semibold">{name}</span>
        <Badge>{isKnownType(type) ? t(`subagent.${TYPE_TEXTS[type]}`) : type}</Badge>
        <span className="flex-1" />
        {canManage && (
          <>
            <IconButton size="small" label={t("subagent.editTitle", "编辑子 Agent")} onClick={onEdit}>
              <Pencil size={14} />
            </IconButton>
            <IconButton size="small" label={t("subagent.deleteConfirmTitle")} onClick={onDelete}>
              <Trash2 size={14} />
            </IconButton>
            <Switch
              size="sm"
              aria-label={t("subagent.enabled", "启用")}
              checked={isOn}
              onCheckedChange={onToggle}
            />
          </>
        )}
      </div>
      {description && <p className="line-clamp-2 text-muted">{description}</p>}
      {instructions && <p className="truncate font-mono text-xs text-muted">{instructions}</p>}
      {meta.length > 0 && <p className="text-sm text-muted">{meta.join(" · ")}</p>}
    </Card>
  );
}
