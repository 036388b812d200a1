import { redactDiagnosticsText } from "#src/bridge/redact.ts";

type LogLevel = "log" | "info" | "debug" | "warn" | "error";
type Write = (...args: unknown[]) => void;

export type Logger = Record<"debug" | "info" | "warn" | "error", Write>;

/** The log for lines of no particular component. What is only routine goes to the renderer log, not to the console. */
export const logger: Logger & { log: Write } = {
  log: (...args) => appendRendererLog("log", args),
  info: (...args) => appendRendererLog("info", args),
  debug: (...args) => appendRendererLog("debug", args),
  warn: (...args) => writeBoth("warn", args),
  error: (...args) => writeBoth("error", args),
};

/** A logger whose lines start with the component's name in brackets. */
export function createLogger(tag: string): Logger {
  const writer =
    (level: keyof Logger): Write =>
    (...args) =>
      writeBoth(level, tagged(tag, args));
  return { debug: writer("debug"), info: writer("info"), warn: writer("warn"), error: writer("error") };
}

/** The newest lines, for the diagnostics bundle. */
const RENDERER_LOG_LINES = 2_000;
/** How long a line of the log is at most: one dumped record must not push out everything else. */
const LINE_LENGTH = 4_000;

const lines: string[] = [];

function appendRendererLog(level: LogLevel, args: unknown[]): void {
  // masked at once, so that no secret waits in memory for somebody to export it
  const text = redactDiagnosticsText(toText(args)).slice(0, LINE_LENGTH);
  lines.push(`${new Date().toISOString()} ${level.toUpperCase().padEnd(5)} ${text}`);
  if (lines.length > RENDERER_LOG_LINES) lines.shift();
}

/** The renderer log as text, oldest line first. */
export function readRendererLog(): string {
  return lines.join("\n");
}

const FILTER_KEY = "__norvane_log_filter";

declare global {
  interface Window {
    __NORVANE_LOG_FILTER__?: string;
  }
}

let filterInstalled = false;

/**
 * Lets a developer narrow the console to lines that hold one of the given pieces ("gateway|Bootstrap"),
 * without a reload. Warnings and errors always show.
 */
export function installConsoleFilter(): void {
  if (typeof window === "undefined" || filterInstalled) return;
  filterInstalled = true;
  const { log, info, debug = log } = console;
  console.log = filtered(log);
  console.info = filtered(info);
  console.debug = filtered(debug);
}

function filtered(write: Write): Write {
  return (...args) => {
    const pieces = readFilter();
    if (pieces.length === 0 || args.some((arg) => holdsAny(arg, pieces))) write.apply(console, args);
  };
}

function readFilter(): string[] {
  try {
    const setting = window.__NORVANE_LOG_FILTER__?.trim() || localStorage.getItem(FILTER_KEY) || "";
    return setting
      .split("|")
      .map((piece) => piece.trim())
      .filter(Boolean);
  } catch {
    return [];
  }
}

function holdsAny(value: unknown, pieces: string[]): boolean {
  const text = typeof value === "string" ? value : jsonOrPlain(value);
  return pieces.some((piece) => text.includes(piece));
}

function writeBoth(level: keyof Logger, args: unknown[]): void {
  appendRendererLog(level, args);
  console[level](...args);
}

/** The tag joins the first text, so that its "%s" placeholders still work. */
function tagged(tag: string, args: unknown[]): unknown[] {
  const [first, ...rest] = args;
  return typeof first === "string" ? [`[${tag}] ${first}`, ...rest] : [`[${tag}]`, ...args];
}

/** What the console would show: placeholders filled in, everything else behind them. */
function toText(args: unknown[]): string {
  const rest = [...args];
  if (typeof rest[0] === "string") {
    const format = String(rest.shift());
    const start = format.replace(/%[sdifoO]/g, (mark) => (rest.length > 0 ? describe(rest.shift()) : mark));
    return [start, ...rest.map(describe)].join(" ");
  }
  return rest.map(describe).join(" ");
}

function describe(value: unknown): string {
  if (typeof value === "string") return value;
  if (value instanceof Error) return value.stack ?? String(value);
  return jsonOrPlain(value);
}

function jsonOrPlain(value: unknown): string {
  try {
    return JSON.stringify(value, keepErrors) ?? String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

/** An error has no fields of its own in JSON, though it is what one looks for in a log. */
function keepErrors(_key: string, value: unknown): unknown {
  return value instanceof Error ? { ...value, name: value.name, message: value.message } : value;
}
