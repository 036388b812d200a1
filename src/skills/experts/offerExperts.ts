import { registerExperts } from "#src/chat/runtime/experts.ts";
import { AgentApiService } from "#src/spaces/agentApi.ts";
import { refreshSkills } from "../catalog/keys.ts";
import { expertCatalog } from "./catalog.ts";
import { useFavoriteExperts } from "./useFavoriteExperts.ts";

/** Has the agent carry the skill by which an expert works, for this person. Fails like the request. */
export async function carryExpert(skillKey: string, agentId: string): Promise<void> {
  await AgentApiService.attachSkill(agentId, skillKey, { onlyForMe: true });
  void refreshSkills();
}

/** Called once, when the window starts. */
export const offerExperts = (): void =>
  registerExperts({
    list() {
      const { ids } = useFavoriteExperts.getState();
      return expertCatalog().map((expert) => ({ ...expert, isFavorite: ids.includes(expert.id) }));
    },
    prepare: ({ skillKey }, { agentId }) => carryExpert(skillKey, agentId),
  });
