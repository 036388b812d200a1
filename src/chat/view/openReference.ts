import { isBlock } from "#protocol/agent/messages.ts";
import { text } from "#src/bridge/values.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { scrollToMessage } from "#src/chat/sessions/messageNavigation.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { linkToPlan } from "./plans/linkToPlan.ts";
import { parsePlanBlock } from "./plans/readPlan.ts";
import { isOpenable } from "./tools/webAddress.ts";

/** What a press on something does that the person points the agent to. Nothing for what has no place of its own. */
export function openerOfReference(
  { type, resourceId, spaceId, label, meta }: ComposerContextRef,
  tabScopeKey: string | null,
): (() => void) | undefined {
  if (type === "mcp_server") return undefined;
  if (type === "conversation_reference")
    return () => void enterChatSession(spaceId ?? null, resourceId, { verifySessionExists: true });
  if (type === "plan") return openerOfPlan({ ...meta, plan_name: label }, tabScopeKey);
  const line = Number(meta?.startLine) || undefined;
  const isAddress = ["web_selection", "web_annotation", "webpage"].includes(type);
  if (isAddress && !isOpenable(resourceId)) return undefined;
  const isPath = ["code_file", "code_selection", "folder"].includes(type);
  const address = isAddress
    ? resourceId
    : isPath
      ? pathFrom(text(meta?.rootPath), resourceId) + (line ? `#L${line}` : "")
      : serializeSelfFormat({ type, id: resourceId, meta: { title: label } });
  return () => void openResourceUrlInSpace(address, tabScopeKey);
}

function openerOfPlan(fields: Record<string, unknown>, tabScopeKey: string | null): (() => void) | undefined {
  const plan = parsePlanBlock({ ...fields, plan_ref: fields.planRef });
  const link = plan && linkToPlan(plan);
  if (link) return () => void openResourceUrlInSpace(link, tabScopeKey);
  const { currentSessionId: sessionId, messagesBySessionId } = useChatStore.getState();
  const ref = plan?.plan_ref;
  if (!sessionId || ref?.kind !== "call") return undefined;
  const proposal = messagesBySessionId[sessionId]?.find(({ content_blocks_json: blocks }) =>
    blocks?.some((block) => isBlock(block, "tool_use") && block.id === ref.id),
  );
  return proposal && (() => void scrollToMessage(sessionId, proposal.id));
}

const pathFrom = (folder: string | undefined, path: string) =>
  folder && !path.startsWith("/") && !/^[a-z]:/i.test(path) ? `${folder}/${path}` : path;
