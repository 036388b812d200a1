import { z } from "zod";
import { isActiveRun } from "#protocol/api/chat.ts";
import { IM, MESSAGE_TYPE } from "#protocol/api/im.ts";
import type { Language } from "#protocol/language.ts";
import { readAgent } from "../agents/records.ts";
import { insertSession } from "../chat/create.ts";
import { readSession } from "../chat/records.ts";
import { tellSessionChanged } from "../chat/tellSession.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, localized, pathId, readBody, route } from "../core/http.ts";
import { workspaceIn } from "../projects/records.ts";
import { addMessage } from "./messageLog.ts";
import { requireSeat, type Seat } from "./seats.ts";
import { requireReadable } from "./sending.ts";

const request = z.object({
  agent_id: z.string().min(1).max(100),
  additional_context: z.string().trim().max(2_000).default(""),
});

const QUESTION: Record<Language, string> = {
  "zh-CN": "这条消息说了什么？我该怎么处理？",
  "zh-TW": "這則訊息說了什麼？我該怎麼處理？",
  en: "What is this message about, and what should I do with it?",
  ja: "このメッセージの要点と、どう対応すればよいかを教えてください。",
  ko: "이 메시지는 무슨 내용이고, 어떻게 처리하면 될까요?",
  de: "Worum geht es in dieser Nachricht, und was soll ich damit tun?",
  fr: "De quoi parle ce message, et que dois-je en faire ?",
  es: "¿De qué trata este mensaje y qué debo hacer con él?",
};

/** A person's own task about a message. The window brings message and thread along, as material. */
export function serveAgentTasks(backend: Backend) {
  const { api, db, sessions } = backend;

  api.post(route(IM.AGENT_TASK, "id", "seq"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const seat = requireSeat(backend, userId, pathId(c, "id"));
    const { agent_id, additional_context: question } = await readBody(c, request);
    if (requireReadable(backend, seat, Number(pathId(c, "seq")) || 0).recalled_at) throw failure("NOT_FOUND");
    const { organization_id } = seat.member;
    const agent = readAgent(backend, userId, agent_id);
    const workspaceId = workspaceFor(seat);
    if (agent.organization_id !== organization_id || !agent.is_active || !workspaceId)
      throw failure("NOT_FOUND");
    const session_id = insertSession(backend, userId, {
      organization_id,
      workspace_id: workspaceId,
      agent_id,
    });
    const session = readSession(backend, session_id);
    const { space_id } = session;
    tellSessionChanged(backend, userId, session, "created");
    const default_prompt = question || localized(c, QUESTION);
    return answer<typeof IM.AGENT_TASK>(c, { session, space_id, session_id, default_prompt });
  });

  /** Theirs in the project whose conversation it is, else the one in which they worked last. */
  function workspaceFor({ conversation, member, userId }: Seat): string | undefined {
    const own = conversation.space_id && workspaceIn(backend, userId, conversation.space_id)?.id;
    if (own) return own;
    return db.get<{ id: string }>`SELECT workspaces.id FROM workspaces
      LEFT JOIN chat_sessions ON workspace_id = workspaces.id AND chat_sessions.user_id = workspaces.user_id
      WHERE workspaces.user_id = ${userId} AND workspaces.organization_id = ${member.organization_id}
        AND is_archived = 0 AND project_id IS NULL
      GROUP BY workspaces.id
      ORDER BY max(coalesce(last_message_at, chat_sessions.created_at)) DESC, is_home DESC LIMIT 1`?.id;
  }
}

interface TaskRunOfProject {
  no: number;
  task_id: string;
  title: string;
  responsible_id: string;
  agent_id: string;
  agent_name: string;
}

/** What agents did on a project's tasks stands in its conversation: that they have ended, and never what they said. */
export function tellOfTasks(backend: Backend) {
  const { db, hooks } = backend;
  hooks.on("runChanged", ({ sessionId, run }) => {
    // who has stopped it knows, and a device that fell silent may still come back
    const outcome = run.status === "completed" || run.status === "failed" ? run.status : undefined;
    if (!outcome || isActiveRun(run) || run.queue_depth > 0) return;
    const found = db.get<TaskRunOfProject>`SELECT conversations.no, task_id, project_tasks.title, responsible_id,
        agents.id AS agent_id, agents.name AS agent_name
      FROM project_task_runs JOIN project_tasks ON project_tasks.id = task_id
      JOIN conversations ON space_id = project_id
      JOIN chat_sessions ON chat_sessions.id = session_id JOIN agents ON agents.id = chat_sessions.agent_id
      WHERE session_id = ${sessionId} AND project_task_runs.user_id = responsible_id
        AND assignment_status = 'accepted'`;
    const ref = `${sessionId}/${run.run_id}`;
    const isTold = db.get`SELECT 1 FROM im_messages WHERE ref = ${ref}`;
    if (!found || isTold) return;
    db.transaction(() =>
      addMessage(backend, found.no, {
        ref,
        sender: { id: found.agent_id, type: "agent", name: found.agent_name },
        type: MESSAGE_TYPE.TEXT,
        content: found.title,
        metadata: {
          team_space_agent_update: true,
          session_id: sessionId,
          task_id: found.task_id,
          task_outcome: outcome,
          task_owner_id: found.responsible_id,
        },
        // their own windows tell them
        knownTo: [found.responsible_id],
      }),
    );
  });
}
