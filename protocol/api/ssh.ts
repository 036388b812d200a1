import { path } from "./path.ts";

/** Servers on which the agents of a device may run commands. */
export const SSH = {
  LIST: "/ssh/servers",
  CREATE: "/ssh/servers",
  DETAIL: (serverId: string) => path`/ssh/servers/${serverId}`,
} as const;
