import type { ReactNode } from "react";

export interface ContextTab {
  tabKey: string;
  type: string;
  id: string;
  title?: string;
  meta?: Record<string, unknown>;
}

/** What a room gives the workbench so that its resources can stand in tabs. */
export interface ContextTypeHandler {
  /** The first part of the tab keys it serves. */
  type: string;
  appId: string;
  renderPane(tab: ContextTab): ReactNode;
  /** Loads the pane's code ahead of its use. */
  prefetch?(): Promise<unknown>;
}

const handlers = new Map<string, ContextTypeHandler>();

/** The tab types of the workbench; each room registers its own. */
export const contextRegistry = {
  register(handler: ContextTypeHandler): void {
    handlers.set(handler.type, handler);
  },
  getHandler: (type: string): ContextTypeHandler | undefined => handlers.get(type),
  parseTabKey,
  buildTabKey: (type: string, id: string) => `${type}:${id}`,
};

/** Nothing for a text that names no tab. */
export function parseTabKey(tabKey: string): { type: string; id: string } | undefined {
  const [, type, id] = /^([^:]+):(.+)$/s.exec(tabKey) ?? [];
  return type && id ? { type, id } : undefined;
}
