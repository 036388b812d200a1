import type { CapabilityNotice } from "#protocol/agent/events.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ModelRoute } from "#protocol/api/llm.ts";
import type { SessionRef } from "../contracts.ts";
import { type Attachments, isPicture } from "./attachments.ts";

/** What a model can't do with this conversation, for the person who may want another one. */
export async function shortcomingsOf(
  { capabilities }: Pick<ModelRoute, "capabilities">,
  session: SessionRef,
  messages: readonly StoredMessage[],
  needsTools: Attachments["needsTools"],
): Promise<Shortcoming[]> {
  const attached = messages.flatMap(({ attachments_json = [] }) => attachments_json);
  const found: Shortcoming[] = [];
  if (!capabilities.supports_vision && attached.some(isPicture))
    found.push({
      kind: "downgrade",
      feature: "vision",
      fallback_to: "file_names",
      message: "The model can't see pictures.",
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

export type Shortcoming = Omit<CapabilityNotice, "model" | "model_name">;
