/*
 * Gives a task to an agent with optional words and files, or leads to the conversation of a run
 * that is still active. The draft is kept in the composer state under a key made from the task id,
 * so the text field, the attachments and the sending code in startRun share it. Starting goes in a
 * fixed order: check the attachments, ensure the workspace, settle the agent, create the run, then
 * open its conversation and send the draft. When a run has ended, whatever was left unsent in its
 * conversation moves back to this draft.
 */
import { Paperclip, Play } from "lucide-react";
import { useEffect, useMemo, useRef } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { ComposerParts } from "#src/chat/composer/attachmentChips.tsx";
import { addFiles } from "#src/chat/runtime/chatAttachments.ts";
import { changeComposer, moveComposer, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { ensureProjectWorkspace } from "#src/spaces/projectWorkspaces.ts";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { BareTextarea } from "#src/ui/input.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";
import { beginRun, canStart, kickoffScopeKey, openRun, prepareRun } from "./startRun.ts";
import { isActiveRun } from "./taskFacts.ts";
import type { TaskPart } from "./taskPage.tsx";
import { useTaskAction } from "./useTask.ts";

const log = createLogger("ProjectTask");

/** Where the responsible person chooses an agent and has it work on the task. */
export function RunCard({ project, task, isOwn }: TaskPart) {
  const { t } = useTranslation("project");
  const { busyKey, act } = useTaskAction();
  const scopeKey = kickoffScopeKey(task.id);
  // Selects the text alone out of the draft, which also holds attachments; those are rendered by
  // ComposerParts from the same key.
  const text = useComposerContent(scopeKey, (content) => content.text);
  const fileInput = useRef<HTMLInputElement>(null);
  const isOver = task.work_status === "done" || task.work_status === "cancelled";
  const isOpen = isOwn && !project.is_archived && task.assignment_status === "accepted" && !isOver;

  const known = useAgentStore((state) => state.agents);
  const agents = useMemo(() => agentsOf(project.organization_id, known), [project.organization_id, known]);
  // Agents are fetched just for somebody who can use the card. A failure is logged and leaves the
  // list as the store has it; with no agents the select is disabled.
  useEffect(() => {
    if (isOpen)
      useAgentStore
        .getState()
        .loadAgents(project.organization_id)
        .catch((error) => log.warn("the agents could not be listed", error));
  }, [isOpen, project.organization_id]);
  const run = task.latest_run;
  // At most one of current and ended is filled. An active run gives current and shows the link to
  // its conversation; a run that is over gives ended, and the form returns for another try.
  const current = run && isActiveRun(run.status) ? run.chat_session_id : "";
  const ended = isOpen && run && !current ? run.chat_session_id : "";
  // Depends on the ended session's id, so the move happens when a run ends or the card first shows
  // an ended one, not on each render.
  useEffect(() => {
    // written where nothing can be sent any more
    if (ended) moveComposer(conversationScopeKey(ended), scopeKey);
  }, [ended, scopeKey]);
  // Stands below the hooks on purpose: React needs the same hooks in the same order on each
  // render, also when isOpen changes.
  if (!isOpen) return null;

  if (current)
    return (
      <TitledCard
        title={
          run!.status === "preparing" ? t("run.start", "交给 Agent 执行") : t("run.atWork", "Agent 正在处理")
        }
      >
        <div className="flex items-center gap-3 px-4 py-3">
          <p className="min-w-0 flex-1 text-muted">
            {run!.status === "preparing"
              ? t("run.waitsForWords", "会话已准备好，等你发出第一条消息。")
              : t("run.follow", "你可以在会话中查看进展、回答问题。")}
          </p>
          <Button variant="primary" onClick={() => void openRun(project.id, current)}>
            {t("run.open", "打开会话")}
          </Button>
        </div>
      </TitledCard>
    );

  // most people have one agent, which then is chosen already
  const agentId = task.selected_agent?.id ?? agents[0]?.id;
  // Saves the choice on the task at once. The select shows agentId, which follows
  // task.selected_agent, so there is no local copy to keep in step.
  const configure = (agent_id: string) =>
    act("agent", () =>
      apiService.call(PROJECT_TASK.UPDATE(project.id, task.id), { method: "PATCH", body: { agent_id } }),
    );
  const start = async () => {
    // The agent is checked first, so canStart, which shows a message about unfinished or failed
    // uploads, is not asked when nothing could start anyway.
    if (!agentId || !canStart(task.id)) return;
    const started = await act("run", async () => {
      await ensureProjectWorkspace(project);
      // The agent shown may be just the first of the list, not yet stored on the task. It has to
      // be saved before the run is created, or the task would still have no agent at that point.
      if (!task.selected_agent)
        await apiService.call(PROJECT_TASK.UPDATE(project.id, task.id), {
          method: "PATCH",
          body: { agent_id: agentId },
        });
      // Hands on the record that the server returns, because beginRun reads the new session id
      // from its latest_run; the task from the props dates from before the run.
      return prepareRun(task);
    });
    // Reached with a record only when the steps above succeeded. Otherwise the draft stays in this
    // card, as beginRun is what forgets it.
    if (started) await beginRun(started);
  };
  return (
    <TitledCard
      title={run ? t("run.again", "继续执行") : t("run.start", "交给 Agent 执行")}
      action={
        <Select
          quiet
          aria-label={t("run.agent", "由哪个 Agent 执行")}
          value={agentId}
          placeholder={t("noAgent", "暂无可用的 Agent")}
          disabled={busyKey !== null || agents.length === 0}
          onValueChange={(id) => void configure(id)}
          options={agents.map(({ id, name }) => ({ value: id, label: name }))}
        />
      }
    >
      <ComposerParts scopeKey={scopeKey} />
      <BareTextarea
        rows={3}
        value={text}
        aria-label={t("run.words", "给 Agent 的补充说明")}
        placeholder={t("run.wordsHint", "补充说明（可选）。Agent 已经知道任务的标题和描述。")}
        onChange={({ target }) => changeComposer(scopeKey, { text: target.value })}
        className="block w-full px-4 py-3"
      />
      <div className="flex items-center gap-2 px-2 pb-2">
        <IconButton label={t("run.attach", "添加附件")} onClick={() => fileInput.current?.click()}>
          <Paperclip size={16} />
        </IconButton>
        <input
          ref={fileInput}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            // The files are copied into an array before the input is cleared, since clearing
            // empties its list.
            addFiles(scopeKey, [...(target.files ?? [])]);
            // Without this, choosing the same file again, for instance after removing it, would
            // not fire a change event.
            target.value = "";
          }}
        />
        <span className="flex-1" />
        <Button
          variant="primary"
          icon={<Play size={14} />}
          disabled={!agentId || (busyKey !== null && busyKey !== "run")}
          loading={busyKey === "run"}
          onClick={() => void start()}
        >
          {run ? t("run.goAgain", "重新运行") : t("run.go", "开始执行")}
        </Button>
      </div>
    </TitledCard>
  );
}
