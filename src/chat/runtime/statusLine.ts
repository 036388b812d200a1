import { without } from "#src/services/byId.ts";
import { changeRuntime } from "./useChatRuntimeStore.ts";

/** A line that Norvane says of a conversation, below its last message. Nobody keeps it. */
export interface StatusLine {
  text: string;
  isRunning?: boolean;
}

export const writeStatusLine = (sessionId: string, line: StatusLine): void =>
  changeRuntime(({ statusLineBySessionId: lines }) => ({
    statusLineBySessionId: { ...lines, [sessionId]: line },
  }));

/** Removes a line that says what is under way, once nobody is at it any more. What was told as a result stays. */
export const removeRunningLine = (sessionId: string): void =>
  changeRuntime(({ statusLineBySessionId: lines }) => ({
    statusLineBySessionId: lines[sessionId]?.isRunning ? without(lines, sessionId) : lines,
  }));

export const removeStatusLine = (sessionId: string): void =>
  changeRuntime(({ statusLineBySessionId: lines }) => ({ statusLineBySessionId: without(lines, sessionId) }));
