import { Transform } from "node:stream";
import type { Figures } from "../billing/use.ts";
import { estimateRead, readFigures, type Tokens, tokensOf } from "./figures.ts";

/** More is read of no line, and of no answer that comes as a whole. */
const MOST_BYTES = 4 * 1024 * 1024;

/** Passes an answer on as it comes and counts it. `figures` is asked when it has ended, or broken off. */
export function createCounter(contentType = "") {
  const tokens: Tokens = { read: 0, cached: 0, written: 0 };
  const isStream = contentType.includes("event-stream");
  let isWhole = false;
  let rest = "";
  let wordBytes = 0;

  const stream = new Transform({
    transform(piece: Buffer, _encoding, done) {
      // a character for each byte: only figures and lengths are read here
      rest += piece.toString("latin1");
      if (isStream) readLines();
      if (rest.length > MOST_BYTES) rest = "";
      done(null, piece);
    },
    flush(done) {
      // some stream under another name
      if (isStream || !readJson(rest)) for (const line of rest.split("\n")) readLine(line);
      else countWords(rest);
      isWhole = true;
      done();
    },
  });

  return {
    stream,
    /** What the service hasn't told is taken from the words: else whoever stops in time would work for nothing. */
    figures(body: string): Figures {
      if (isWhole && tokens.read > 0 && (tokens.written > 0 || wordBytes === 0))
        return { ...tokens, isEstimated: false };
      return {
        read: tokens.read || estimateRead(JSON.parse(body)),
        cached: tokens.cached,
        written: Math.max(tokens.written, tokensOf(wordBytes)),
        isEstimated: true,
      };
    },
  };

  function readLines() {
    let from = 0;
    for (let end = rest.indexOf("\n"); end >= 0; end = rest.indexOf("\n", from)) {
      readLine(rest.slice(from, end));
      from = end + 1;
    }
    rest = rest.slice(from);
  }

  function readLine(line: string) {
    countWords(line);
    // many services repeat in each line that they don't know yet
    if (/"usage(Metadata)?":\s*\{/.test(line)) readJson(line.slice(line.indexOf("{")));
  }

  function countWords(text: string) {
    // three times as fast as an iterator, in each line of each answer
    WORDS.lastIndex = 0;
    for (let found = WORDS.exec(text); found; found = WORDS.exec(text)) wordBytes += found[1]!.length;
  }

  function readJson(text: string): boolean {
    try {
      const told = readFigures(JSON.parse(text));
      // they grow from line to line
      if (told)
        for (const kind of ["read", "cached", "written"] as const)
          tokens[kind] = Math.max(tokens[kind], told[kind]);
      return true;
    } catch {
      return false;
    }
  }
}

/** What a model says, thinks and calls, in any service's language. */
const WORDS =
  /"(?:content|text|delta|thinking|reasoning|reasoning_content|arguments|partial_json)":\s?"((?:[^"\\]|\\.)+)"/g;
