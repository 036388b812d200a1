/*
 * Shows the recorded model requests of one agent of a session in a dialog, with a navigation
 * beside the full content. The chosen agent decides which records useModelRequests reads over the
 * host bridge; the chosen time then picks one of them, and its messages and tools become rows.
 * Headings and tool rows put their elements into one map under an id, and a press in the
 * navigation looks up the same id to scroll there. The messages of the chat store follow as a
 * third part, for the main agent only.
 */
import { useQuery } from "@tanstack/react-query";
import { Download } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ModelRequestRecord } from "#protocol/agent/modelRequests.ts";
import { norvane } from "#src/bridge/host.ts";
import { useSubagents } from "#src/chat/runtime/subagents.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Select } from "#src/ui/select.tsx";
import { exportLlmSnapshot } from "./exportLlmSnapshot.ts";
import { CloudMessageRow, SentMessageRow, SnapshotNavGroup, SnapshotToolRow } from "./snapshotRows.tsx";

/**
 * One shared array, so that the store selector below returns the same value as long as a session
 * has no messages. A new [] on each call would look like a change every time.
 */
const NO_MESSAGES: readonly ChatMessage[] = [];
/**
 * Stands among the run ids of subagents as a value of the agent select, so no run id may equal it.
 * It becomes undefined before it reaches useModelRequests.
 */
const MAIN = "main";

interface SnapshotDialogProps {
  sessionId: string;
  onClose: () => void;
}

/** The last requests to a model, of the agent or one of its subagents, beside the messages as they are stored. */
export default function SnapshotDialog({ sessionId, onClose }: SnapshotDialogProps) {
  const { t, i18n } = useTranslation("chat");
  const [agentId, setAgentId] = useState(MAIN);
  // Holds the `at` of a request, not the request itself, so the choice outlives a new read of the
  // list. Undefined until the person picks one.
  const [chosen, setChosen] = useState<string>();
  const [active, setActive] = useState("messages");
  const elements = useRef(new Map<string, HTMLElement>());
  const requests = useModelRequests(sessionId, agentId === MAIN ? undefined : agentId);
  const stored = useChatStore((state) => state.messagesBySessionId[sessionId] ?? NO_MESSAGES);
  // A subagent with a blank label is told apart by the first four characters of its run id, as in
  // "子 Agent · 1a2b".
  const agents = useSubagents(sessionId).map(({ subagentRunId: id, label }) => ({
    value: id,
    label: label.trim() || `${t("subagent.tab.fallbackTitle", "子 Agent")} · ${id.slice(0, 4)}`,
  }));
  // Falls back to the last request of the list, both before a choice and when the chosen time
  // isn't in it, as after a change to another agent. Undefined only when the list is empty.
  const request = requests.find(({ at }) => at === chosen) ?? requests.at(-1);
  const cloudMessages = agentId === MAIN ? stored : NO_MESSAGES;

  // React calls a ref with null when its element goes, so the map holds no element that has left
  // the page. The inline refs below are new functions on each render, so entries are also removed
  // and set again then.
  const register = (id: string, element: HTMLElement | null) => {
    if (element) elements.current.set(id, element);
    else elements.current.delete(id);
  };
  // A tool's id is no group's id, so a jump to a tool leaves no group marked as active.
  const navigate = (id: string) => {
    setActive(id);
    elements.current.get(id)?.scrollIntoView({ block: "start" });
  };
  const save = () =>
    request &&
    exportLlmSnapshot(JSON.stringify(request, null, 2), `llm-snapshot-${sessionId.slice(0, 8)}.json`);
  const group = (id: string, label: string, count: number) => ({
    id,
    label,
    badge: count,
    isActive: active === id,
    onNavigate: navigate,
  });
  const titles = {
    tools: t("llmSnapshot.tools", "工具"),
    messages: t("llmSnapshot.messages", "消息"),
    cloud: t("llmSnapshot.cloudMessages", "服务器上的消息"),
  };

  // The dialog has no open state of its own: it is open while it is mounted, and the parent has to
  // unmount it on onClose. Tool names serve as React keys and as ids for scrolling, so they have
  // to be unique within a request.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="flex h-[85vh] max-w-240 flex-col overflow-hidden">
        <DialogHeader>
          <DialogTitle>{t("llmSnapshot.title", "模型读到的内容")}</DialogTitle>
        </DialogHeader>
        <div className="flex items-center gap-2">
          <Select
            size="small"
            aria-label={t("llmSnapshot.agent", "Agent")}
            value={agentId}
            onValueChange={setAgentId}
            options={[{ value: MAIN, label: t("llmSnapshot.mainAgent", "主 Agent") }, ...agents]}
          />
          {request && (
            <>
              <Select
                size="small"
                aria-label={t("llmSnapshot.request", "请求")}
                value={request.at}
                onValueChange={setChosen}
                options={requests.toReversed().map(({ at, model }) => ({
                  value: at,
                  label: `${new Date(at).toLocaleTimeString(i18n.language)} · ${model}`,
                }))}
              />
              <IconButton label={t("llmSnapshot.export", "导出为 JSON")} onClick={save}>
                <Download size={14} />
              </IconButton>
            </>
          )}
        </div>
        <div className="flex min-h-0 flex-1 gap-3">
          <nav className="w-52 shrink-0 overflow-y-auto">
            <SnapshotNavGroup {...group("messages", titles.messages, request?.messages.length ?? 0)} />
            <SnapshotNavGroup
              {...group("tools", titles.tools, request?.tools.length ?? 0)}
              startsOpen={false}
            >
              {request?.tools.map(({ name }) => (
                <button
                  key={name}
                  type="button"
                  onClick={() => navigate(`nav-tool-${name}`)}
                  className="block w-full truncate rounded-control py-0.5 pr-2 pl-8 text-left font-mono text-sm text-muted hover:bg-hover"
                >
                  {name}
                </button>
              ))}
            </SnapshotNavGroup>
            <SnapshotNavGroup {...group("cloud", titles.cloud, cloudMessages.length)} />
          </nav>
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll */}
          <div tabIndex={0} className="min-w-0 flex-1 overflow-y-auto rounded-card border border-line p-3">
            {!request && (
              <p className="mb-3 text-muted">{t("llmSnapshot.empty", "这里还没有发送给模型的请求")}</p>
            )}
            <Heading ref={(element) => register("messages", element)}>{titles.messages}</Heading>
            {request?.messages.map((message, place) => (
              <SentMessageRow key={place} message={message} index={place} />
            ))}
            <Heading ref={(element) => register("tools", element)}>{titles.tools}</Heading>
            {request?.tools.map((tool) => (
              <SnapshotToolRow key={tool.name} tool={tool} register={register} />
            ))}
            <Heading ref={(element) => register("cloud", element)}>{titles.cloud}</Heading>
            {cloudMessages.map((message, place) => (
              <CloudMessageRow key={message.id} message={message} index={place} />
            ))}
          </div>
        </div>
      </DialogContent>
    </Dialog>
  );
}

const Heading = ({ ref, children }: { ref: (element: HTMLElement | null) => void; children: string }) => (
  <h3 ref={ref} className="mt-4 mb-1 font-semibold first:mt-0">
    {children}
  </h3>
);

/** What a conversation's model was sent, read anew whenever the dialog opens. */
function useModelRequests(sessionId: string, subagentRunId?: string): readonly ModelRequestRecord[] {
  // Undefined while the store doesn't know the session, which keeps the query below switched off.
  // A null id counts as known.
  const organizationId = useChatStore((state) => state.getSessionById(sessionId)?.organization_id);
  const { data } = useQuery({
    queryKey: ["model-requests", sessionId, subagentRunId],
    staleTime: 0,
    gcTime: 0,
    enabled: organizationId !== undefined,
    // The assertion on organizationId holds because `enabled` keeps this from running without one.
    // A missing bridge or method gives an empty list, since a query function must not resolve to
    // undefined.
    queryFn: async () =>
      (await norvane()?.agentEngine?.readModelRequests?.({
        sessionId,
        organizationId: organizationId!,
        ...(subagentRunId && { subagentRunId }),
      })) ?? [],
  });
  // There is no data while the query is off, loading or failed, so the dialog then shows the same
  // text as for an agent without requests.
  return data ?? NO_REQUESTS;
}

const NO_REQUESTS: readonly ModelRequestRecord[] = [];
