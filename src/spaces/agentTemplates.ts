import { queryOptions } from "@tanstack/react-query";
import { NICKNAME_TOKEN } from "#protocol/api/agent.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { AgentApiService } from "./agentApi.ts";

/** What new agents can begin as, in the language and with the name of the person who reads it. */
export function templatesQuery() {
  const { user } = useAuthStore.getState();
  const nickname = (user?.nickname || user?.username || "").trim();
  return queryOptions({
    queryKey: ["agent-templates", getCurrentLanguage(), nickname],
    queryFn: async () =>
      (await AgentApiService.listTemplates()).map((template) => ({
        ...template,
        name: template.name.replaceAll(NICKNAME_TOKEN, nickname).trim(),
      })),
    staleTime: Infinity,
  });
}
