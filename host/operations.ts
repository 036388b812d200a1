import type { PageEnvironment } from "#protocol/host/environment.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import type { createAuth } from "./auth/auth.ts";
import type { Page } from "./bridge/pages.ts";
import type { createApiRequest } from "./requests/apiRequest.ts";

export interface HostServices {
  apiRequest: ReturnType<typeof createApiRequest>;
  auth: ReturnType<typeof createAuth>;
  environment: PageEnvironment;
}

/** What the host answers to one page. */
export function createOperations(host: HostServices, page: Page): Partial<HostOperations> {
  return {
    apiRequest: (request) => host.apiRequest(request, page.signal),
    auth: host.auth.operationsFor(page),
    updater: { getAppVersion: async () => host.environment.BUILD_APP_VERSION },
  };
}
