import type {
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4Message,
  LanguageModelV4StreamPart,
} from "@ai-sdk/provider";
import type { BlockEvent, Prompt } from "../contracts.ts";
import { readBlocks } from "./blocks.ts";
import { brokenOff } from "./failures.ts";
import { callIdsOf, type HistoryOptions, toPrompt } from "./history.ts";
import { readLoneThoughts } from "./loneThoughts.ts";
import { readWrittenCalls } from "./writtenCalls.ts";

export interface CallSettings extends Omit<HistoryOptions, "system" | "pictures"> {
  picturesOf(messages: Prompt["messages"]): Promise<HistoryOptions["pictures"]>;
  maxOutputTokens: number | null;
  reasoning?: LanguageModelV4CallOptions["reasoning"];
  /** How much models of OpenAI write. */
  verbosity?: "low" | "high";
  patience: Patience;
  /** Hears what is sent. */
  note?: ((messages: LanguageModelV4Message[], tools: Prompt["tools"]) => void) | undefined;
}

/** How long a service may go on without each of these, in milliseconds. */
export interface Patience {
  /** A sign of life while it thinks, reads, or makes a call of a tool: many do that in silence. */
  silence: number;
  /** The next piece, once words flow. */
  pause: number;
  /** How long the service may go without a word, however often it says that it is still there. */
  wordless: number;
}

export const PATIENCE: Patience = { silence: 600_000, pause: 120_000, wordless: 900_000 };

/** One request to a model. `open` is given what to call whenever anything comes from the service. */
export async function* callModel(
  open: (hear: () => void) => LanguageModelV4,
  prompt: Prompt,
  settings: CallSettings,
  signal: AbortSignal,
): AsyncGenerator<BlockEvent> {
  const pictures = await settings.picturesOf(prompt.messages);
  const messages = toPrompt(prompt.messages, { ...settings, pictures, system: prompt.system });
  settings.note?.(messages, settings.takesTools ? prompt.tools : []);
  const patience = createPatience(settings.patience, signal);
  const model = open(patience.hear);
  try {
    const { stream } = await model.doStream({
      prompt: messages,
      abortSignal: patience.signal,
      ...(settings.maxOutputTokens && { maxOutputTokens: settings.maxOutputTokens }),
      ...(settings.reasoning && { reasoning: settings.reasoning }),
      ...(settings.takesTools &&
        prompt.tools.length > 0 && {
          tools: prompt.tools.map(({ name, description, parameters }) => ({
            type: "function" as const,
            name,
            description,
            inputSchema: parameters,
          })),
        }),
      providerOptions: {
        openai: { ...OPENAI_OPTIONS, ...(settings.verbosity && { textVerbosity: settings.verbosity }) },
      },
    });
    const blocks = readLoneThoughts(readBlocks(patiently(stream), callIdsOf(prompt.messages)));
    yield* readWrittenCalls(blocks, settings.takesTools ? prompt.tools.map(({ name }) => name) : []);
  } catch (error) {
    if (signal.aborted) throw signal.reason;
    if (patience.signal.aborted) throw brokenOff("stalled");
    throw error;
  } finally {
    patience.end();
  }

  async function* patiently(parts: ReadableStream<LanguageModelV4StreamPart>) {
    for await (const part of parts) {
      patience.note(part);
      yield part;
    }
  }
}

/**
 * Nothing of a conversation stays with the service; hidden thoughts come back sealed instead. Summaries of them are for
 * accounts that have proved who they are, and refused to others.
 */
const OPENAI_OPTIONS = { store: false, reasoningSummary: null };

/** Aborts with the run, or when the service has been silent for too long. */
function createPatience({ silence, pause, wordless }: Patience, signal: AbortSignal) {
  const stalled = new AbortController();
  const giveUp = () => stalled.abort();
  let untilSign = setTimeout(giveUp, silence);
  const untilWord = setTimeout(giveUp, wordless);
  return {
    signal: AbortSignal.any([signal, stalled.signal]),
    /** Some only say that they are still there. */
    hear: () => void untilSign.refresh(),
    note({ type }: LanguageModelV4StreamPart) {
      // these come with the connection, before the model has said a word
      if (type === "stream-start" || type === "response-metadata") return;
      untilWord.refresh();
      clearTimeout(untilSign);
      const isFlowing = type === "text-delta" || type === "tool-input-delta";
      untilSign = setTimeout(giveUp, isFlowing ? pause : silence);
    },
    end() {
      clearTimeout(untilSign);
      clearTimeout(untilWord);
    },
  };
}
