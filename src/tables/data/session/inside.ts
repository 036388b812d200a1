import type { TableSession, TableSurface } from "../types.ts";
import type { OpenSession } from "./openSession.ts";
import type { OpenSurface } from "./surface.ts";

/** Other rooms hold sessions and surfaces without what only this one may use; each was made here. */
export const insideOf = (session: TableSession) => session as OpenSession;
export const insideOfSurface = (surface: TableSurface) => surface as OpenSurface;
