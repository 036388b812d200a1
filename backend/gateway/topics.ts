import { RESOURCE_TOPIC_PREFIX } from "#protocol/gateway.ts";
import type { Backend } from "../core/backend.ts";
import { roleInSpace } from "../access/roles.ts";

/** Who may hear what happens to resources: the organisation's members, the space's people, the user alone. */
export function judgeResourceTopics(backend: Backend) {
  const { gateway, sessions } = backend;
  gateway.judgeTopics(
    `${RESOURCE_TOPIC_PREFIX}.organization`,
    ({ userId }, organizationId) => sessions.roleIn(organizationId, userId) !== null,
  );
  gateway.judgeTopics(`${RESOURCE_TOPIC_PREFIX}.user`, ({ userId }, id) => id === userId);
  gateway.judgeTopics(RESOURCE_TOPIC_PREFIX, ({ userId }, id) => roleInSpace(backend, userId, id) !== null);
}
