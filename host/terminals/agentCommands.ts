import type { AgentSessionCreated } from "#protocol/host/pty.ts";
import type { ConnectedPages } from "../bridge/connectedPages.ts";
import type { createSession, Session } from "./session.ts";

export interface AgentCommand extends Omit<AgentSessionCreated, "spaceId"> {
  accountId: string;
  spaceId: string;
  cwd: string;
  /** The person wants it to end. */
  stop(): Promise<unknown>;
}

interface AgentCommandsOptions {
  pages: ConnectedPages;
  sessions: Map<string, Session>;
  open(about: Omit<Parameters<typeof createSession>[0], "tell" | "onStatus">): Session;
}

/** What agents' commands print, as terminals that people can look at and in which nobody types. */
export function createAgentCommands({ pages, sessions, open }: AgentCommandsOptions) {
  return {
    opened({ accountId, stop, ...about }: AgentCommand) {
      const { sessionId: id, cwd } = about;
      const session = open({ id, accountId, cwd, isReadOnly: true, cols: 120, rows: 30 });
      const program = {
        pause: () => undefined,
        resume: () => undefined,
        resize: () => undefined,
        look: async () => ({ isBusy: true }),
        end: async () => void (await stop()),
      };
      session.run(program, cwd, "running");
      pages.emit("pty:onAgentSessionCreated", about satisfies AgentSessionCreated);
    },

    /** Commands have no terminal, which would bring the caret back at the end of a line. */
    output(sessionId: string, text: string) {
      sessions.get(sessionId)?.print(text.replace(/\r?\n/g, "\r\n"));
    },

    ended(spaceId: string, sessionId: string, exitCode: number | null) {
      const session = sessions.get(sessionId);
      session?.ended(exitCode ?? -1);
      // who looks at it goes on looking, and others find it in the conversation
      if (!session?.isWatched()) sessions.delete(sessionId);
      pages.emit("pty:onAgentSessionClosed", { spaceId, sessionId });
    },
  };
}

export type AgentCommands = ReturnType<typeof createAgentCommands>;
