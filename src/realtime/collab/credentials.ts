import { AUTH_REBUILD_LIMIT } from "./constants.ts";

/** The token of one document's connections, and what became of it at the server. */
export class Credentials {
  private token: string;
  private presented = "";
  /** The last refusal, until the server accepts a connection. */
  private refusal: { token: string; rebuilds: number } | undefined;
  /** Whether the server waits for a renewed token on the connection that stands. */
  isRenewalDue = false;

  constructor(token: string) {
    this.token = token;
  }

  get current(): string {
    return this.token;
  }

  get isMissing(): boolean {
    return this.token.trim() === "";
  }

  get isRefused(): boolean {
    return this.refusal !== undefined;
  }

  /** Whether another attempt with the same token would only be refused again. */
  get isSpent(): boolean {
    if (!this.refusal) return false;
    return this.refusal.rebuilds >= AUTH_REBUILD_LIMIT && this.token === this.refusal.token;
  }

  /** Takes a token, and answers whether it is a new one. */
  replace(token: string): boolean {
    const isNew = token !== this.token;
    this.token = token;
    return isNew;
  }

  /** The token for a connection that signs in now. */
  present = (): string => (this.presented = this.token);

  refuse(): void {
    this.refusal = { token: this.presented || this.token, rebuilds: this.refusal?.rebuilds ?? 0 };
  }

  countRebuild(): void {
    if (this.refusal) this.refusal.rebuilds += 1;
  }

  /** The user, or the way back to the server, gives the same token another try. */
  allowRetry(): void {
    if (this.refusal) this.refusal.rebuilds = 0;
  }

  /** Forgets the refusal, as the server accepts the token, or nobody asks it any more. */
  clearRefusal(): void {
    this.refusal = undefined;
    this.isRenewalDue = false;
  }
}
