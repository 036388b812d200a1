import type { BackendPart } from "../core/backend.ts";
import { connectorRoutes } from "./connectors.ts";
import type { FeishuAddresses } from "./feishu/addresses.ts";
import { feishuRoutes } from "./feishu/routes.ts";
import { type GitHubApp, gitHubRoutes } from "./gitHub.ts";
import { INTEGRATION_MIGRATIONS } from "./schema.ts";

interface IntegrationOptions {
  gitHub?: GitHubApp | undefined;
  /** The addresses of Feishu; only tests have others. */
  feishu?: FeishuAddresses | undefined;
}

/** Other services, as far as an organisation or Norvane itself has to do with them. */
export const integrations =
  ({ gitHub, feishu }: IntegrationOptions): BackendPart =>
  (backend) => {
    backend.db.migrate("integrations", INTEGRATION_MIGRATIONS);
    connectorRoutes(backend);
    gitHubRoutes(backend, gitHub);
    feishuRoutes(backend, feishu);
  };
