import { Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { IM_LIMITS } from "#protocol/api/im.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ColorPicker } from "#src/ui/colorPicker.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Dialog, DialogContent, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Input } from "#src/ui/input.tsx";
import { LABEL_COLORS } from "../model/constants.ts";
import type { IMLabel } from "../model/conversations.ts";
import { useIMStore } from "../useIMStore.ts";

interface LabelManagerProps {
  organizationId: string;
  onClose: () => void;
}

/** Makes, names, colours and deletes the labels by which somebody orders their conversations. */
export function LabelManager({ organizationId, onClose }: LabelManagerProps) {
  const { t } = useTranslation("kivchat");
  const labels = useIMStore((state) => state.labels).filter((label) => !label.is_system);
  const [deleted, setDeleted] = useState<IMLabel | null>(null);
  const { loadLabels, deleteLabel } = useIMStore.getState();
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-[400px]" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t("labelManage", "管理标签")}</DialogTitle>
        </DialogHeader>
        <DialogScrollBody className="flex max-h-80 flex-col gap-2">
          {labels.length === 0 && <p className="text-muted">{t("labelEmpty", "暂无标签")}</p>}
          {labels.map((label) => (
            <LabelRow
              key={label.id}
              label={label}
              taken={labels}
              onDelete={() => {
                setDeleted(label);
                // how many conversations bear it may have changed since
                void loadLabels(organizationId, true);
              }}
            />
          ))}
        </DialogScrollBody>
        {labels.length < IM_LIMITS.labels && (
          <NewLabel key={labels.length} organizationId={organizationId} taken={labels} />
        )}
        {deleted && (
          <ConfirmDialog
            open
            onOpenChange={() => setDeleted(null)}
            title={t("labelDelete", "删除标签")}
            description={t("labelDeleteConfirm", "删除标签「{{name}}」吗？使用它的会话：{{count}}", {
              name: deleted.name,
              count: (labels.find(({ id }) => id === deleted.id) ?? deleted).conversation_count,
            })}
            confirmText={t("labelDelete", "删除标签")}
            variant="destructive"
            onConfirm={() =>
              deleteLabel(deleted.id).catch((error) => {
                toastFailure(error, t("labelDeleteFailed", "删除标签失败，请稍后重试"));
                throw error;
              })
            }
          />
        )}
      </DialogContent>
    </Dialog>
  );
}

interface LabelRowProps {
  label: IMLabel;
  taken: readonly IMLabel[];
  onDelete: () => void;
}

function LabelRow({ label, taken, onDelete }: LabelRowProps) {
  const { t } = useTranslation("kivchat");
  const [name, setName] = useState(label.name);
  const error = useNameError(name, taken, label.id);
  const change = async (changes: { name?: string; color?: string }) => {
    try {
      await useIMStore.getState().updateLabel(label.id, changes);
    } catch (failure) {
      setName(label.name);
      toastFailure(failure, t("labelUpdateFailed", "更改标签失败，请稍后重试"));
    }
  };
  const save = () => {
    if (error) setName(label.name);
    else if (name.trim() !== label.name) void change({ name: name.trim() });
  };
  return (
    <div className="flex items-center gap-2">
      <ColorPicker
        small
        color={label.color}
        aria-label={t("labelColor", "标签颜色")}
        onChange={(color) => void change({ color })}
      />
      <Input
        value={name}
        aria-label={t("labelName", "标签名称")}
        invalid={Boolean(error)}
        title={error}
        onChange={({ target }) => setName(target.value)}
        onBlur={save}
        onEnter={save}
      />
      <IconButton label={t("labelDelete", "删除标签")} onClick={onDelete}>
        <Trash2 size={16} />
      </IconButton>
    </div>
  );
}

function NewLabel({ organizationId, taken }: { organizationId: string; taken: readonly IMLabel[] }) {
  const { t } = useTranslation("kivchat");
  const [name, setName] = useState("");
  const [color, setColor] = useState<string>(LABEL_COLORS[taken.length % LABEL_COLORS.length]!);
  const [isBusy, setBusy] = useState(false);
  const error = useNameError(name, taken);
  const create = async () => {
    if (error || isBusy) return;
    setBusy(true);
    try {
      const label = { organization_id: organizationId, name: name.trim(), color };
      await useIMStore.getState().createLabel(label);
    } catch (failure) {
      toastFailure(failure, t("labelCreateFailed", "创建标签失败，请稍后重试"));
    }
    setBusy(false);
  };
  return (
    <div>
      <div className="flex items-center gap-2">
        <ColorPicker small color={color} aria-label={t("labelColor", "标签颜色")} onChange={setColor} />
        <Input
          value={name}
          aria-label={t("labelNew", "新建标签")}
          placeholder={t("labelNew", "新建标签")}
          invalid={Boolean(name && error)}
          onChange={({ target }) => setName(target.value)}
          onEnter={() => void create()}
        />
        <Button
          icon={<Plus size={14} />}
          disabled={Boolean(error)}
          loading={isBusy}
          onClick={() => void create()}
        >
          {t("create", "创建")}
        </Button>
      </div>
      {name && error && (
        <p role="alert" className="mt-1 text-sm text-danger">
          {error}
        </p>
      )}
    </div>
  );
}

/** What is wrong with a label's name; nothing for one that can be taken. */
function useNameError(name: string, taken: readonly IMLabel[], ownId?: string): string | undefined {
  const { t } = useTranslation("kivchat");
  const trimmed = name.trim();
  if (!trimmed) return t("labelNameRequired", "请输入标签名称");
  if (trimmed.length > IM_LIMITS.labelName)
    return t("labelNameTooLong", "标签名称最多 {{max}} 个字符", { max: IM_LIMITS.labelName });
  if (taken.some((label) => label.id !== ownId && label.name === trimmed))
    return t("labelNameExists", "已有同名标签");
  return undefined;
}
