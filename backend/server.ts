import { mkdirSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createAdaptorServer } from "@hono/node-server";
import { Hono } from "hono";
import { cors } from "hono/cors";
import { FORM_PASSWORD_HEADER } from "#protocol/api/form.ts";
import { access } from "./access/routes.ts";
import { accounts } from "./accounts/routes.ts";
import { agents } from "./agents/routes.ts";
import { apps } from "./apps/routes.ts";
import { automations } from "./automations/routes.ts";
import { billing } from "./billing/routes.ts";
import { channels } from "./channels/routes.ts";
import { chat } from "./chat/routes.ts";
import { collaboration } from "./collab/collaboration.ts";
import { comments } from "./comments/comments.ts";
import { type Admission, createAdmission } from "./core/admission.ts";
import type { Backend, BackendPart } from "./core/backend.ts";
import { checkpointAside } from "./core/checkpoints.ts";
import { createCollaborationDesk } from "./core/collaborationDesk.ts";
import { createConversationDesk } from "./core/conversationDesk.ts";
import { openDatabase } from "./core/database.ts";
import { createEvents } from "./core/events.ts";
import { failure } from "./core/failure.ts";
import { createGatewayDesk } from "./core/gatewayDesk.ts";
import { hearOut } from "./core/hearOut.ts";
import { createHiddenPages } from "./core/hiddenPages.ts";
import { createHooks } from "./core/hooks.ts";
import { answerFailure } from "./core/http.ts";
import { createJobs } from "./core/jobs.ts";
import { createMessagingDesk } from "./core/messagingDesk.ts";
import { createNotices } from "./core/notices.ts";
import { createResourceDesk } from "./core/resourceDesk.ts";
import { createReaders } from "./core/reader.ts";
import { createSearchDesk } from "./core/searchDesk.ts";
import { loadSecrets } from "./core/secrets.ts";
import { createSessions } from "./core/session.ts";
import { readTerms } from "./core/terms.ts";
import { createTickets } from "./core/tickets.ts";
import { inSlices } from "./core/slices.ts";
import { createStorageDesk } from "./core/storageDesk.ts";
import { MINUTE, every } from "./core/time.ts";
import { createUpgrades } from "./core/upgrade.ts";
import { askDevice } from "./devices/line.ts";
import { devices } from "./devices/routes.ts";
import { conversations } from "./conversations/routes.ts";
import { documents } from "./docs/routes.ts";
import { slides } from "./slides/routes.ts";
import { gateway } from "./gateway/gateway.ts";
import type { FeishuAddresses } from "./integrations/feishu/addresses.ts";
import type { GitHubApp } from "./integrations/gitHub.ts";
import { integrations } from "./integrations/routes.ts";
import { llm } from "./llm/routes.ts";
import { messaging } from "./im/messaging.ts";
import { memory } from "./memory/routes.ts";
import { notifications } from "./notifications/routes.ts";
import { organizations } from "./organizations/routes.ts";
import { projects } from "./projects/routes.ts";
import { resources } from "./resources/routes.ts";
import { searching } from "./search/routes.ts";
import { sites } from "./sites/routes.ts";
import { skills } from "./skills/routes.ts";
import { storage } from "./storage/routes.ts";
import { clientErrors } from "./system/clientErrors.ts";
import { system } from "./system/routes.ts";
import { support } from "./system/support.ts";
import { forms } from "./tables/forms/forms.ts";
import { tables } from "./tables/routes.ts";
import { vault } from "./vault/routes.ts";
import { tasks } from "./tasks/routes.ts";
import { versions } from "./versions/routes.ts";
import { workspaces } from "./workspaces/routes.ts";

export interface BackendOptions {
  /** The installation's data folder; the backend keeps to "backend" in it. */
  dataDir: string;
  /** The port; 0 for any free one. */
  port: number;
  /** Replaces the clock in tests. */
  now?: () => number;
  /** Whether a thread brings the database's log into its file. */
  checkpointsAside?: boolean;
  /** The program that draws hidden pages; without one, nothing can be printed. */
  browser?: string | undefined;
  /** The addresses from where HTML in documents may load scripts, styles and fonts. */
  frameOrigins?: readonly string[];
  /** Where the built pages are; without them nobody fills in a form outside Norvane. */
  pagesDir?: string | undefined;
  /** Norvane as GitHub knows it; without it people sign in there by a token. */
  gitHub?: GitHubApp | undefined;
  /** Where Feishu is; only tests have another place. */
  feishu?: FeishuAddresses | undefined;
  /** Where Telegram is; only tests have another place. */
  telegram?: string | undefined;
  /** The file with prices and the like; by default one in the data folder, which most installations lack. */
  termsFile?: string | undefined;
  /** The file with the code by which people reach whoever runs this. */
  supportPicture?: string | undefined;
  /** Folders and addresses with things that people can take. */
  catalogs?: readonly string[] | undefined;
  /** How much work a password costs; only tests may lower it. */
  passwordCost?: number;
}

/** Starts the backend, for this machine alone, and resolves once it answers. */
export async function createBackend(options: BackendOptions) {
  const app = new Hono();
  const server = createAdaptorServer({ fetch: app.fetch });
  let port: number | undefined;
  // a request may still ask for it when the server has closed
  const url = () => `http://127.0.0.1:${(port ??= (server.address() as AddressInfo).port)}`;
  const admission = createAdmission(options.dataDir);
  const backend = assemble(options, admission, app, url);
  const parts: BackendPart[] = [
    accounts({ passwordCost: options.passwordCost }),
    organizations,
    notifications,
    billing,
    devices,
    workspaces,
    projects,
    access({ passwordCost: options.passwordCost }),
    storage,
    vault,
    versions,
    comments,
    documents({ frameOrigins: options.frameOrigins }),
    slides({ pagesDir: options.pagesDir }),
    tables,
    forms({ passwordCost: options.passwordCost, pagesDir: options.pagesDir }),
    resources,
    agents,
    llm,
    chat,
    skills,
    memory,
    integrations({ gitHub: options.gitHub, feishu: options.feishu }),
    sites({ passwordCost: options.passwordCost }),
    tasks,
    conversations,
    channels({ telegram: options.telegram }),
    automations,
    apps({ catalogs: options.catalogs }),
    searching,
    clientErrors,
    system,
    support(options.supportPicture),
    collaboration,
    messaging,
    // the last to close, so that the others' last events still go out
    gateway,
  ];

  guard(app, admission, backend);
  backend.notices.serve(app);
  const closers = parts.map((part) => part(backend));
  const endShrinking = every(10 * MINUTE, () => void inSlices(backend.db.shrink()).catch(console.error));
  const endCheckpoints = options.checkpointsAside ? checkpointAside(backend.db) : undefined;
  app.route("/api", backend.api);

  server.on("upgrade", (request, socket, head) => backend.upgrades.handle(request, socket, head));
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(options.port, "127.0.0.1", resolve);
  });

  return {
    url: url(),
    routes: backend.api.routes,
    events: backend.events,
    gateway: backend.gateway,
    messaging: backend.messaging,
    collaboration: backend.collaboration,
    resources: backend.resources,
    search: backend.search,
    storage: backend.storage,
    askDevice: askDevice.bind(undefined, backend),
    async close() {
      // first of all: nobody is promised anything any more
      const closed = new Promise((resolve) => server.close(resolve));
      if ("closeAllConnections" in server) server.closeAllConnections();
      await backend.jobs.close();
      for (const close of closers) await close?.();
      backend.upgrades.terminate();
      await closed;
      endShrinking();
      await Promise.all([backend.reader.close(), backend.hiddenPages.close()]);
      await endCheckpoints?.();
      backend.db.close();
    },
  };
}

function assemble(
  { dataDir, browser, termsFile, now = Date.now }: BackendOptions,
  admission: Admission,
  app: Hono,
  url: () => string,
): Backend {
  const terms = readTerms(termsFile ?? join(dataDir, "billing.json"), { mayBeMissing: !termsFile });
  const folder = join(dataDir, "backend");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const db = openDatabase(join(folder, "norvane.db"));
  const secrets = loadSecrets(folder);
  return {
    folder,
    app,
    api: new Hono(),
    db,
    reader: createReaders(folder),
    hiddenPages: createHiddenPages(browser),
    jobs: createJobs(db, now),
    events: createEvents(),
    hooks: createHooks(),
    gateway: createGatewayDesk(),
    collaboration: createCollaborationDesk(),
    conversations: createConversationDesk(),
    messaging: createMessagingDesk(),
    resources: createResourceDesk(),
    search: createSearchDesk(),
    storage: createStorageDesk(),
    notices: createNotices(admission.hostKey, now),
    terms,
    secrets,
    tickets: createTickets(secrets, now),
    sessions: createSessions(db, secrets, now, admission.hostKey),
    upgrades: createUpgrades(admission),
    now,
    url,
  };
}

/** Sets what holds for every request, before any route sees it. */
function guard(app: Hono, admission: Admission, { sessions }: Backend) {
  app.onError(answerFailure);
  app.notFound((c) => answerFailure(failure("NOT_FOUND"), c));
  app.use(hearOut);
  app.use(async (c, next) => {
    const [host, origin] = [c.req.header("Host"), c.req.header("Origin")];
    if (!admission.isWelcome({ host, origin, path: c.req.path })) return c.body(null, 403);
    await next();
  });
  app.use(
    cors({
      origin: (origin, c) => (admission.isOwnOrigin(origin, c.req.header("Host")) ? origin : null),
      allowMethods: ["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"],
      allowHeaders: [
        "Accept",
        "Accept-Language",
        "Authorization",
        "Content-Type",
        "Range",
        "X-Client-Type",
        "X-Client-Version",
        "X-Client-Source-Sha",
        FORM_PASSWORD_HEADER,
      ],
      exposeHeaders: ["ETag", "Retry-After", "Content-Length", "Content-Range", "Accept-Ranges"],
      // a page that is going away reports by beacon, which browsers always send with credentials
      credentials: true,
      maxAge: 600,
    }),
  );
  app.use(admission.needProof(sessions.isOurToken));
}
