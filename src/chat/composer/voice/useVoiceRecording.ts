/*
 * Runs one recording at a time and ties together the speech recognition, the loudness of the
 * microphone and a clock. A start first prepares the language, then opens the microphone, then
 * begins to recognise; each step can fail or be overtaken by a cancel. A press, a silence and the
 * time limit merely ask the recognition to stop, and its end event then leads to `finish`, which
 * clears up once and tells the caller. The caller gets the state to show and the functions to
 * start, stop and cancel.
 */
import { useEffect, useRef, useState } from "react";
import { messageOf } from "#src/bridge/values.ts";
import { createLogger } from "#src/services/log.ts";
import { followLevels } from "./levels.ts";
import { type Hearing, prepareHearing, startHearing } from "./speech.ts";

export interface Recording {
  state: "idle" | "preparing" | "recording";
  /** The last ones, from 0 to 1. */
  levels: readonly number[];
  /** How long the recording goes on. */
  seconds: number;
}

/** Why there is no recording. */
export type VoiceProblem = "permission" | "language" | "silence" | "other";

interface VoiceOptions {
  language: string;
  phrases: () => readonly string[];
  onWords: (words: string) => void;
  onEnd: () => void;
  onProblem: (problem: VoiceProblem) => void;
}

const BARS = 16;
const IDLE: Recording = { state: "idle", levels: Array<number>(BARS).fill(0.05), seconds: 0 };
export const LONGEST_SECONDS = 300;
const QUIET = 0.05;
/** How long a silence ends a recording. Nobody thinks longer between two sentences. */
const SILENCE_MS = 4_000;
const log = createLogger("VoiceRecording");

/** Writes down what the person says. It ends by a press, when they have stopped speaking, or after five minutes. */
export function useVoiceRecording(options: VoiceOptions) {
  const [recording, setRecording] = useState(IDLE);
  // Set from the start until `close`, also while preparing; it keeps a second start out and lets
  // stop and cancel reach the running one.
  const current = useRef<{ end: (isDropped: boolean) => void } | null>(null);
  useEffect(() => () => current.current?.end(true), []);

  // Uses the options of the render in which it was called until the recording ends. Callbacks that
  // need newer values must read them from a ref or a store.
  const start = async () => {
    if (current.current) return;
    let [hearing, stopLevels]: [Hearing?, (() => void)?] = [];
    let isOver = false;
    const timers: (() => void)[] = [];
    const close = () => {
      isOver = true;
      stopLevels?.();
      for (const clear of timers) clear();
      current.current = null;
      setRecording(IDLE);
    };
    const finish = (problem?: VoiceProblem) => {
      if (isOver) return;
      close();
      if (problem) options.onProblem(problem);
      options.onEnd();
    };
    const end = (isDropped: boolean) => {
      // Returns without finishing, since last words may still come; the end event finishes later.
      // A dropped recognition reports no end, so that way must call `finish` itself.
      if (hearing && !isDropped) return hearing.stop();
      hearing?.drop();
      return finish();
    };
    current.current = { end };
    setRecording({ ...IDLE, state: "preparing" });

    try {
      if (!(await prepareHearing(options.language))) return finish("language");
      let [quietSince, hasSpoken] = [Date.now(), false];
      const stop = await followLevels((level) => {
        setRecording((now) => ({ ...now, levels: [...now.levels.slice(1), Math.max(level, 0.05)] }));
        // Silence counts only after the first words. If the last sound or word came at second 10,
        // the first quiet level after second 14 stops the recording.
        if (level >= QUIET) quietSince = Date.now();
        else if (hasSpoken && Date.now() - quietSince > SILENCE_MS) hearing?.stop();
      });
      // somebody may have thought better of it while the browser asked
      if (isOver) return stop();
      // Kept before the recognition starts, so that `close` releases the microphone even if
      // startHearing throws.
      stopLevels = stop;
      hearing = startHearing({
        language: options.language,
        phrases: options.phrases(),
        onWords(words) {
          hasSpoken ||= words !== "";
          quietSince = Date.now();
          options.onWords(words);
        },
        onEnd: (problem) => finish(problem === undefined ? undefined : (PROBLEMS[problem] ?? "other")),
      });
      const begin = Date.now();
      const clock = setInterval(() => {
        const seconds = Math.floor((Date.now() - begin) / 1_000);
        setRecording((now) => ({ ...now, seconds }));
        if (seconds >= LONGEST_SECONDS) hearing?.stop();
      }, 1_000);
      timers.push(() => clearInterval(clock));
      setRecording((now) => ({ ...now, state: "recording" }));
    } catch (error) {
      log.warn("nothing can be recorded:", messageOf(error));
      const isRefused = error instanceof DOMException && error.name === "NotAllowedError";
      finish(isRefused ? "permission" : "other");
    }
  };
  return {
    recording,
    start: () => void start(),
    stop: () => current.current?.end(false),
    cancel: () => current.current?.end(true),
  };
}

const PROBLEMS: Partial<Record<string, VoiceProblem>> = {
  "not-allowed": "permission",
  "language-not-supported": "language",
  "no-speech": "silence",
};
