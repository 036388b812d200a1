import type { ReactElement, ReactNode } from "react";
import { createLogger } from "#src/services/log.ts";

/** The page's list of passing messages, with the timers that end them and the listeners that draw them. */

export type MessageType = "info" | "success" | "error" | "warning" | "loading";

interface MessageActionDescriptor {
  label: string;
  onClick: () => void;
  /** What a screen reader says instead of the label. */
  altText?: string;
}

export interface MessageItem {
  key: string;
  type: string;
  /** The heading line. */
  content?: ReactNode;
  /** The second line. */
  description?: ReactNode;
  /** How long the message stays, in milliseconds; 0 keeps it. */
  duration: number;
  action?: MessageActionDescriptor | ReactElement;
  /** Whether the message is open; false while it closes: it then stays in the list for its closing animation. */
  open: boolean;
}

export type MessageOptions = Partial<Omit<MessageItem, "open">>;
export type MessageListener = (items: readonly MessageItem[]) => void;

/** More than this many cards hide the page instead of informing about it. */
const CAPACITY = 5;

/** How long a closed message stays in the page: its animation takes that time. */
const REMOVAL_DELAY_MS = 200;

/** Long enough to read, and longer for what a person may have to act on. */
const DEFAULT_DURATIONS_MS: Record<string, number> = {
  info: 4_000,
  success: 3_000,
  warning: 6_000,
  error: 8_000,
  loading: 0,
};
/** The shortest time for a message with a button: nobody finds the way to "Undo" in less. */
const SHORTEST_WITH_ACTION_MS = 8_000;

/** Browsers run a timer at once whose delay is greater than this. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

const log = createLogger("Messages");

type Timers = Map<string, ReturnType<typeof setTimeout>>;

export class MessageController {
  private items: readonly MessageItem[] = [];
  private readonly listeners = new Set<MessageListener>();
  private readonly dismissTimers: Timers = new Map();
  private readonly removeTimers: Timers = new Map();

  /** Calls the listener at once and after every change; returns the function that ends it. */
  subscribe = (listener: MessageListener): (() => void) => {
    this.listeners.add(listener);
    this.tell(listener);
    return () => void this.listeners.delete(listener);
  };

  getItems = (): readonly MessageItem[] => this.items;

  getVisibleItems(): MessageItem[] {
    return this.items.filter((item) => item.open);
  }

  /** Shows a message; one that is shown under the same key gives it its place. */
  open(options: MessageOptions): MessageItem {
    const type = options.type ?? "info";
    const item: MessageItem = {
      key: options.key?.trim() ? options.key : freshKey(),
      type,
      content: options.content,
      description: options.description,
      duration: resolveDuration(type, options),
      action: options.action,
      open: true,
    };
    const shown = this.find(item.key);
    this.items = shown
      ? this.items.map((other) => (other === shown ? item : other))
      : [item, ...this.items.filter((other) => other.key !== item.key)].slice(0, CAPACITY);
    this.scheduleClose(item);
    this.tellAll();
    return item;
  }

  /** Changes a shown message; nothing happens to one that is gone or closing. */
  update(options: MessageOptions & { key: string }): MessageItem | undefined {
    const shown = this.find(options.key);
    if (!shown) return undefined;
    const type = options.type ?? shown.type;
    const item: MessageItem = {
      ...shown,
      ...options,
      type,
      duration: durationAfter(shown, type, options),
      open: true,
    };
    this.items = this.items.map((other) => (other === shown ? item : other));
    this.scheduleClose(item);
    this.tellAll();
    return item;
  }

  /** Closes the message with this key, or without one every message. */
  destroy(key?: string): void {
    const closing = this.items.filter((item) => item.open && (key === undefined || item.key === key));
    if (closing.length === 0) return;
    for (const item of closing) {
      forget(this.dismissTimers, item.key);
      this.scheduleRemoval(item.key);
    }
    this.items = this.items.map((item) => (closing.includes(item) ? { ...item, open: false } : item));
    this.tellAll();
  }

  reset(): void {
    for (const timers of [this.dismissTimers, this.removeTimers])
      for (const key of timers.keys()) forget(timers, key);
    this.items = [];
    this.tellAll();
  }

  private find(key: string): MessageItem | undefined {
    return this.items.find((item) => item.open && item.key === key);
  }

  private scheduleClose({ key, duration }: MessageItem): void {
    forget(this.dismissTimers, key);
    if (isPersistent(duration)) return;
    const close = () => {
      this.dismissTimers.delete(key);
      this.destroy(key);
    };
    this.dismissTimers.set(key, setTimeout(close, duration));
  }

  private scheduleRemoval(key: string): void {
    if (this.removeTimers.has(key)) return;
    const remove = () => {
      this.removeTimers.delete(key);
      // opened again under the same key in the meantime, the message stays
      this.items = this.items.filter((item) => item.open || item.key !== key);
      this.tellAll();
    };
    this.removeTimers.set(key, setTimeout(remove, REMOVAL_DELAY_MS));
  }

  private tellAll(): void {
    for (const listener of this.listeners) this.tell(listener);
  }

  /** A listener that fails must not fail whoever shows a message. */
  private tell(listener: MessageListener): void {
    try {
      listener(this.items);
    } catch (error) {
      log.error("A listener failed:", error);
    }
  }
}

const pageController = new MessageController();

export function getMessageController(): MessageController {
  return pageController;
}

function durationAfter(shown: MessageItem, type: string, options: MessageOptions): number {
  if (options.duration === undefined && type === shown.type) return shown.duration;
  return resolveDuration(type, { action: shown.action, ...options });
}

function resolveDuration(type: string, { duration, action }: MessageOptions): number {
  if (duration !== undefined && !Number.isNaN(duration)) return duration;
  const usual = DEFAULT_DURATIONS_MS[type] ?? DEFAULT_DURATIONS_MS.info!;
  return action && usual > 0 ? Math.max(usual, SHORTEST_WITH_ACTION_MS) : usual;
}

function isPersistent(duration: number): boolean {
  return duration <= 0 || duration > LONGEST_TIMER_MS;
}

function forget(timers: Timers, key: string): void {
  clearTimeout(timers.get(key));
  timers.delete(key);
}

let keysMade = 0;

function freshKey(): string {
  return `message-${++keysMade}`;
}
