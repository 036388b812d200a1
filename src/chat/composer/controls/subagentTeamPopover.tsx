/*
 * Lets a person pick who helps in a conversation and stores the pick in the conversation's
 * context. The outer component gathers the candidates and holds the open state; the inner one is
 * mounted just while the popover is open, so each opening reads the stored team afresh. Switches
 * change local state alone. Saving, by the button or by a press outside after a change, reads the
 * context again, replaces its team and writes the whole back, then closes the popover.
 */
import { useQuery } from "@tanstack/react-query";
import { Users } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { CHAT } from "#protocol/api/chat.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("SubagentTeam");

export interface SubagentTeamPopoverProps {
  sessionId: string;
  organizationId: string;
}

/**
 * Who helps in this conversation: the workspace's own subagents, and other agents. Where there are none, there is nothing
 * to choose.
 */
export function SubagentTeamPopover({ sessionId, organizationId }: SubagentTeamPopoverProps) {
  const { t } = useTranslation("chat");
  const session = useChatStore((state) => state.getSessionById(sessionId));
  // Empty while the session isn't loaded, which keeps the query below from running.
  const workspaceId = session?.workspace_id ?? "";
  const all = useAgentStore(({ agents }) => agents);
  // The empty default covers loading and failure alike: until there is an answer, the candidates
  // are the organization's agents alone.
  const { data: described = [] } = useQuery({
    queryKey: ["subagents", workspaceId],
    queryFn: async () => (await apiService.call(WORKSPACE.SUBAGENTS(workspaceId))).subagents,
    enabled: workspaceId !== "",
  });
  // Subagents come first, without the disabled ones. The agent that leads this conversation is
  // left out, as it can't be its own helper.
  const helpers = [
    ...described.filter(({ is_enabled: isEnabled }) => isEnabled),
    ...agentsOf(organizationId, all).filter(({ id }) => id !== session?.agent_id),
  ];
  const [isOpen, setOpen] = useState(false);
  // A failure is logged and not shown, since the list can still be built from the subagents and
  // from what the store holds.
  useEffect(() => {
    useAgentStore
      .getState()
      .loadAgents(organizationId)
      .catch((error) => log.warn("who may help isn't known:", error));
  }, [organizationId]);
  // Has to stay below the last hook: React needs the same hooks in the same order on every render,
  // also when the list goes from empty to filled.
  if (helpers.length === 0) return null;
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <IconButton label={t("subagent.team.entry", "团队配置（选择协作子 Agent）")}>
          <Users size={15} strokeWidth={1.75} />
        </IconButton>
      </PopoverTrigger>
      {isOpen && (
        <Team key={sessionId} sessionId={sessionId} helpers={helpers} onSaved={() => setOpen(false)} />
      )}
    </Popover>
  );
}

interface TeamProps {
  sessionId: string;
  /**
   * The few fields that subagents and agents have in common, so one list can show both.
   */
  helpers: readonly { id: string; name: string; description: string; icon?: string }[];
  onSaved: () => void;
}

function Team({ sessionId, helpers, onSaved }: TeamProps) {
  const { t } = useTranslation("chat");
  /** The subagents that the person has chosen; nothing until that is known. */
  const [chosen, setChosen] = useState<readonly string[]>();
  // Set by the first switch. Without it, a press outside an untouched popover would write the
  // context for nothing.
  const [isChanged, setChanged] = useState(false);
  const [isSaving, setSaving] = useState(false);
  // An effect event, so that the effect below can use the current `t` without depending on it and
  // loading again when it changes.
  const tellFailure = useEffectEvent((error: unknown) => {
    log.error("加载团队配置失败", sessionId, error);
    toast.error(t("subagent.team.loadError", "加载团队配置失败"));
  });
  useEffect(() => {
    // Cleared on unmount, so a late answer neither sets state nor raises a toast for a popover
    // that is already closed.
    let isCurrent = true;
    apiService.call(CHAT.CONTEXT(sessionId)).then(
      ({ group_runtime: team }) => {
        // A missing or inactive team counts as nobody chosen, even if some of its roles are marked
        // as enabled.
        const roles = team?.is_active ? team.roles.filter(({ enabled }) => enabled) : [];
        if (isCurrent) setChosen(roles.map(({ template_id: id }) => id));
      },
      (error) => isCurrent && tellFailure(error),
    );
    return () => void (isCurrent = false);
    // once: what the person has chosen since would be lost
  }, [sessionId]);

  // `chosen!` holds on both ways in: the button is disabled until the team is loaded, and a press
  // outside needs a change, which needs the switches to be there.
  const save = async () => {
    setSaving(true);
    // Helpers that weren't chosen are written too, as not enabled. With helpers a, b, c and b
    // chosen, the flags are false, true, false and the team is active; with none chosen it is
    // inactive, which loads again as an empty choice.
    const roles = helpers.map(({ id }) => ({ template_id: id, enabled: chosen!.includes(id) }));
    const group_runtime = { is_active: roles.some(({ enabled }) => enabled), roles };
    try {
      // Read right before writing, because the body carries the whole context: an older copy would
      // put back old values of the fields beside the team.
      const context = await apiService.call(CHAT.CONTEXT(sessionId));
      const body = { ...context, group_runtime };
      await apiService.call(CHAT.PUT_CONTEXT(sessionId), { method: "PUT", body });
      toast.success(t("subagent.team.saved", "团队配置已保存，下一条消息生效"));
      onSaved();
    } catch (error) {
      log.error("保存团队配置失败", sessionId, error);
      toast.error(t("subagent.team.saveError", "保存团队配置失败"));
    } finally {
      // Runs after a failure as well, or the button would stay in its loading state and a second
      // try would be impossible.
      setSaving(false);
    }
  };

  return (
    <PopoverContent
      className="flex w-80 flex-col gap-2 p-3"
      align="start"
      // whoever goes on writing means the team that stands here
      onInteractOutside={() => isChanged && !isSaving && void save()}
    >
      <h2 className="font-semibold">{t("subagent.team.title", "本会话协作团队")}</h2>
      <p className="text-sm text-muted">
        {t("subagent.team.hint", "勾选参与本会话的子 Agent 角色；不选则可用全部工作空间角色。")}
      </p>
      {!chosen && <p className="text-muted">{t("subagent.team.loading", "加载中…")}</p>}
      {chosen && (
        <ul className="max-h-64 overflow-y-auto">
          {helpers.map(({ id, name, description, icon }) => (
            <li key={id} className="flex items-center gap-2 py-1">
              <span className="min-w-0 flex-1">
                <span className="block truncate">{icon ? `${icon} ${name}` : name}</span>
                {description.trim() && (
                  <span className="block truncate text-sm text-muted">{description.trim()}</span>
                )}
              </span>
              <Switch
                size="sm"
                aria-label={name}
                checked={chosen.includes(id)}
                onCheckedChange={(isOn) => {
                  // Builds a new array each time, since React compares state by identity and would
                  // skip the render for one changed in place.
                  setChosen(isOn ? [...chosen, id] : chosen.filter((other) => other !== id));
                  setChanged(true);
                }}
              />
            </li>
          ))}
        </ul>
      )}
      <Button variant="primary" className="self-end" disabled={!chosen} loading={isSaving} onClick={save}>
        {isSaving ? t("subagent.team.saving", "保存中…") : t("subagent.team.save", "保存")}
      </Button>
    </PopoverContent>
  );
}
