import type { CapabilityNotice } from "#protocol/agent/events.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ModelRoute } from "#protocol/api/llm.ts";
import type { SessionRef } from "../contracts.ts";
import type { Attachments } from "./attachments.ts";
import { isPicture } from "#protocol/agent/pictures.ts";

/** What a model can't do with this conversation, for the person who may want another one. */
export async function shortcomingsOf(
  route: Pick<ModelRoute, "capabilities" | "context_window_tokens" | "is_local" | "is_window_known">,
  session: SessionRef,
  messages: readonly StoredMessage[],
  needsTools: Attachments["needsTools"],
  /** The person has chosen how long it thinks, and its service takes no such wish. */
  ignoresEffort: boolean,
): Promise<Shortcoming[]> {
  const { capabilities, context_window_tokens: tokens } = route;
  const attached = messages.flatMap(({ attachments_json = [] }) => attachments_json);
  const found: Shortcoming[] = [];
  if (route.is_local && route.is_window_known && tokens < ENOUGH_FOR_FILES)
    found.push({
      kind: "warning",
      feature: "context_window",
      fallback_to: "summary",
      tokens,
      message: `The model's server holds only ${tokens} tokens.`,
    });
  if (!capabilities.supports_vision && attached.some(isPicture))
    found.push({
      kind: "downgrade",
      feature: "vision",
      fallback_to: "file_names",
      message: "The model can't see pictures.",
    });
  if (ignoresEffort)
    found.push({
      kind: "downgrade",
      feature: "thinking",
      fallback_to: "own_way",
      message: "The model decides for itself how long it thinks.",
    });
  if (capabilities.supports_function_calling) return found;
  found.push({
    kind: "downgrade",
    feature: "function_calling",
    fallback_to: "text",
    message: "The model can't use tools.",
  });
  const documents = attached.filter((one) => !isPicture(one));
  const unread = await Promise.all(documents.map((one) => needsTools(session, one)));
  if (unread.includes(true))
    found.push({
      kind: "downgrade",
      feature: "documents",
      fallback_to: "file_names",
      message: "The model can't read every attached document.",
    });
  return found;
}

/** The window below which a file or two push out what was asked. */
const ENOUGH_FOR_FILES = 8_192;

export type Shortcoming = Omit<CapabilityNotice, "model" | "model_name">;
