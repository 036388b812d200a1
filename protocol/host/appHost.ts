import type { Unsubscribe } from "./envelope.ts";

/** Only in views that the host manages for an app: the app's place in the workbench. */
export interface AppHostBridge {
  appId?: string;
  spaceId?: string | null;
  /** The space, where an older host names it so. */
  projectId?: string | null;
  organizationId?: string | null;
  baseApiUrl?: string;
  getAccessToken?(): Promise<string | null>;
  showToast?(message: string, options?: unknown): void;
  navigate?(target: string): void;
  httpTransport?(request: {
    url: string;
    method: string;
    headers: Record<string, string>;
    body?: string;
  }): Promise<{ status: number; data: unknown }>;
  onContextUpdate?(
    listener: (update: {
      spaceId?: string | null;
      organizationId?: string | null;
      baseApiUrl?: string;
    }) => void,
  ): Unsubscribe;
}
