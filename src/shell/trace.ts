import { logger } from "#src/services/log.ts";

/** What happened in the workbench, for the diagnostics bundle; nobody needs it on the console. */

export interface RuntimeEvent {
  system: string;
  type: string;
  spaceId?: string;
  detail?: Record<string, unknown>;
}

export function recordRuntimeEvent({ system, type, ...about }: RuntimeEvent): void {
  logger.info(`[${system}] ${type}`, about);
}

export function traceWorkspaceEvent(name: string, data: Record<string, unknown>): void {
  logger.debug(`[Trace] ${name}`, data);
}
