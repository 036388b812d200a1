/*
 * Shapes one outgoing message for its two destinations: the timeline, as an optimistic
 * ChatMessage, and the engine, as a dispatch request. Both are built from the same Outgoing and
 * carry the same messageId, by which the two can be matched. Both also take the shown text for the
 * user's content blocks, while the agent gets the message itself. Apart from the current time and
 * a few stores read for models and approval mode, the result depends on the arguments.
 */
import type { RunOptions } from "#protocol/agent/operations.ts";
import type { ChatSession } from "#protocol/api/chat.ts";
import { modelIdOf, planElsewhere, useDeviceModels } from "#src/chat/runtime/deviceModels.ts";
import { wordsOfPreset } from "#src/chat/runtime/presets.ts";
import type { RuntimeDispatchRequest } from "#src/chat/runtime/sessionController.ts";
import type { ChatMessage, Turn } from "#src/chat/runtime/types.ts";
import { buildUserContentBlocks, messageAttachment } from "#src/chat/runtime/userMessages.ts";
import { chosenMode, useApprovalModeStore } from "#src/chat/runtime/useApprovalModeStore.ts";
import { modelFor } from "#src/chat/runtime/useModelStore.ts";
import type { SpaceRecord } from "#src/spaces/useSpaceStore.ts";

/** Everything that belongs to one message on its way to an agent. */
export type Outgoing = Turn & Required<Pick<Turn, "attachments" | "contextBlocks">> & { messageId: string };

/** What the person reads in their bubble. */
const shownText = ({ message, displayMessage }: Outgoing) => displayMessage ?? message;

/** What the conversation is named by: a form may say everything. */
export const wordsOfMessage = (outgoing: Outgoing): string =>
  shownText(outgoing) || (outgoing.contextBlocks.flatMap((block) => wordsOfPreset(block) ?? [])[0] ?? "");

/** The message as it stands on the timeline until the agent's own copy is there. */
export function buildOptimisticUserMessage(outgoing: Outgoing): ChatMessage {
  // The id serves as both id and client_event_id. Optional parts are spread in only where they
  // exist, so an absent reply or an empty attachment list leaves no key; asker is kept only
  // together with triggeredBy.
  const { messageId, attachments, contextBlocks, replyTo, triggeredBy, asker } = outgoing;
  const content = shownText(outgoing);
  return {
    id: messageId,
    client_event_id: messageId,
    role: "user",
    content,
    created_at: new Date().toISOString(),
    sendStatus: "sending",
    content_blocks_json: buildUserContentBlocks(content, contextBlocks),
    ...(attachments.length > 0 && { attachments_json: attachments.map(messageAttachment) }),
    ...(replyTo && { reply_to_message_id: replyTo.messageId, reply_to_preview: replyTo.preview }),
    ...(triggeredBy && { metadata: { triggered_by: triggeredBy, ...(asker && { asker }) } }),
  };
}

interface TurnSurroundings {
  session: ChatSession;
  /** Where the agent works. */
  workspace: SpaceRecord | undefined;
  /**
   * Undefined where the organization isn't in the store; the request then goes without a name.
   */
  organizationName: string | undefined;
}

export function buildRuntimeDispatchRequest(
  outgoing: Outgoing,
  { session, workspace, organizationName }: TurnSurroundings,
): RuntimeDispatchRequest {
  // message is what the agent gets, and displayMessage what the person sees; they differ when the
  // words sent aren't the words shown.
  const { messageId, message, attachments, contextBlocks, agentMode } = outgoing;
  const { triggeredBy, asker, replyTo, displayMessage } = outgoing;
  // Absent values are written as undefined here and dropped together at the end. A working_dir of
  // "  " trims to "", becomes undefined and is left out. The model is sought in order: a plan made
  // elsewhere, the one found for the session, then the session's recorded id. A displayMessage
  // equal to the message is left out, as it adds nothing.
  const runOptions = withoutAbsent<RunOptions>({
    clientMessageId: messageId,
    organizationId: session.organization_id,
    organizationName,
    spaceId: session.space_id,
    spaceName: workspace?.name,
    workspaceId: session.workspace_id ?? workspace?.id,
    workingDir: workspace?.working_dir?.trim() || undefined,
    agentId: session.agent_id ?? undefined,
    // the one that the composer shows, where the session's own is gone
    modelId:
      (planElsewhere(session.id) ?? modelFor(modelIdOf(session), session.agent_id))?.id ??
      session.current_model_id ??
      undefined,
    subagentModelId: useDeviceModels.getState().subagents[session.organization_id],
    agentMode: agentMode ?? session.agent_mode,
    approvalMode: chosenMode(useApprovalModeStore.getState(), session.id),
    attachments: attachments.length > 0 ? attachments.map(messageAttachment) : undefined,
    displayMessage: displayMessage === message ? undefined : displayMessage,
    triggeredBy,
    asker,
    replyTo,
    ...(contextBlocks.length > 0 && {
      contextBlocks: [...contextBlocks],
      userMessageBlocks: buildUserContentBlocks(shownText(outgoing), contextBlocks),
    }),
  });
  return { message, options: runOptions };
}

/**
 * Only undefined is dropped: { a: undefined, b: null, c: "" } becomes { b: null, c: "" }. The cast
 * is needed because Object.fromEntries forgets the field types.
 */
const withoutAbsent = <Fields extends object>(fields: {
  [Name in keyof Fields]: Fields[Name] | undefined;
}): Fields => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
