/** What is read from an error itself: whether it matters, which one it is, and where it came from. */

export interface Occurrence {
  type: string;
  message: string;
  stack: string;
}

/** Messages that the browser raises in healthy pages, or that say nothing. */
const NOISE = [
  /^ResizeObserver loop completed with undelivered notifications/i,
  /^ResizeObserver loop limit exceeded/i,
  /^Script error\.?$/,
  /^Non-Error promise rejection captured with value:?\s*undefined$/i,
];

export const isNoise = (message: string) => NOISE.some((pattern) => pattern.test(message));

/** The same for every occurrence of one error: its type and the top of its stack. */
export function fingerprintOf({ type, message, stack }: Occurrence): string {
  const top = stack
    .split("\n")
    .filter((line) => line.trim())
    .slice(0, 3)
    .join("");
  return hash(type + (top || message));
}

function hash(text: string): string {
  let value = 0;
  for (let index = 0; index < text.length; index++) value = (value * 31 + text.charCodeAt(index)) | 0;
  return Math.abs(value).toString(36);
}

const FRAMES = [/at\s+.*?\(?((?:https?|file):\/\/[^)]+?):(\d+):(\d+)/, /([\w./\\-]+\.\w+):(\d+):(\d+)/];

export function locationOf(stack: string): { file: string; line: number | null; column: number | null } {
  for (const frame of FRAMES) {
    const match = frame.exec(stack);
    if (match) return { file: match[1]!.slice(0, 512), line: Number(match[2]), column: Number(match[3]) };
  }
  return { file: "", line: null, column: null };
}

/** Reads whatever was thrown; `fallbackType` names what is no error object. */
export function occurrenceOf(thrown: unknown, fallbackType = "Error"): Occurrence {
  const { name, message, stack } = (thrown ?? {}) as Partial<Error>;
  return {
    // not the class's own name: the build shortens it
    type: thrown instanceof Error && name ? name : fallbackType,
    message: String(message ?? thrown),
    stack: String(stack ?? ""),
  };
}
