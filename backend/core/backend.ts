import type { Hono } from "hono";
import type { CollaborationDesk } from "./collaborationDesk.ts";
import type { ConversationDesk } from "./conversationDesk.ts";
import type { Database } from "./database.ts";
import type { BackendEvents } from "./events.ts";
import type { GatewayDesk } from "./gatewayDesk.ts";
import type { HiddenPages } from "./hiddenPages.ts";
import type { BackendHooks } from "./hooks.ts";
import type { Jobs } from "./jobs.ts";
import type { MessagingDesk } from "./messagingDesk.ts";
import type { Notices } from "./notices.ts";
import type { ResourceDesk } from "./resourceDesk.ts";
import type { Readers } from "./reader.ts";
import type { SearchDesk } from "./searchDesk.ts";
import type { Secrets } from "./secrets.ts";
import type { Sessions } from "./session.ts";
import type { StorageDesk } from "./storageDesk.ts";
import type { Terms } from "./terms.ts";
import type { Tickets } from "./tickets.ts";
import type { Upgrades } from "./upgrade.ts";

/** What every part of the backend works with. */
export interface Backend {
  /** The backend's own folder, for what does not belong into the database. */
  folder: string;
  /** Routes below the API base. */
  api: Hono;
  /** Routes beside the API, such as the files themselves. */
  app: Hono;
  db: Database;
  /** Threads that answer what would take the main one too long. */
  reader: Readers;
  hiddenPages: HiddenPages;
  jobs: Jobs;
  events: BackendEvents;
  hooks: BackendHooks;
  gateway: GatewayDesk;
  collaboration: CollaborationDesk;
  conversations: ConversationDesk;
  messaging: MessagingDesk;
  resources: ResourceDesk;
  search: SearchDesk;
  storage: StorageDesk;
  notices: Notices;
  terms: Terms;
  secrets: Secrets;
  tickets: Tickets;
  sessions: Sessions;
  upgrades: Upgrades;
  now: () => number;
  /** Where this backend answers, such as "http://127.0.0.1:27801". Known once it listens. */
  url: () => string;
}

/** Adds its tables, routes and sockets. What it answers runs when the backend stops. */
export type BackendPart = (backend: Backend) => void | (() => void | Promise<void>);
