import type { ExternalArchiveMessage, ExternalArchiveRef } from "#protocol/host/import.ts";
import { norvane } from "#src/bridge/host.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { useExternalArchiveIndexStore } from "#src/spaces/useExternalArchiveIndexStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { openExternalArchiveAsConversation } from "./imports/openExternalArchiveAsConversation.ts";
import { workspacesHere } from "./imports/useImportJobStore.ts";

/** A conversation from another program on its way to somebody. */
export interface HistoryToSend {
  organizationId: string;
  id: string;
  name: string;
  file(): Promise<File>;
}

let send: ((history: HistoryToSend) => void) | undefined;

/** Registers how a task's history is sent to a person: the conversations between people ask to whom it goes. */
export function registerHistorySender(sender: NonNullable<typeof send>): void {
  send = sender;
}

/** Whether a conversation can be sent: messages have a card for those of Codex. */
export const canSendHistory = ({ source }: ExternalArchiveRef): boolean =>
  source === "codex" && Boolean(send);

export const sendHistory = (organizationId: string, archive: ExternalArchiveRef, name: string): void =>
  send?.({
    organizationId,
    id: archive.sourceSessionId,
    name,
    async file() {
      const whole = await norvane()?.import?.getArchive?.({ ...archive, organizationId });
      if (!whole) throw new Error(i18n.t("import:conversations.openFailed", "打开外部历史对话失败，请重试"));
      const lines = whole.messages.map((message) => `${JSON.stringify(message)}\n`);
      return new File(lines, `${name.replaceAll(/[/\\:*?"<>|\n]/g, " ").slice(0, 80)}.jsonl`, {
        type: "text/plain",
      });
    },
  });

export interface SentHistory extends Pick<HistoryToSend, "organizationId" | "id" | "name"> {
  /** The person who has sent it, and asked in it. */
  from: string;
  /** The name of the agent that answered there. */
  agent: string;
}

/** Keeps what a colleague has sent on this computer, and goes on from it in a task. */
export async function openSentHistory(
  { organizationId, id, name, from, agent }: SentHistory,
  file: Uint8Array,
): Promise<void> {
  await loadTexts(["import"]);
  const messages = new TextDecoder()
    .decode(file)
    .split("\n")
    .flatMap(readLine)
    .map((message) => ({ ...message, author: message.role === "user" ? from : agent }));
  if (messages.length === 0) throw new Error(i18n.t("import:conversations.reasons.empty"));
  const spaces = workspacesHere(organizationId);
  const selected = useSpaceStore.getState().selectedSpace?.id;
  const space =
    spaces.find((one) => one.id === selected) ?? spaces.find((one) => one.is_default) ?? spaces[0];
  const archive = await norvane()?.import?.keepReceived?.({
    organizationId,
    workspaceId: space?.id ?? "",
    sourceSessionId: id,
    title: name,
    messages,
  });
  if (!archive) return;
  useExternalArchiveIndexStore.getState().bump();
  await openExternalArchiveAsConversation(organizationId, archive);
}

/** Somebody else has written it: what has another form is left out. */
function readLine(line: string): ExternalArchiveMessage[] {
  try {
    const read: unknown = JSON.parse(line);
    if (!isRecord(read) || typeof read["text"] !== "string") return [];
    const { role, text: said, created_at: at, tools } = read;
    if (role !== "user" && role !== "assistant") return [];
    const named = Array.isArray(tools) ? tools.filter((name) => typeof name === "string") : [];
    return [{ role, text: said, created_at: text(at) ?? "", ...(named.length > 0 && { tools: named }) }];
  } catch {
    return [];
  }
}
