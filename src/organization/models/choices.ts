import { LLM_ORGANIZATION, type ModelSettings } from "#protocol/api/llm.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import { preferDeviceModel, type useDeviceModels } from "#src/chat/runtime/deviceModels.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { reloadModels } from "./organizationModels.ts";

/** What is chosen: by the person for themselves, or for the whole organisation; for agents or their subagents. */
export type ChoiceKind = "own" | "shared" | "ownSubagents" | "sharedSubagents";

/** A model's id, or one of these: as the organisation does, as the main agent does. */
export const FOLLOW_ORGANIZATION = "follow-organization";
export const FOLLOW_MAIN = "follow-main";

/** The chosen model; nothing where nobody has chosen yet. */
export function chosenIn(settings: ModelSettings, kind: ChoiceKind): string | undefined {
  switch (kind) {
    case "own":
      return settings.user_default_model_id ?? FOLLOW_ORGANIZATION;
    case "shared":
      return settings.default_model_id ?? undefined;
    case "ownSubagents": {
      const { mode, model_id } = settings.user_subagent_policy;
      return mode === "inherit" ? FOLLOW_ORGANIZATION : (mode === "fixed" && model_id) || FOLLOW_MAIN;
    }
    case "sharedSubagents":
      return settings.subagent_policy.model_id ?? FOLLOW_MAIN;
  }
}

/** Which of the person's own choices hold on this computer alone. */
const HERE = { own: "main", ownSubagents: "subagents" } as const;

/** A model of this computer, which the person has chosen for it. */
export const chosenHere = (
  choices: ReturnType<typeof useDeviceModels.getState>,
  organizationId: string,
  kind: ChoiceKind,
): string | undefined =>
  kind === "own" || kind === "ownSubagents" ? choices[HERE[kind]][organizationId] : undefined;

/** Chooses a model. Never fails: a failure is told, and the lists then show what holds. */
export async function choose(organizationId: string, kind: ChoiceKind, choice: string): Promise<void> {
  try {
    if (!isDeviceModel(choice)) await save(organizationId, kind, choice);
    if (kind === "own" || kind === "ownSubagents") preferDeviceModel(HERE[kind], organizationId, choice);
  } catch (error) {
    toast.error(failureText(error, i18n.t(FAILURES[kind])));
  }
  await reloadModels(organizationId);
}

async function save(organizationId: string, kind: ChoiceKind, choice: string): Promise<void> {
  const method = "PUT";
  const isModel = choice !== FOLLOW_ORGANIZATION && choice !== FOLLOW_MAIN;
  const fixed = { mode: "fixed", model_id: choice } as const;
  switch (kind) {
    case "own": {
      const body = { model_id: isModel ? choice : null };
      await apiService.call(LLM_ORGANIZATION.USER_DEFAULT_MODEL(organizationId), { method, body });
      break;
    }
    case "shared":
      await apiService.call(LLM_ORGANIZATION.DEFAULT_MODEL(organizationId), {
        method,
        body: { model_id: choice },
      });
      break;
    case "ownSubagents": {
      const mode = choice === FOLLOW_MAIN ? "inherit_main" : "inherit";
      const body = isModel ? fixed : ({ mode } as const);
      await apiService.call(LLM_ORGANIZATION.USER_SUBAGENT_MODEL(organizationId), { method, body });
      break;
    }
    case "sharedSubagents": {
      const body = isModel ? fixed : ({ mode: "inherit" } as const);
      await apiService.call(LLM_ORGANIZATION.SUBAGENT_MODEL(organizationId), { method, body });
    }
  }
}

const FAILURES = {
  own: "organization:llm.errors.setUserDefaultModelFailed",
  shared: "organization:llm.errors.setDefaultModelFailed",
  ownSubagents: "organization:llm.errors.setSubagentModelFailed",
  sharedSubagents: "organization:llm.errors.setSubagentModelFailed",
} as const;
