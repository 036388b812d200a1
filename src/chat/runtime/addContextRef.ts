import { norvane } from "#src/bridge/host.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { draftSpaceId, scopeSessionId } from "#src/shell/conversationScopes.ts";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { toast } from "#src/ui/toast.tsx";
import { addFiles } from "./chatAttachments.ts";
import { changeComposer } from "./composerState.ts";
import { belongsElsewhere } from "./elsewhere.ts";
import type { ComposerContextRef } from "./types.ts";

const log = createLogger("ContextRef");
/** Things that are known by their paths, which mean something else on another computer, or nothing. */
const OF_THIS_COMPUTER = ["code_file", "folder", "terminal_session"];

/**
 * Points the agent to something with the next message; once only, however often it is added. A file of this computer goes
 * along to an agent on another one. False for what can't, which the person is told.
 */
export function addContextRef(scopeKey: string, ref: ComposerContextRef): boolean {
  if (OF_THIS_COMPUTER.includes(ref.type) && worksElsewhereFor(scopeKey)) {
    if (ref.type !== "code_file") return tellOnThisComputer(ref.label);
    void attachFile(scopeKey, ref);
    return true;
  }
  changeComposer(scopeKey, (content) => ({
    ...content,
    contextRefs: [...content.contextRefs.filter(({ id }) => id !== ref.id), ref],
  }));
  return true;
}

/** Whether the agent that gets what is written there works on another computer. */
export function worksElsewhereFor(scopeKey: string): boolean {
  const sessionId = scopeSessionId(scopeKey);
  return sessionId
    ? belongsElsewhere(sessionId)
    : resolveRunLocation({ spaceId: draftSpaceId(scopeKey) }) === "remote";
}

export function tellOnThisComputer(name: string): false {
  toast.warning(
    i18n.t("chat:input.onThisComputer", {
      name,
      defaultValue:
        "「{{name}}」在这台电脑上，而 Agent 在另一台设备上工作，无法访问它。文件可以作为附件发送。",
    }),
  );
  return false;
}

async function attachFile(scopeKey: string, { resourceId: path, label }: ComposerContextRef): Promise<void> {
  try {
    const address = norvane()?.content?.fileAddress?.(path, accounts().organizationId() ?? "");
    const answer = await fetch(address ?? "");
    if (!answer.ok) throw new Error(`The file can't be read: ${answer.status}`);
    const content = await answer.blob();
    addFiles(scopeKey, [new File([content], label, { type: content.type })]);
  } catch (error) {
    log.warn("a file of this computer doesn't go along:", error);
    toast.warning(
      i18n.t("chat:input.fileRefDropFailed", "「{{name}}」添加到对话失败，请重试或另存后再拖入", {
        name: label,
      }),
    );
  }
}
