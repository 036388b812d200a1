import { z } from "zod";
import type { CallElsewhere } from "#protocol/agent/elsewhere.ts";
import { SHARED_MATERIAL } from "#protocol/agent/sharedTask.ts";
import type { Asker, RunOptions } from "#protocol/agent/operations.ts";
import { SHARE_LIMITS } from "#protocol/api/sessionShare.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { check } from "../../core/http.ts";
import { stillUsable } from "../../llm/models.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { readSession } from "../records.ts";
import { questionsForGuests, watcherOfGuest } from "./guests.ts";
import { materialsOf } from "./materials.ts";
import type { ShareRow } from "./schema.ts";

const id = z.string().min(1).max(200);
const inputs = {
  watch: z.object({ watcher: z.uuid(), isRenewal: z.boolean() }),
  start: z.object({
    message: z.string().trim().min(1).max(SHARE_LIMITS.message),
    options: z.object({ clientMessageId: z.uuid() }),
    references: z.array(id).max(SHARE_LIMITS.references).default([]),
  }),
  answer: z.object({ interruptId: id, payload: z.record(z.string(), z.unknown()) }),
  dismiss: z.object({ kind: z.literal("ask"), requestKey: id, reason: z.string().max(500) }),
};

/**
 * What a colleague does in a shared task: they listen, write, and answer the agent's questions. Whatever else they send
 * along, their words run in the conversation's own mode, with its own model.
 */
export function callOfGuest(
  backend: Backend,
  share: ShareRow,
  { kind, input }: { kind: string; input: object },
): { asker: Asker; call: CallElsewhere } {
  const { grantee_id: userId, organization_id: organizationId, session_id: sessionId } = share;
  const name = profilesIn(backend.db, organizationId, [userId])[0]?.nickname ?? "";
  const asker: Asker = { userId, name, place: "share" };
  if (kind === "watch" || kind === "unwatch") {
    const { watcher, isRenewal } = check(inputs.watch, { isRenewal: false, ...input });
    const call = { kind, input: { watcher: watcherOfGuest(share, watcher), isRenewal } } as CallElsewhere;
    return { asker, call };
  }
  if (!share.can_chat) throw failure("PERMISSION_DENIED");
  if (kind === "start") {
    const { message, options, references } = check(inputs.start, input);
    const work = optionsOf(backend, share);
    const found = materialsOf(backend, sessionId).filter((material) => references.includes(material.id));
    const contextBlocks = found.map(({ title, href }) => ({ type: SHARED_MATERIAL, label: title, href }));
    const given = {
      ...work,
      clientMessageId: options.clientMessageId,
      ...(contextBlocks.length > 0 && {
        contextBlocks,
        userMessageBlocks: [{ type: "text", text: message }, ...contextBlocks],
      }),
    };
    return { asker, call: { kind, input: { message, options: given } } };
  }
  const isOpen = (key: string) =>
    questionsForGuests(backend, sessionId).some(({ request_key: known }) => known === key);
  if (kind === "answer") {
    const answer = check(inputs.answer, input);
    if (!isOpen(answer.interruptId)) throw failure("NOT_FOUND");
    return { asker, call: { kind, input: answer } };
  }
  if (kind !== "dismiss") throw failure("PERMISSION_DENIED");
  const dismissal = check(inputs.dismiss, input);
  if (!isOpen(dismissal.requestKey)) throw failure("NOT_FOUND");
  return { asker, call: { kind, input: dismissal } };
}

/**
 * The options of a colleague's message, as a window of the task's owner would send them. In which mode it runs, the
 * device knows.
 */
function optionsOf(backend: Backend, share: ShareRow): Omit<RunOptions, "clientMessageId"> {
  const session = readSession(backend, share.session_id);
  const workspace = backend.db.get<{
    name: string;
    working_dir: string | null;
  }>`SELECT name, working_dir FROM workspaces WHERE id = ${session.workspace_id ?? ""}`;
  const modelId = stillUsable(backend, share.owner_id, session.current_model_id ?? null);
  return {
    organizationId: session.organization_id,
    spaceId: session.space_id,
    ...(workspace && { spaceName: workspace.name }),
    ...(session.workspace_id && { workspaceId: session.workspace_id }),
    ...(workspace?.working_dir && { workingDir: workspace.working_dir }),
    ...(session.agent_id && { agentId: session.agent_id }),
    ...(modelId && { modelId }),
  };
}
