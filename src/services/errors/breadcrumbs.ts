/*
 * Records what happens in the page as a trail of at most thirty crumbs, held in one array that
 * error reports copy. followPage adds listeners and wraps console.error, the history methods and
 * fetch; the wrappers still call the originals. All crumbs enter through addErrorBreadcrumb, which
 * redacts them. Nothing is ever unwrapped, so a second call of followPage would record everything
 * twice.
 */
import type { ErrorBreadcrumb } from "#protocol/api/clientErrors.ts";
import { shorten } from "#protocol/shorten.ts";
import { registerResetAction } from "../resets.ts";
import { redactDeep, withoutQuery } from "./redactDeep.ts";

/**
 * The short trail of what just happened in the page. It leaves the machine with error reports, so everything
 * is redacted on its way in.
 */

const TRAIL_LENGTH = 30;

const trail: ErrorBreadcrumb[] = [];

export function addErrorBreadcrumb(
  type: string,
  category: string,
  message: string,
  data?: Record<string, unknown>,
): void {
  // This has to happen before the push: the reporter puts the trail into its events without
  // redacting it again.
  const redacted = redactDeep({ message, data }) as Pick<ErrorBreadcrumb, "message" | "data">;
  trail.push({
    type,
    category,
    message: redacted.message,
    ...(redacted.data && { data: redacted.data }),
    timestamp: new Date().toISOString(),
  });
  if (trail.length > TRAIL_LENGTH) trail.shift();
}

// the next user's reports tell nothing of the last one
registerResetAction("error-breadcrumbs", "reset", () => void trail.splice(0));

/**
 * A copy, so that later crumbs, or a reset that empties the trail, leave a finished report as it
 * was.
 */
export const getBreadcrumbsSnapshot = (): ErrorBreadcrumb[] => [...trail];

/** Follows clicks, navigation, requests and failures for the page's life. */
export function followPage(): void {
  followClicks();
  followConsoleErrors();
  followNavigation();
  followFetch();
  followUncaughtErrors();
}

function followClicks(): void {
  const listen = (event: Event) => {
    if (event.target instanceof Element) addErrorBreadcrumb("click", "ui", describeElement(event.target));
  };
  // Capturing sees a click even where a handler further down stops it from bubbling.
  document.addEventListener("click", listen, { capture: true, passive: true });
}

function describeElement(element: Element): string {
  const id = element.id ? `#${element.id}` : "";
  // the class of a drawing's element is an object
  const names = typeof element.className === "string" ? element.className.split(" ").filter(Boolean) : [];
  const classes = names
    .slice(0, 2)
    .map((name) => `.${name}`)
    .join("");
  const text = element.textContent?.trim().slice(0, 60);
  // A button with the id "save", the classes "primary wide big" and the text "Save" gives:
  // button#save.primary.wide "Save".
  return `${element.tagName.toLowerCase()}${id}${classes}${text ? ` "${text}"` : ""}`;
}

function followConsoleErrors(): void {
  const write = console.error;
  console.error = (...values: unknown[]) => {
    addErrorBreadcrumb("console", "console.error", values.map(asText).join(" ").slice(0, 200));
    write.apply(console, values);
  };
}

function asText(value: unknown): string {
  if (typeof value === "string") return value;
  // an error has no fields of its own that JSON shows
  if (value instanceof Error) return String(value);
  try {
    // JSON.stringify returns undefined for undefined and for functions, and throws on cycles; both
    // cases fall back to String.
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

function followNavigation(): void {
  const note = (address: string) => addErrorBreadcrumb("navigation", "route", withoutQuery(address));
  const current = () => location.pathname + location.hash;

  window.addEventListener("popstate", () => note(current()));
  for (const name of ["pushState", "replaceState"] as const) {
    const change = history[name];
    history[name] = function (this: History, data, unused, url) {
      // The change comes first, so that current() reads the new address and a change the browser
      // refuses leaves no crumb.
      change.call(this, data, unused, url);
      note(url ? String(url) : current());
    };
  }
}

function followFetch(): void {
  const send = window.fetch;
  window.fetch = async (input, init) => {
    const url = typeof input === "string" ? input : input instanceof URL ? input.href : input.url;
    // The reporter's own requests, signed in or anonymous, leave no crumb; otherwise each flush
    // through fetch would push out a useful one.
    if (url.includes("/client-errors/report")) return send.call(window, input, init);

    const request = `${(init?.method ?? "GET").toUpperCase()} ${shorten(withoutQuery(url), 120, "...")}`;
    const startedAt = performance.now();
    const note = (outcome: string | number, data: Record<string, unknown>) =>
      addErrorBreadcrumb("http", "fetch", `${request} → ${outcome}`, {
        duration_ms: Math.round(performance.now() - startedAt),
        ...data,
      });
    try {
      const response = await send.call(window, input, init);
      note(response.status, { status: response.status });
      return response;
    } catch (error) {
      note("FAILED", { error: String(error) });
      // The caller must see the failure just as it would without the wrapper.
      throw error;
    }
  };
}

function followUncaughtErrors(): void {
  window.addEventListener("error", ({ message, error }) => {
    const text = message || error?.message || "unknown error";
    addErrorBreadcrumb("error", "uncaught", text.slice(0, 300));
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    // A promise can be rejected with anything, even with nothing, so neither a message nor an
    // object is taken for granted.
    const text = String(reason?.message || reason || "unknown rejection");
    const head = stackHead(reason?.stack);
    addErrorBreadcrumb(
      "error",
      "unhandledrejection",
      text.slice(0, 300),
      head ? { stack_head: head } : undefined,
    );
  });
}

function stackHead(stack: unknown): string {
  if (typeof stack !== "string") return "";
  // Skips the first line, which in Chromium repeats the message, and keeps the two frames after
  // it.
  return stack.split("\n").slice(1, 3).join(" | ").trim().slice(0, 300);
}
