import type { UsageScene } from "#protocol/api/billing.ts";
import { beginUse, type Figures } from "../billing/use.ts";
import type { Backend } from "../core/backend.ts";
import { choicesFor } from "./choices.ts";
import { askForText } from "./discovery.ts";
import { estimateRead } from "./figures.ts";
import { type KnownModel, modelRecordOf, modelsFor } from "./models.ts";
import { connectionTo } from "./providers.ts";

interface Question {
  prompt: string;
  modelId?: string | null | undefined;
  /** Nothing is asked of another model, since its service may not hear these words. */
  onlyThis?: boolean;
  /** With what it thinks before it answers. */
  maxTokens?: number;
  timeoutMs: number;
  /** What it is for. */
  scene: UsageScene;
  sessionId?: string;
}

/**
 * One short text from a model that this person may use: the named one, else the one they have chosen. Answers nothing
 * when there is none; fails with whatever the service says, or when they may use no more.
 */
export async function askModel(
  backend: Backend,
  userId: string,
  organizationId: string,
  { prompt, modelId, onlyThis = false, maxTokens, timeoutMs, scene, sessionId }: Question,
): Promise<string | undefined> {
  const found = pickModel(backend, userId, organizationId, modelId);
  if (!found || (onlyThis && found.model.id !== modelId)) return undefined;
  const connection = connectionTo(backend, found.provider);
  const about = { organization_id: organizationId, scene, ...(sessionId && { session_id: sessionId }) };
  const use = beginUse(backend, { userId, ...found, about, reads: () => estimateRead(prompt) });
  let figures: Figures | null = null;
  try {
    const answer = await askForText(connection, found.model.model_name, prompt, { timeoutMs, maxTokens });
    ({ figures } = answer);
    return answer.text;
  } finally {
    use.end(figures);
  }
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
