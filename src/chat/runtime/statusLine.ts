import { without } from "#src/services/byId.ts";
import { changeRuntime } from "./useChatRuntimeStore.ts";

/** What Norvane says of a conversation, below its last message. Nobody keeps it. */
export interface StatusLine {
  text: string;
  isRunning?: boolean;
}

export const writeStatusLine = (sessionId: string, line: StatusLine): void =>
  changeRuntime(({ statusLineBySessionId: lines }) => ({
    statusLineBySessionId: { ...lines, [sessionId]: line },
  }));

export const removeStatusLine = (sessionId: string): void =>
  changeRuntime(({ statusLineBySessionId: lines }) => ({ statusLineBySessionId: without(lines, sessionId) }));
