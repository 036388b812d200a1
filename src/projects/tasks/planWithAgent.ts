/*
 * Opens a chat in which an agent plans a project, and sends it the opening instructions once. The
 * path runs from planWithAgent to findPlanning, which reuses a remembered active session or has a
 * new one made, then into that session, and last to kickoff for the message. What ties repeated
 * calls together is the plannings map: its entries are changed in place, so isStarted tells a
 * later call whether the agent has been asked. The map lives in memory and is emptied by the
 * registered reset.
 */
import { CHAT } from "#protocol/api/chat.ts";
import type { ProjectRecord } from "#protocol/api/project.ts";
import { messageOf } from "#src/bridge/values.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { apiService } from "#src/services/api.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { ensureProjectWorkspace } from "#src/spaces/projectWorkspaces.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toast } from "#src/ui/toast.tsx";

interface Planning {
  sessionId: string;
  /** Whether the agent has been asked. */
  isStarted: boolean;
}

const log = createLogger("ProjectPlanning");
const openings = singleFlight<void>();
/** The conversations in which this window plans projects, by project. */
const plannings = new Map<string, Planning>();
registerResetAction("project-planning", "reset", () => plannings.clear());

/**
 * Leads to the conversation in which an agent asks what the project is to achieve, and writes the tasks once the person
 * agrees to its plan. Says what went wrong.
 */
export const planWithAgent = (project: ProjectRecord): Promise<void> =>
  openings.run(project.id, async () => {
    try {
      const planning = await findPlanning(project);
      const { sessionId } = planning;
      const isThere = await enterChatSession(project.id, sessionId);
      // If the conversation could not be entered, isStarted is still false, so the next call tries
      // again. If the agent was already asked, entering was all there was to do.
      if (!isThere || planning.isStarted) return;
      // Set before the wait, so that whoever finds this entry while the message is under way does
      // not send a second one.
      planning.isStarted = true;
      const { accepted } = await chatActions().sendMessage(sessionId, {
        message: kickoff(project),
        displayMessage: i18n.t("project:planning.begin", "开始 AI 编排"),
      });
      // A message that was not accepted turns the flag back to false, and the next call sends the
      // kickoff again into the same session while that is active.
      planning.isStarted = accepted;
    } catch (error) {
      log.error("open project orchestration failed", error);
      toast({
        title: i18n.t("project:planning.failed", "AI 编排对话打开失败"),
        description: messageOf(error) || i18n.t("project:tryLater", "请稍后重试。"),
        variant: "destructive",
      });
    }
  });

async function findPlanning(project: ProjectRecord): Promise<Planning> {
  const known = plannings.get(project.id);
  // A remembered session counts only while the chat store holds it as active; one that is gone
  // from there or has another status is replaced by a new one below.
  if (known && useChatStore.getState().getSessionById(known.sessionId)?.status === "active") return known;
  await ensureProjectWorkspace(project);
  // The selected agent may belong to another organization than the project. In that case, or with
  // none selected, agent_id goes out as null.
  const { selectedAgent } = useAgentStore.getState();
  const session = await apiService.call(CHAT.QUICK_START, {
    body: {
      organization_id: project.organization_id,
      workspace_id: project.id,
      agent_id: selectedAgent?.organization_id === project.organization_id ? selectedAgent.id : null,
    },
  });
  // The store must know the session before the next call, since the check above looks it up there.
  useChatStore.getState().upsertSessionInSpace(session.space_id, session);
  // The map and the caller share this one object, which is why setting isStarted in planWithAgent
  // is seen by later calls.
  const planning = { sessionId: session.id, isStarted: false };
  plannings.set(project.id, planning);
  return planning;
}

/** The first message to the agent, in the language in which it shall answer. */
function kickoff({ name, description }: ProjectRecord): string {
  const about = description.trim();
  // Any language code that begins with "zh" gets the Chinese text. The others get the English one,
  // whose last line names the language to write in.
  const lines = getCurrentLanguage().startsWith("zh")
    ? [
        `你正在为当前 Project「${name}」启动 AI 编排。`,
        about && `Project 说明：${about}`,
        "现在只进入需求澄清阶段：不要调用任何 Project 工具，不要拆解任务，也不要创建看板任务。",
        "先用一条简短、自然的回复请用户说明这次想完成的目标；可以提示用户补充期望交付物、时间和关键约束，但不要替用户假设需求。",
        "收到用户进一步输入后，再调用 project_members_list 和 project_tasks_list 了解可分工成员与现有任务，提出有明确产出、依赖关系和责任人的完整方案。",
        "方案必须先交给用户确认；确认后才调用 project_tasks_create 一次性写入看板，不要让用户逐条手工创建。",
      ]
    : [
        `You are about to plan the project “${name}” with its members.`,
        about && `What it is about: ${about}`,
        "For now only find out what is wanted: call no project tool, don't split the work up, and create no tasks.",
        "First ask, in one short and natural message, what the person wants to achieve. You may ask for results, dates and limits, but assume nothing for them.",
        "Once they have answered, call project_members_list and project_tasks_list to see who can take what and which tasks there are. Then propose a complete plan: what comes out of each task, what depends on what, and who does it.",
        "The person must agree to the plan first. Only then write all tasks at once with project_tasks_create; nobody should have to create them by hand.",
        `Write in this language: ${getCurrentLanguage()}.`,
      ];
  // Drops the line about the project when its description is blank, since about is then an empty
  // string.
  return lines.filter(Boolean).join("\n");
}
