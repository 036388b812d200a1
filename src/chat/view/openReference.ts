import { text } from "#src/bridge/values.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { isOpenable } from "./tools/webAddress.ts";

/** What a press on something does that the person points the agent to. Nothing for what has no place of its own. */
export function openerOfReference(
  { type, resourceId, spaceId, label, meta }: ComposerContextRef,
  tabScopeKey: string | null,
): (() => void) | undefined {
  if (type === "mcp_server") return undefined;
  if (type === "conversation_reference")
    return () => void enterChatSession(spaceId ?? null, resourceId, { verifySessionExists: true });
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

const pathFrom = (folder: string | undefined, path: string) =>
  folder && !path.startsWith("/") && !/^[a-z]:/i.test(path) ? `${folder}/${path}` : path;
