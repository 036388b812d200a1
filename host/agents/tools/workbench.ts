import { z } from "zod";
import type { ToolErrorKind } from "#protocol/agent/toolResults.ts";
import { TAB_ARRANGEMENTS, TAB_SIDES, type WorkbenchAction } from "#protocol/host/workbench.ts";
import type { Workbench } from "../../desktop/workbench.ts";
import type { Access, CheckJob, RunRef, Tool } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { placeOf } from "./resources.ts";

/** The browser sessions of agents, each with sign-ins of its own. */
export interface BrowserSessions {
  sessionsOf(accountId: string): Promise<string[]>;
  removeSession(accountId: string, name: string): Promise<boolean>;
}

const tab = z.string().min(1).describe("As list_open_tabs names it");
const inputs = {
  open: z.object({
    link: z.string().min(1).optional().describe("A norvane: link, a web address or a file's path"),
    app: z.string().min(1).optional().describe('"browser", or the id or name of an app'),
    terminal: z.object({ cwd: z.string().optional() }).optional().describe("A new one"),
    beside: tab.optional().describe("Shows it beside this tab"),
    session: z
      .string()
      .min(1)
      .max(60)
      .optional()
      .describe("For a web page: a name for sign-ins apart from the person's"),
  }),
  list: z.object({}),
  close: z.object({ tab }),
  arrange: z.object({
    action: z
      .enum(TAB_ARRANGEMENTS)
      .describe(
        'show: brings it into sight, only when the person asked for that. ungroup: alone again. assign: in the place of "beside". split, move, dock: on a "side" of "beside", dock at the edge of all',
      ),
    tab,
    beside: tab.optional(),
    side: z.enum(TAB_SIDES).optional(),
  }),
  purge: z.object({ name: z.string().min(1) }),
};

const looking: Access = { kind: "object", name: "workbench", writes: false };
const closing: Access = { kind: "object", name: "workbench", writes: true };
const isWebAddress = (link = "") => /^https?:\/\//i.test(link);

/** What agents do with the tabs beside the conversation, as the person would. */
export function workbenchTools(ask: Workbench["ask"], sessions?: BrowserSessions): Tool[] {
  async function act({ session, ...run }: RunRef, action: WorkbenchAction) {
    const spaceId = placeOf({ session, ...run }).space_id ?? "";
    const result = await ask({ sessionId: session.sessionId, spaceId }, action);
    if (!result.success) throw new ToolFailure(KINDS[result.code ?? ""] ?? "host_unsupported", result.error);
    return { success: true as const, data: result.data };
  }

  async function requireSession({ name }: z.infer<typeof inputs.purge>, { run }: Pick<CheckJob, "run">) {
    if (!(await sessions?.sessionsOf(run.session.userId))?.includes(name))
      throw new ToolFailure("resource_not_found", `session "${name}" not found`);
  }

  const open: Tool<z.infer<typeof inputs.open>> = {
    name: "open_in_workbench",
    description:
      "Opens something as a tab beside the conversation: a link, an app or a terminal. It doesn't take the person away from what they look at.",
    input: inputs.open,
    // the address goes out, with the person's own sign-ins
    access: ({ link }) => [looking, ...(isWebAddress(link) ? [{ kind: "fetch" as const, url: link! }] : [])],
    check: async (wish) => requireOne(wish),
    async run(wish, { run }) {
      requireOne(wish);
      return act(run, { action: "open", ...wish });
    },
  };

  const list: Tool<z.infer<typeof inputs.list>> = {
    name: "list_open_tabs",
    description: "Lists the tabs beside the conversation, with terminals and web pages.",
    input: inputs.list,
    access: () => [looking],
    async run(_input, { run }) {
      const { data } = await act(run, { action: "list" });
      const browser_sessions = (await sessions?.sessionsOf(run.session.userId)) ?? [];
      return { success: true, data: { ...data, browser_sessions } };
    },
  };

  const close: Tool<z.infer<typeof inputs.close>> = {
    name: "close_tab",
    description: "Closes a tab. The person is asked about unsaved work.",
    input: inputs.close,
    access: () => [closing],
    run: (wish, { run }) => act(run, { action: "close", ...wish }),
  };

  const arrange: Tool<z.infer<typeof inputs.arrange>> = {
    name: "arrange_tabs",
    description: "Shows tabs side by side, or alone again.",
    input: inputs.arrange,
    access: () => [looking],
    run: ({ action: how, ...wish }, { run }) => act(run, { action: "arrange", how, ...wish }),
  };

  const purge: Tool<z.infer<typeof inputs.purge>> = {
    name: "purge_browser_session",
    description: "Ends a browser session that an agent has begun: closes its tabs and forgets its sign-ins.",
    input: inputs.purge,
    access: () => [{ ...closing, asks: "unlessFree" }],
    check: requireSession,
    async run({ name }, { run }) {
      const { userId } = run.session;
      await requireSession({ name }, { run });
      const { data } = await act(run, { action: "closeSession", name });
      await sessions?.removeSession(userId, name);
      return { success: true, data: { name, ...data } };
    },
  };

  return [open, list, close, arrange, ...(sessions ? [purge] : [])] as Tool[];
}

function requireOne({ link, app, terminal }: z.infer<typeof inputs.open>) {
  if ([link, app, terminal].filter((each) => each !== undefined).length !== 1)
    throw new ToolFailure("mutually_exclusive_params", 'Name one of "link", "app" and "terminal".');
}

const KINDS: Record<string, ToolErrorKind> = {
  no_window: "no_ui_session",
  timeout: "request_timeout",
  NOT_FOUND: "resource_not_found",
  CLOSE_CANCELLED: "permission_denied",
  BEFORE_CLOSE_ERROR: "internal_error",
};
