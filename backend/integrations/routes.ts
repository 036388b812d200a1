import type { BackendPart } from "../core/backend.ts";
import { connectorRoutes } from "./connectors.ts";
import { type GitHubApp, gitHubRoutes } from "./gitHub.ts";
import { INTEGRATION_MIGRATIONS } from "./schema.ts";

/** Other services, as far as an organisation or Norvane itself has to do with them. */
export const integrations =
  ({ gitHub }: { gitHub?: GitHubApp | undefined }): BackendPart =>
  (backend) => {
    backend.db.migrate("integrations", INTEGRATION_MIGRATIONS);
    connectorRoutes(backend);
    gitHubRoutes(backend, gitHub);
  };
