import { randomUUID } from "node:crypto";
import type { CompactionStats, CondensedInto } from "#protocol/agent/compaction.ts";
import type { CompactionNotice } from "#protocol/agent/events.ts";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { HostFailure } from "../../core/failure.ts";
import type { Log } from "../../core/log.ts";
import type { ModelCall, Transcript } from "../contracts.ts";
import { asModelFailure } from "../models/failures.ts";
import type { CompactionSettings } from "./settings.ts";
import { estimate, sizeOf } from "#protocol/agent/size.ts";
import { lastingOf } from "./lasting.ts";
import { summarize } from "./summary.ts";
import { condensedAt, condensedView, hasPictures, type Marks } from "./view.ts";

export interface Reading {
  transcript: Transcript;
  model: ModelCall & { contextWindow: number };
  settings: CompactionSettings;
  signal: AbortSignal;
  log: Log;
  /** Tells the windows how the condensation goes. */
  tell(notice: CompactionNotice): void;
  /** Whether the service has just refused the conversation as too long: then it is condensed whatever was counted. */
  isTooLong?: boolean;
  /** Whether the person wants the conversation condensed, however much room there is. */
  asked?: { focus: string } | undefined;
  /** What goes on by itself, as far as the conversation tells. */
  atWork(messages: readonly StoredMessage[]): string[];
}

/** How much of the window is used at most after a condensation, so that it lasts for a while. */
const AIM = 0.4;
/** Up to here a summary that fails can wait for the next step: nothing is lost for a moment's trouble. */
const FULL = 0.95;
/** What the person has asked stays word for word, up to a tenth of the window. */
const REQUESTS_CHARACTERS_PER_TOKEN = 0.3;
const MAX_REQUESTS = 12_000;
/** That of the window may go into the text that a summary is made from; characters, of which a token has three. */
const SUMMARY_CHARACTERS_PER_TOKEN = 1.5;

/**
 * The conversation as the model reads it next. When it no longer fits well, it is condensed first: older results of
 * tools in short, then everything older in a summary by the same model. Nothing is taken from the transcript.
 */
export async function readFitting(reading: Reading): Promise<StoredMessage[]> {
  const { transcript, model, settings, isTooLong = false, asked } = reading;
  const messages = await transcript.read();
  const view = condensedView(messages);
  const size = sizeOf(view, condensedAt(messages), model.contextWindow);
  if (!isTooLong && !asked && size <= model.contextWindow * settings.threshold) return view;
  if (asked && view.filter(isSaid).length <= settings.keepMessages + 1)
    throw new HostFailure("NOTHING_TO_CONDENSE", "This conversation is too short to be condensed.");
  reading.tell({ phase: "start", mode: asked ? "manual" : "auto_condense" });
  return condense(reading, messages, size).catch((error) => {
    reading.tell({ phase: "end", mode: "failed" });
    throw error;
  });
}

const isSaid = ({ message_kind: kind = "llm" }: StoredMessage) => kind === "llm";

async function condense(reading: Reading, messages: StoredMessage[], size: number): Promise<StoredMessage[]> {
  const { transcript, model, settings, signal, isTooLong, asked } = reading;
  const before = condensedView(messages);

  const seen = isTooLong ? await leaveOutPictures(transcript, messages) : messages;
  // what is old goes into the summary that the person wants, and the rest stays as it is
  const shortened = asked ? seen : await shortenResults(transcript, seen, settings.keepMessages);
  const freed = total(before) - total(condensedView(shortened));
  const fits = size - freed <= model.contextWindow * AIM;
  if (!asked && ((fits && !isTooLong) || !settings.summarizes)) return finish("micro", shortened);

  const { older, upTo } = cutOff(condensedView(shortened), model.contextWindow, settings.keepMessages);
  const mustShrink = isTooLong === true || size - freed > model.contextWindow * FULL;
  if (!upTo)
    return finish("emergency", mustShrink ? await shortenResults(transcript, shortened, 0) : shortened);
  const words = await summarize({
    model,
    messages: older,
    maxCharacters: model.contextWindow * SUMMARY_CHARACTERS_PER_TOKEN,
    maxTokens: settings.maxSummaryTokens,
    focus: asked?.focus,
    signal,
  }).catch((error: unknown) => {
    signal.throwIfAborted();
    const failure = asModelFailure(error);
    reading.log.write("warn", "agents", "a conversation can't be summarised", { reason: failure.message });
    if (asked || (mustShrink && !failure.isTooLong)) throw failure;
    return "";
  });
  if (!words && asked) throw new HostFailure("NO_SUMMARY", "The model gave no summary.");
  if (!words && !mustShrink) return finish("micro", shortened);
  const roomForRequests = Math.min(MAX_REQUESTS, model.contextWindow * REQUESTS_CHARACTERS_PER_TOKEN);
  const summarized = (marks: Marks & { stats?: CompactionStats } = {}) => {
    const into: Omit<CondensedInto, "stats"> = {
      compacted_up_to_message_id: upTo.id,
      source: asked ? "manual" : "auto",
      ...(asked?.focus && { focus: asked.focus }),
      lasting: lastingOf(messages, upTo.id, reading.atWork(messages), roomForRequests),
    };
    return [...shortened, { ...summary, metadata: { ...into, ...marks } }];
  };
  const summary: StoredMessage = {
    id: randomUUID(),
    role: "system",
    created_at: new Date().toISOString(),
    message_kind: "compaction_summary",
    content: words || "What was said can't be told any more.",
  };
  // the newest step alone may hold more than the model does
  const isStillFull = total(condensedView(summarized())) > model.contextWindow * settings.threshold;
  const marks = isStillFull ? { results_shortened_at: summary.created_at } : {};
  const stored = summarized({ ...marks, stats: statsOf(summarized(marks)) });
  await transcript.put(stored.at(-1)!);
  const mode = asked ? "manual" : isTooLong ? "recovery_413" : "auto_condense";
  return finish(words ? mode : "truncate_head", stored, stored.at(-1));

  function finish(mode: string, stored: StoredMessage[], message?: StoredMessage): StoredMessage[] {
    reading.tell({ phase: "end", mode, stats: statsOf(stored), ...(message && { message }) });
    return condensedView(stored);
  }

  function statsOf(stored: readonly StoredMessage[]): CompactionStats {
    const after = condensedView(stored);
    const tokens_freed = Math.max(0, total(before) - total(after));
    return {
      messages_before: before.length,
      messages_after: after.length,
      tokens_before: size,
      tokens_after: size - tokens_freed,
      tokens_freed,
    };
  }
}

/** Tells results in short, but for those of the newest messages. */
const shortenResults = (transcript: Transcript, messages: StoredMessage[], keep: number) =>
  markLast(transcript, messages, { results_shortened_at: new Date().toISOString() }, keep);

/** Leaves out all pictures but the newest, which the person has just asked about. */
async function leaveOutPictures(transcript: Transcript, messages: StoredMessage[]): Promise<StoredMessage[]> {
  const newest = messages.findLastIndex(hasPictures);
  if (!messages.slice(0, Math.max(0, newest)).some(hasPictures)) return messages;
  const marks = { pictures_left_out_at: new Date().toISOString() };
  return markLast(transcript, messages, marks, messages.length - newest);
}

/** `keep` messages behind it stay as they are. */
async function markLast(
  transcript: Transcript,
  messages: StoredMessage[],
  marks: Marks,
  keep = 0,
): Promise<StoredMessage[]> {
  const place = messages.length - 1 - keep;
  const last = messages[place];
  if (!last) return messages;
  const marked = { ...last, metadata: { ...last.metadata, ...marks } };
  await transcript.put(marked);
  return messages.with(place, marked);
}

/**
 * Where the summary ends. A message holds its calls together with their results, so every place between two is a
 * sound one; before a person's message is the best.
 */
function cutOff(view: StoredMessage[], contextWindow: number, keep: number) {
  const room = (contextWindow * AIM) / 2;
  let start = view.length - 1;
  for (let size = estimate(view[start]!); start > 1 && view.length - start < keep; start--) {
    size += estimate(view[start - 1]!);
    if (size > room) break;
  }
  const person = view.findIndex(({ role }, place) => place >= start && role === "user");
  // unless that left nothing but the newest request
  if (person > 0 && person < view.length - 1) start = person;
  const older = view.slice(0, start);
  // a summary of nothing but an earlier summary would gain nothing
  const upTo = older.findLast(({ message_kind: kind }) => kind !== "compaction_summary");
  return { older, upTo };
}

const total = (view: readonly StoredMessage[]) => view.reduce((sum, message) => sum + estimate(message), 0);
