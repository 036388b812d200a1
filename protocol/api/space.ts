import { path } from "./path.ts";

/** A workspace or a project, where it does not matter which. */
export const SPACE = {
  LIST: "/context/spaces",
  DETAIL: (spaceId: string) => path`/context/spaces/${spaceId}`,
} as const;
