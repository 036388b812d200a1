/*
 * Lists the managed agents as checkboxes and keeps the ticks as a local draft, which starts from
 * the agents the connector has now. Saving turns the draft into a difference against the attached
 * ids and hands that to the parent through `onSave`. The parent does the actual work, and its
 * answer decides whether the dialog closes. Nothing here calls the host.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { type PendingAgentAssignments, changesBetween } from "../data/relations.ts";

interface AgentsDialogProps {
  connection: McpConnection;
  /** The agents that the person manages. */
  agents: readonly Agent[];
  /** What happens next, where that isn't plain. */
  hint: string | undefined;
  onClose: () => void;
  /** Answers whether all was done; else the dialog stays. */
  onSave: (changes: PendingAgentAssignments) => Promise<boolean>;
}

/** Which agents have the connector, saved together. */
export function AgentsDialog({ connection, agents, hint, onClose, onSave }: AgentsDialogProps) {
  const { t } = useTranslation("space");
  const { attachedAgentIds } = connection;
  // The set is filled on the first render only, so a connection refreshed meanwhile doesn't
  // overwrite the ticks. With agents a and b attached, unticking b and ticking c leaves {a, c}.
  // Each toggle builds a new set, because React takes a changed set with the same identity for no
  // change.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() => new Set(attachedAgentIds));
  const [isSaving, setIsSaving] = useState(false);
  const save = async () => {
    setIsSaving(true);
    // The ids shown go along, since the attached and chosen ids alone don't tell which agents had
    // a checkbox here.
    const ids = agents.map(({ id }) => id);
    const isDone = await onSave(changesBetween(attachedAgentIds, chosen, ids));
    // Ends the busy state before the answer is looked at, so after `false` the buttons work again
    // and the ticks are still there for another try.
    setIsSaving(false);
    if (isDone) onClose();
  };
  // While a save runs, a request to close is ignored and Cancel is disabled, so the dialog is
  // still there to act on the answer.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isSaving && onClose()}>
      <DialogContent className="max-w-[400px]">
        <DialogHeader>
          <DialogTitle>
            {t("mcpConnections.managedAgents.title", "「{{name}}」给哪些 Agent 用？", {
              name: connection.name,
            })}
          </DialogTitle>
          <DialogDescription>
            {hint ?? t("mcpConnections.spaceAttach.hint", "勾选后该 Agent 即可调用此 MCP 的工具。")}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-1">
          {agents.map(({ id, name, avatar }) => (
            <Checkbox
              key={id}
              checked={chosen.has(id)}
              onCheckedChange={(isOn) =>
                setChosen(new Set(isOn ? [...chosen, id] : [...chosen].filter((each) => each !== id)))
              }
              className="min-h-8 items-center"
            >
              <span className="flex min-w-0 items-center gap-2">
                <AgentAvatar avatar={avatar} size={24} />
                <span className="truncate">{name}</span>
              </span>
            </Checkbox>
          ))}
          {agents.length === 0 && (
            <EmptyState size="sm" title={t("mcpConnections.spaceAttach.empty", "没有可用的 Agent")} />
          )}
        </DialogScrollBody>
        <DialogFooter>
          <Button disabled={isSaving} onClick={onClose}>
            {t("common:cancel", "取消")}
          </Button>
          <Button variant="primary" loading={isSaving} onClick={() => void save()}>
            {t("common:save", "保存")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
