import { queryOptions, useMutation, useQueryClient } from "@tanstack/react-query";
import type { BrowserEnvironment } from "#protocol/host/browserView.ts";
import { norvane } from "#src/bridge/host.ts";

/** The login environments of this computer, the shared one first. */
export const browserEnvironments = queryOptions({
  queryKey: ["browser-environments"],
  queryFn: async (): Promise<BrowserEnvironment[]> => (await norvane()?.browserEnv?.list?.()) ?? [],
  staleTime: 0,
});

export interface EnvironmentChoice {
  spaceId: string;
  environmentId?: string;
  /** The name of a new environment. */
  name?: string;
}

/** Gives a workspace other sign-ins; its open pages begin anew with them. */
export function useBindSpaceBrowserEnv() {
  const queries = useQueryClient();
  return useMutation({
    async mutationFn(choice: EnvironmentChoice): Promise<BrowserEnvironment> {
      const answer = await norvane()?.browserEnv?.bindSpace?.(choice);
      if (!answer) throw new Error("browserEnv API 不可用");
      if (!answer.success) throw new Error(`browserEnv bindSpace: ${answer.error}`);
      return answer.environment;
    },
    onSuccess: () => queries.invalidateQueries(browserEnvironments),
  });
}
