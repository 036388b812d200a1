import type { ErrorEvent } from "@sentry/browser";
import { redactDiagnosticsText } from "#src/bridge/redact.ts";
import { bridgedFetch } from "./bridgedFetch.ts";
import { buildEnvironment } from "./buildEnvironment.ts";
import { redactDeep } from "./errors/redactDeep.ts";

/** Reports to an outside error-reporting service; only for builds that name one. */
export async function startCrashReporting(): Promise<void> {
  const { BUILD_ERROR_REPORTING_KEY: dsn, BUILD_APP_VERSION: release } = buildEnvironment;
  const { init, makeFetchTransport } = await import("@sentry/browser");
  init({
    dsn,
    release,
    beforeSend: scrubCrashReportEvent,
    // the page itself may only speak to the host
    transport: (options) => makeFetchTransport(options, bridgedFetch),
  });
}

/** A failure that an error boundary has caught; the service doesn't hear of those by itself. */
export async function captureRenderError(error: unknown): Promise<void> {
  if (!buildEnvironment.BUILD_ERROR_REPORTING_KEY) return;
  const { captureException } = await import("@sentry/browser");
  captureException(error, { tags: { caught_by: "error-boundary" } });
}

/** Masks personal data in a report before it leaves the page. Changes the event in place. */
function scrubCrashReportEvent(event: ErrorEvent): ErrorEvent {
  delete event.server_name;
  if (event.user?.id) event.user = { id: event.user.id };
  else delete event.user;

  redactFields(event, "message");
  redactFields(event.logentry, "message");
  for (const exception of event.exception?.values ?? []) {
    redactFields(exception, "value");
    for (const frame of exception.stacktrace?.frames ?? []) redactFields(frame, "abs_path", "filename");
  }
  for (const crumb of event.breadcrumbs ?? []) {
    redactFields(crumb, "message");
    if (crumb.data) crumb.data = redactDeep(crumb.data) as typeof crumb.data;
  }
  if (event.request) {
    delete event.request.data;
    delete event.request.headers;
    delete event.request.cookies;
    redactFields(event.request, "query_string", "url");
  }
  return event;
}

function redactFields<Target extends object>(target: Target | undefined, ...names: (keyof Target)[]): void {
  if (!target) return;
  for (const name of names) {
    const value = target[name];
    if (typeof value === "string") target[name] = redactDiagnosticsText(value) as typeof value;
  }
}
