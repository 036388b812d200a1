/*
 * Turns a context reference into a function that opens what it points to, or into undefined when
 * there is nothing to open. Conversations are entered as sessions, a field leads to its table, a
 * plan to its document, file or proposing call, and the rest become an address for the resource
 * router. That address is built on the press, not before, so the time in a passage is that of the
 * press.
 */
import { isBlock } from "#protocol/agent/messages.ts";
import { strings, text } from "#src/bridge/values.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { scrollToMessage } from "#src/chat/sessions/messageNavigation.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { linkToPlan } from "./plans/linkToPlan.ts";
import { parsePlanBlock } from "./plans/readPlan.ts";
import { openElsewhere } from "./tools/openFile.ts";
import { isOpenable } from "./tools/webAddress.ts";

/** What a press on something does that the person points the agent to. Nothing for what has no place of its own. */
export function openerOfReference(
  { type, resourceId, spaceId, label, meta }: ComposerContextRef,
  tabScopeKey: string | null,
): (() => void) | undefined {
  if (type === "mcp_server" || type === "group_message") return undefined;
  if (type === "conversation_reference")
    return () => void enterChatSession(spaceId ?? null, resourceId, { verifySessionExists: true });
  // A field opens the table named in its meta, and its own id isn't used. Without a tableId it
  // falls through to the general case below.
  const tableId = type === "field" && text(meta?.tableId);
  if (tableId)
    return () =>
      void openResourceUrlInSpace(serializeSelfFormat({ type: "kivdata", id: tableId }), tabScopeKey);
  // The label comes last and so replaces a plan_name that meta may hold.
  if (type === "plan") return openerOfPlan({ ...meta, plan_name: label }, tabScopeKey);
  const [line, endLine] = [Number(meta?.startLine), Number(meta?.endLine)];
  const isAddress = ["web_selection", "web_annotation", "webpage"].includes(type);
  if (isAddress && !isOpenable(resourceId)) return undefined;
  const isPath = ["code_file", "code_selection", "folder"].includes(type);
  const address = () =>
    isAddress
      ? resourceId
      : isPath
        ? pathFrom(text(meta?.rootPath), resourceId) +
          (line ? `#L${line}${endLine > line ? `-L${endLine}` : ""}` : "")
        : serializeSelfFormat({
            type,
            id: resourceId,
            meta: { title: nameIn(type, label), ...passageOf(meta) },
          });
  return () => {
    // A path is offered to openElsewhere first, without its lines; the router gets it only when
    // that declines.
    if (isPath && openElsewhere(pathFrom(text(meta?.rootPath), resourceId), tabScopeKey)) return;
    void openResourceUrlInSpace(address(), tabScopeKey);
  };
}

/** The name in a reference: behind that of a document or table stands what was chosen in it. */
const nameIn = (type: string, label: string) =>
  type.endsWith("_selection") ? label.split(" · ")[0]! : label;

/** The words of a document that were pointed to, also when it shows them already. */
export function passageOf({ block_ids, full_text }: NonNullable<ComposerContextRef["meta"]> = {}) {
  const [first] = strings(block_ids);
  const words = text(full_text)?.slice(0, LONGEST_PASSAGE);
  // Spreading undefined adds nothing, so a reference without a passage has only its title in meta,
  // and no time.
  if (!first && !words) return undefined;
  return {
    ...(first && { block_ids: first }),
    ...(words && { full_text: words }),
    opened_at: String(Date.now()),
  };
}

const LONGEST_PASSAGE = 200;

/**
 * A plan of a call has no link, so its message is looked for among the loaded ones of the current
 * session. In another session, or while that message isn't loaded, there is no opener.
 */
function openerOfPlan(fields: Record<string, unknown>, tabScopeKey: string | null): (() => void) | undefined {
  // References carry the plan's place as planRef, while parsePlanBlock reads plan_ref.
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

/**
 * Joins only relative paths: "src/a.ts" in "/work" gives "/work/src/a.ts", while "/etc/x" and
 * "C:\x" stay as they are.
 */
const pathFrom = (folder: string | undefined, path: string) =>
  folder && !path.startsWith("/") && !/^[a-z]:/i.test(path) ? `${folder}/${path}` : path;
