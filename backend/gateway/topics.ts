import { RESOURCE_TOPIC_PREFIX } from "#protocol/gateway.ts";
import type { Backend } from "../core/backend.ts";

/** Who may hear what happens to resources: the organisation's members, the space's people, the user alone. */
export function judgeResourceTopics({ gateway, sessions, db }: Backend) {
  gateway.judgeTopics(
    `${RESOURCE_TOPIC_PREFIX}.organization`,
    ({ userId }, organizationId) => sessions.roleIn(organizationId, userId) !== null,
  );
  gateway.judgeTopics(`${RESOURCE_TOPIC_PREFIX}.user`, ({ userId }, id) => id === userId);
  gateway.judgeTopics(
    RESOURCE_TOPIC_PREFIX,
    ({ userId }, spaceId) =>
      db.get`SELECT 1 FROM workspaces JOIN members USING (organization_id, user_id)
        WHERE workspaces.id = ${spaceId} AND user_id = ${userId}` !== undefined,
  );
}
