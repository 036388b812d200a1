import type { AgentRecord } from "#protocol/api/agent.ts";
import type { ModelSettings } from "#protocol/api/llm.ts";
import { ToolFailure } from "../tools/failure.ts";

type Chosen = { id?: string | undefined; name: string };

/**
 * The model of a subagent: as whoever hands out the work wishes, else as the person has set, else as their organisation
 * has, else the model of whoever hands it out.
 */
export function chooseModel(
  wish: string | undefined,
  settings: Pick<ModelSettings, "default_model_id" | "user_default_model_id"> &
    Partial<Pick<ModelSettings, "subagent_policy" | "user_subagent_policy">> & {
      models: readonly Pick<ModelSettings["models"][number], "id" | "name" | "display_name" | "is_ready">[];
    },
  parentModelId: string | undefined,
): Chosen {
  const usable = settings.models.filter(({ is_ready: isReady }) => isReady);
  if (wish) {
    const wished = usable.find(({ id, name, display_name }) => [id, name, display_name].some(isSame(wish)));
    if (wished) return { id: wished.id, name: wished.display_name };
    const names = usable.map(({ display_name: name }) => name).slice(0, MAX_NAMED);
    throw new ToolFailure(
      "resource_not_found",
      `There is no model "${wish}". Leave it out, or take one of: ${names.join(", ")}.`,
    );
  }
  const { user_subagent_policy: own, subagent_policy: shared } = settings;
  const fixed =
    own?.mode === "fixed"
      ? own.model_id
      : own?.mode !== "inherit_main" && shared?.mode === "fixed" && shared.model_id;
  const id = fixed || parentModelId;
  const shown = id ?? settings.user_default_model_id ?? settings.default_model_id;
  return { id, name: settings.models.find((model) => model.id === shown)?.display_name ?? "" };
}

/** Who does the work, by their name: somebody whom the workspace's owner has described, else another agent. */
export function chooseRole<Role extends Pick<AgentRecord, "id" | "name">>(
  wish: string,
  agents: readonly Role[],
): Role {
  const found = agents.find(({ id, name }) => [id, name].some(isSame(wish)));
  if (found) return found;
  const names = agents.map(({ name }) => name).slice(0, MAX_NAMED);
  throw new ToolFailure(
    "resource_not_found",
    `There is no agent "${wish}". Leave it out, or take one of: ${names.join(", ")}.`,
  );
}

const MAX_NAMED = 20;

const isSame = (wish: string) => (name: string) => name.trim().toLowerCase() === wish.trim().toLowerCase();
