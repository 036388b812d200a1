/** The host carries the pages' backend requests. */

export interface RetryConfig {
  maxRetries?: number;
  /** How long to wait before the first retry, in milliseconds. */
  retryDelay?: number;
  /** By how much each delay is longer than the last, as a factor. */
  retryBackoff?: number;
  retryableStatuses?: number[];
}

/** A text in base64, or a file, whose bytes cross the bridge as they are: made into text they would hold the page up. */
export type MultipartEntry = {
  name: string;
  filename?: string;
  contentType?: string;
} & ({ base64: string } | { bytes: Uint8Array<ArrayBuffer> });

export interface ApiProxyRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: string;
  /** How `body` carries its bytes; plain text unless it says "base64". */
  bodyEncoding?: "utf8" | "base64";
  multipartEntries?: MultipartEntry[];
  retryConfig?: RetryConfig;
  /** How long the server may be silent; two minutes unless it says less. */
  timeoutMs?: number;
  /** "bytes": the body comes back as the server has sent it, also JSON and text. */
  answerAs?: "bytes";
}

/** A body that is neither JSON nor text. */
export interface BinaryBody {
  __isBinary: true;
  __buffer: string;
  encoding: "base64";
}

export interface ApiProxyResponse {
  status: number;
  statusText?: string;
  headers: Record<string, string | string[]>;
  data: unknown;
}

/** What the developer inspector hears of each request the host performed. */
export interface HttpCallNotice {
  method: string;
  /** The address without query and fragment. */
  url: string;
  status?: number;
  error?: string;
  duration_ms: number;
  startedAt: number;
}
