const PREFIX = "cloud-docs:";

/** The tabs of a Drive. */
export const driveScopeKey = (organizationId: string) => `${PREFIX}${organizationId}`;

export const isDriveScopeKey = (scopeKey: string) => scopeKey.startsWith(PREFIX);
