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
  /** Whether nothing is asked of another service than this model's, which may not hear these words. */
  onlyThis?: boolean;
  /** The service to ask, where the model itself may have gone. */
  providerId?: string | undefined;
  /** How much the model may write, with what it thinks before it answers. */
  maxTokens?: number;
  timeoutMs: number;
  /** For what the model is asked. */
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
  { prompt, maxTokens, timeoutMs, scene, sessionId, ...wishes }: Question,
): Promise<string | undefined> {
  const found = pickModel(backend, userId, organizationId, wishes);
  if (!found) return undefined;
  const connection = connectionTo(backend, found.provider);
  const about = { organization_id: organizationId, scene, ...(sessionId && { session_id: sessionId }) };
  const use = beginUse(backend, { userId, ...found, about, reads: () => estimateRead(prompt) });
  const { ending, attend } = backend.jobs;
  const ask = async () => {
    let figures: Figures | null = null;
    try {
      const limits = { timeoutMs, maxTokens, signal: ending };
      const answer = await askForText(connection, found.model.model_name, prompt, limits);
      ({ figures } = answer);
      return answer.text;
    } finally {
      use.end(figures);
    }
  };
  return attend(ask());
}

function pickModel(
  backend: Backend,
  userId: string,
  organizationId: string,
  { modelId, onlyThis, providerId }: Pick<Question, "modelId" | "onlyThis" | "providerId">,
): KnownModel | undefined {
  const known = modelsFor(backend, userId, organizationId).filter(
    (one) => modelRecordOf(backend, one).is_ready,
  );
  if (onlyThis)
    return (
      known.find(({ model }) => model.id === modelId) ??
      known.find(({ provider }) => provider.id === providerId)
    );
  const choices = choicesFor(backend, userId, organizationId, new Set(known.map(({ model }) => model.id)));
  const wanted = [modelId, choices.user_default_model_id, choices.default_model_id];
  return wanted.map((id) => known.find(({ model }) => model.id === id)).find(Boolean) ?? known[0];
}
