/*
 * Offers two menus for a task that is still being written: the agent that does it and the
 * workspace that it belongs to. Both take their options from the space's organization and hand
 * them to Choice, which draws the button and the menu. Picking an agent changes the draft and the
 * agent store, while picking a workspace goes through moveNewTask, which takes the draft along.
 */
import { Bot, ChevronDown, Folder, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useCreateSpaceDialogStore } from "#src/spaces/useCreateSpaceDialogStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { moveNewTask } from "./newTask.ts";
import { useDraftMessageStore } from "./useDraftMessageStore.ts";

export interface NewTaskChoicesProps {
  spaceId: string;
  /** Of the new task's draft. */
  scopeKey: string;
}

/** Who works on a new task, and in which workspace. What leaves nothing to choose isn't there. */
export function NewTaskChoices({ spaceId, scopeKey }: NewTaskChoicesProps) {
  const organizationId = useSpaceStore(
    (state) => state.spaces.find(({ id }) => id === spaceId)?.organization_id,
  );
  if (!organizationId) return null;
  return (
    <>
      <AgentChoice organizationId={organizationId} scopeKey={scopeKey} />
      <WorkspaceChoice organizationId={organizationId} spaceId={spaceId} />
    </>
  );
}

function AgentChoice({ organizationId, scopeKey }: { organizationId: string; scopeKey: string }) {
  const { t } = useTranslation("chat");
  // Filtered outside of the selector, which would otherwise return a fresh array at each read that
  // never equals the last.
  const known = useAgentStore((state) => state.agents);
  const selectedId = useAgentStore((state) => state.selectedAgent?.id);
  const draftAgentId = useDraftMessageStore((state) => state.draftMessages[scopeKey]?.agentId);
  const agents = Object.values(known).filter(
    (agent) => agent.organization_id === organizationId && agent.is_active,
  );
  // The draft's own agent goes before the general selection. If that id isn't among the active
  // agents of this organization, current is undefined and the button shows the label instead of a
  // name.
  const current = agents.find(({ id }) => id === (draftAgentId ?? selectedId));
  return (
    <Choice
      label={t("newTask.agent", "由谁来做")}
      icon={<Bot size={14} />}
      current={current?.name}
      entries={agents.map((agent) => ({
        label: agent.name,
        checked: agent === current,
        exclusive: true,
        onSelect: () => {
          // Written to the draft as well, so that this task keeps its agent when the selection
          // changes elsewhere.
          useDraftMessageStore.getState().changeDraftMessage(scopeKey, { agentId: agent.id });
          useAgentStore.getState().selectAgent(agent);
        },
      }))}
    />
  );
}

/**
 * Workspaces that would run remotely are left out, except the one the task is in: the menu needs
 * it for the button's name and the check mark.
 */
function WorkspaceChoice({ organizationId, spaceId }: { organizationId: string; spaceId: string }) {
  const { t } = useTranslation(["chat", "space"]);
  const spaces = useSpaceStore((state) => state.spaces);
  // an agent works where the workspace's folder is
  const workspaces = workspacesOf(spaces, organizationId).filter(
    ({ id }) => id === spaceId || resolveRunLocation({ spaceId: id }) !== "remote",
  );
  return (
    <Choice
      label={t("newTask.workspace", "在哪个工作空间")}
      icon={<Folder size={14} />}
      current={workspaces.find(({ id }) => id === spaceId)?.name}
      entries={[
        ...workspaces.map(({ id, name }) => ({
          label: name,
          checked: id === spaceId,
          exclusive: true,
          // Picking the checked workspace does nothing, as moveNewTask returns when both ids are
          // equal.
          onSelect: () => moveNewTask(spaceId, id),
        })),
        "separator",
        {
          label: t("space:create.title", "创建工作空间"),
          icon: <Plus />,
          // The id exists only after the workspace was created, so the move waits in the callback.
          onSelect: () => useCreateSpaceDialogStore.getState().openCreate((id) => moveNewTask(spaceId, id)),
        },
      ]}
    />
  );
}

interface ChoiceProps {
  label: string;
  icon: ReactNode;
  current: string | undefined;
  entries: readonly MenuEntry[];
}

function Choice({ label, icon, current, entries }: ChoiceProps) {
  // A single agent makes one entry, so that menu disappears. A single workspace comes with the
  // separator and the create entry, which makes three, so its menu stays.
  if (entries.length < 2) return null;
  return (
    <Menu>
      <MenuTrigger>
        <Button
          variant="quiet"
          size="small"
          icon={icon}
          aria-label={`${label}: ${current ?? ""}`}
          className="min-w-0"
        >
          <span className="max-w-50 truncate">{current ?? label}</span>
          <ChevronDown size={12} aria-hidden />
        </Button>
      </MenuTrigger>
      <MenuContent>
        <MenuEntries entries={entries} />
      </MenuContent>
    </Menu>
  );
}
