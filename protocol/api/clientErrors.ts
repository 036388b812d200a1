import { post } from "./path.ts";

/** Unexpected errors that the pages report; with a token where they have one. */
export const CLIENT_ERRORS = {
  REPORT: post<null, ReportErrorsRequest>`/client-errors/report`,
  REPORT_ANONYMOUS: post<null, ReportErrorsRequest>`/client-errors/report-anonymous`,
} as const;

export interface ReportErrorsRequest {
  events: ClientErrorEvent[];
}

export interface ClientErrorEvent extends ClientContext {
  error_type: string;
  message: string;
  stack_trace: string;
  level: string;
  source: "renderer";
  file: string;
  line: number | null;
  column: number | null;
  /** What happened in the page just before, oldest first. */
  breadcrumbs: ErrorBreadcrumb[];
  extra: Record<string, unknown>;
  occurred_at: string;
}

export interface ErrorBreadcrumb {
  type: string;
  category: string;
  message: string;
  data?: Record<string, unknown>;
  timestamp: string;
}

/** The installation an error comes from; a text is empty where the page cannot know. */
export interface ClientContext {
  app_version: string;
  /** Version of Electron, which draws the windows. */
  electron_version: string;
  os_name: string;
  os_version: string;
  arch: string;
  locale: string;
}
