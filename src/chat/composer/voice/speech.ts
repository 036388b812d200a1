import { queryOptions } from "@tanstack/react-query";

/** The recognition that the browser offers by itself, on this computer: the voice goes to no service. */
interface Recognition extends EventTarget {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  processLocally: boolean;
  phrases?: unknown[];
  start(): void;
  stop(): void;
  abort(): void;
}

interface RecognitionClass {
  new (): Recognition;
  available?(wish: Wish): Promise<"unavailable" | "downloadable" | "downloading" | "available">;
  install?(wish: Wish): Promise<boolean>;
}

interface Wish {
  langs: string[];
  processLocally: true;
}

interface ResultEvent extends Event {
  results: ArrayLike<ArrayLike<{ transcript: string }> & { isFinal: boolean }>;
}

const recognitionClass = () => (window as { SpeechRecognition?: RecognitionClass }).SpeechRecognition;
const wishFor = (language: string): Wish => ({ langs: [language], processLocally: true });

/** Whether speech in this language can be recognised here, perhaps after a download. */
async function canHear(language: string): Promise<boolean> {
  if (localStorage.getItem(MISSED) === missed(language)) return false;
  const known = await recognitionClass()
    ?.available?.(wishFor(language))
    .catch(() => "unavailable");
  return known !== undefined && known !== "unavailable";
}

export const hearingQuery = (language: string) =>
  queryOptions({
    queryKey: ["hearing", language],
    queryFn: () => canHear(language),
    staleTime: Infinity,
  });

/** Loads the language where it isn't there yet. False where it doesn't come. */
export async function prepareHearing(language: string): Promise<boolean> {
  const own = recognitionClass();
  if ((await own?.available?.(wishFor(language))) === "available") return true;
  const hasCome = (await own?.install?.(wishFor(language))) === true;
  if (!hasCome) localStorage.setItem(MISSED, missed(language));
  return hasCome;
}

/** Some browsers promise a language that they never get. The next version may. */
const MISSED = "norvane:speech-missed";
const missed = (language: string) => `${language} ${navigator.userAgent}`;

export interface Hearing {
  /** What was said so far still comes. */
  stop(): void;
  /** Stops listening; nothing more comes. */
  drop(): void;
}

export interface HearingOptions {
  language: string;
  /** Names that may be said. */
  phrases: readonly string[];
  /** Told all that was said since the begin, and whether any of it may still change. */
  onWords: (words: string) => void;
  /** Called at the end, with the browser's word for what went wrong, if something did. */
  onEnd: (problem: string | undefined) => void;
}

export function startHearing(options: HearingOptions): Hearing {
  const { language, phrases, onWords, onEnd } = options;
  const recognition = new (recognitionClass()!)();
  Object.assign(recognition, {
    lang: language,
    continuous: true,
    interimResults: true,
    processLocally: true,
  });
  if (phrases.length > 0) recognition.phrases = phrasesOf(phrases);
  let problem: string | undefined;
  let isDropped = false;
  let second: Hearing | undefined;
  recognition.addEventListener("result", (event) => {
    if (!isDropped)
      onWords(
        Array.from((event as ResultEvent).results, ({ 0: best }) => best?.transcript.trim())
          .filter(Boolean)
          .join(joinerOf(language)),
      );
  });
  recognition.addEventListener("error", (event) => {
    problem = (event as Event & { error?: string }).error ?? "unknown";
  });
  recognition.addEventListener("end", () => {
    if (isDropped) return;
    // not every language can be told what to expect
    if (problem === "phrases-not-supported") second = startHearing({ ...options, phrases: [] });
    else onEnd(problem);
  });
  recognition.start();
  return {
    stop: () => (second ? second.stop() : recognition.stop()),
    drop() {
      isDropped = true;
      if (second) second.drop();
      else recognition.abort();
    },
  };
}

const joinerOf = (language: string) => (/^(zh|ja)/.test(language) ? "" : " ");

function phrasesOf(phrases: readonly string[]): unknown[] {
  type PhraseClass = new (phrase: string, boost: number) => unknown;
  const Phrase = (window as { SpeechRecognitionPhrase?: PhraseClass }).SpeechRecognitionPhrase;
  return Phrase ? phrases.map((phrase) => new Phrase(phrase, BOOST)) : [];
}

/** How likely the person's own words are, from 0 to 10: likelier than others, and never heard everywhere. */
const BOOST = 3;
