import { StringDecoder } from "node:string_decoder";
import type { AgentSessionCreated } from "#protocol/host/pty.ts";
import type { ConnectedPages } from "../bridge/connectedPages.ts";
import type { Session, SessionEvents, SessionOptions } from "./session.ts";

export interface AgentCommand extends AgentSessionCreated {
  accountId: string;
  cwd: string;
  /** Ends the command, as its person wants. */
  stop(): Promise<unknown>;
}

export interface WatchedCommand {
  output(from: "stdout" | "stderr", chunk: Buffer): void;
  ended(exitCode: number | null): void;
}

interface AgentCommandsOptions {
  pages: ConnectedPages;
  open(about: Omit<SessionOptions, keyof SessionEvents>): Session;
}

const SIZE = { cols: 120, rows: 30 };

/** What agents' commands print, as terminals that people can look at and in which nobody types. */
export function watchAgentCommands({ pages, open }: AgentCommandsOptions) {
  return ({ accountId, stop, ...about }: AgentCommand): WatchedCommand => {
    const { sessionId: id, spaceId, cwd } = about;
    const session = open({ id, accountId, cwd, isReadOnly: true, ...SIZE });
    // letters may come in pieces, and each stream has its own
    const decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() };
    const nothing = () => undefined;
    session.run(
      {
        pause: nothing,
        resume: nothing,
        resize: nothing,
        look: async () => ({ isBusy: true }),
        end: async () => void (await stop()),
      },
      cwd,
      "running",
    );
    pages.emit("pty:onAgentSessionCreated", about satisfies AgentSessionCreated);
    return {
      output(from, chunk) {
        // without a terminal nobody brings the caret back at the end of a line
        session.print(decoders[from].write(chunk).replace(/\r?\n/g, "\r\n"));
      },
      ended(exitCode) {
        // who looks at it goes on looking, and others find it in the conversation
        session.ended(exitCode ?? -1);
        pages.emit("pty:onAgentSessionClosed", { spaceId, sessionId: id });
      },
    };
  };
}

export type WatchCommand = ReturnType<typeof watchAgentCommands>;
