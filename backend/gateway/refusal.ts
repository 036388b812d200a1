import type { GATEWAY_ERROR } from "#protocol/gateway.ts";

/** Answers a message with an error. The connection lives on. */
export class Refusal extends Error {
  readonly code: (typeof GATEWAY_ERROR)[keyof typeof GATEWAY_ERROR];
  readonly details: Record<string, unknown> | undefined;

  constructor(code: Refusal["code"], message: string, details?: Record<string, unknown>) {
    super(message);
    this.code = code;
    this.details = details;
  }
}
