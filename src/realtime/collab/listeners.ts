import { createLogger } from "#src/services/log.ts";

const log = createLogger("CollabProvider");

/** Listeners in the order they came; one that fails is logged and the others still hear. */
export class Listeners<Message> {
  private readonly listeners = new Set<(message: Message) => void>();
  private readonly what: string;

  /** `what` they listen to, for the log. */
  constructor(what: string) {
    this.what = what;
  }

  add(listener: (message: Message) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  tell(message: Message): void {
    for (const listener of this.listeners) {
      try {
        listener(message);
      } catch (error) {
        log.error(`${this.what} listener error:`, error);
      }
    }
  }
}

/** Listeners of all messages beside the document, and of those of one type. */
export class StatelessListeners {
  private readonly ofAll = new Listeners<StatelessMessage>("Stateless");
  private readonly byType = new Map<string, Listeners<StatelessMessage>>();

  add(listener: (message: StatelessMessage) => void, type?: string): () => void {
    if (type === undefined) return this.ofAll.add(listener);
    const listeners = this.byType.get(type) ?? new Listeners<StatelessMessage>("Stateless");
    this.byType.set(type, listeners);
    return listeners.add(listener);
  }

  tell(message: StatelessMessage): void {
    if (typeof message.type === "string") this.byType.get(message.type)?.tell(message);
    this.ofAll.tell(message);
  }
}

export interface StatelessMessage {
  type?: unknown;
  [field: string]: unknown;
}
