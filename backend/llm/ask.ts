import type { Backend } from "../core/backend.ts";
import { choicesFor } from "./choices.ts";
import { askForText } from "./discovery.ts";
import { type KnownModel, modelRecordOf, modelsFor } from "./models.ts";
import { connectionTo } from "./providers.ts";

/**
 * One short text from a model that this person may use: the named one, else the one they have chosen. Answers nothing
 * when there is none; fails with whatever the service says.
 */
export async function askModel(
  backend: Backend,
  userId: string,
  organizationId: string,
  { prompt, modelId, timeoutMs }: { prompt: string; modelId?: string | null | undefined; timeoutMs: number },
): Promise<string | undefined> {
  const found = pickModel(backend, userId, organizationId, modelId);
  if (!found) return undefined;
  return askForText(connectionTo(backend, found.provider), found.model.model_name, prompt, timeoutMs);
}

function pickModel(
  backend: Backend,
  userId: string,
  organizationId: string,
  modelId: string | null | undefined,
): KnownModel | undefined {
  const known = modelsFor(backend, userId, organizationId).filter(
    (one) => modelRecordOf(backend, one).is_ready,
  );
  const choices = choicesFor(backend, userId, organizationId, new Set(known.map(({ model }) => model.id)));
  const wanted = [modelId, choices.user_default_model_id, choices.default_model_id];
  return wanted.map((id) => known.find(({ model }) => model.id === id)).find(Boolean) ?? known[0];
}
