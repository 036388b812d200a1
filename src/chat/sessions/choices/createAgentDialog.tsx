import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { createAgentWithFeedback } from "./createAgent.ts";

/** What the server takes. */
const NAME_LENGTH = 100;
const RULES_LENGTH = 20_000;

export interface CreateAgentDialogProps {
  organizationId: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onCreated: (agent: Agent) => void;
}

export function CreateAgentDialog({ open, onOpenChange, ...rest }: CreateAgentDialogProps) {
  const { t } = useTranslation("common");
  const [isBusy, setIsBusy] = useState(false);
  return (
    <Dialog open={open} onOpenChange={(next) => !isBusy && onOpenChange(next)}>
      <DialogContent closeLabel={t("close", "关闭")} className="max-w-[440px]">
        <CreateAgentForm
          {...rest}
          isBusy={isBusy}
          onBusyChange={setIsBusy}
          onClose={() => onOpenChange(false)}
        />
      </DialogContent>
    </Dialog>
  );
}

interface CreateAgentFormProps extends Pick<CreateAgentDialogProps, "organizationId" | "onCreated"> {
  isBusy: boolean;
  onBusyChange: (isBusy: boolean) => void;
  onClose: () => void;
}

/** Lives as long as the dialog is open, so that each opening starts empty. */
function CreateAgentForm({ organizationId, onCreated, isBusy, onBusyChange, onClose }: CreateAgentFormProps) {
  const { t } = useTranslation("space");
  const [name, setName] = useState("");
  const [rules, setRules] = useState("");

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy || !name.trim()) return;
    onBusyChange(true);
    const agent = await createAgentWithFeedback({
      organization_id: organizationId,
      name: name.trim(),
      custom_rules: rules.trim(),
    });
    onBusyChange(false);
    if (!agent) return;
    onCreated(agent);
    onClose();
  };
  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-4">
      <DialogHeader>
        <DialogTitle>{t("agentCreate.title", "创建 Agent")}</DialogTitle>
      </DialogHeader>
      <Field label={t("create.name", "名称")}>
        <Input
          value={name}
          maxLength={NAME_LENGTH}
          disabled={isBusy}
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      <Field
        label={t("agentCreate.rules", "规则（可选）")}
        hint={t("agentCreate.rulesHint", "它在每个任务中都会遵守，对所有使用它的人有效")}
      >
        <Textarea
          value={rules}
          maxLength={RULES_LENGTH}
          disabled={isBusy}
          onChange={({ target }) => setRules(target.value)}
        />
      </Field>
      <DialogFooter>
        <Button disabled={isBusy} onClick={onClose}>
          {t("common:cancel", "取消")}
        </Button>
        <Button type="submit" variant="primary" disabled={!name.trim()} loading={isBusy}>
          {t("create.submit", "创建")}
        </Button>
      </DialogFooter>
    </form>
  );
}
