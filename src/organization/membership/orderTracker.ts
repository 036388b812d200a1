import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { OrderStatus } from "#protocol/api/payment.ts";

export interface PaymentOrderTrackerOptions {
  /** The number of the order; nothing is asked while it is missing. */
  orderNo: string | undefined;
  /** When the order can't be paid any more. */
  expiredAt?: string;
  queryOrder: (orderNo: string) => Promise<{ status: OrderStatus }>;
  /** Called once, as soon as the server says how the order ended. */
  onTerminal: (status: OrderStatus) => void;
  /** Milliseconds between an answer and the next question. */
  pollInterval?: number;
  maxAttempts?: number;
  /** How many errors in a row end the questions. */
  maxConsecutiveErrors?: number;
}

export interface OrderTracking {
  status: OrderStatus;
  /** Why nobody asks any more, though the order hasn't ended. */
  stoppedBy: "timeout" | "failures" | null;
  error: unknown;
  /** Whole seconds until the order ends. */
  secondsLeft: number | null;
}

const AT_FIRST: OrderTracking = { status: "paying", stoppedBy: null, error: null, secondsLeft: null };

/** Follows an order that is paid outside of Norvane until it ends. */
export function usePaymentOrderTracker(options: PaymentOrderTrackerOptions) {
  const [tracking, setTracking] = useState(AT_FIRST);
  const tracker = useRef<ReturnType<typeof trackOrder>>(undefined);
  const { orderNo, expiredAt } = options;
  const queryOrder = useEffectEvent(options.queryOrder);
  const onTerminal = useEffectEvent(options.onTerminal);
  const { pollInterval, maxAttempts, maxConsecutiveErrors } = options;
  useEffect(() => {
    if (!orderNo) return undefined;
    const limits = { pollInterval, maxAttempts, maxConsecutiveErrors };
    const started = trackOrder({
      ...limits,
      orderNo,
      ...(expiredAt && { expiredAt }),
      queryOrder: (no) => queryOrder(no),
      onTerminal: (status) => onTerminal(status),
      onChange: (change) => setTracking((before) => ({ ...before, ...change })),
    });
    tracker.current = started;
    return () => {
      started.end();
      // nobody would end it a second time
      tracker.current = undefined;
    };
  }, [orderNo, expiredAt, pollInterval, maxAttempts, maxConsecutiveErrors]);
  return { ...tracking, restartPolling: () => tracker.current?.restart() };
}

type Limits = {
  [Name in "pollInterval" | "maxAttempts" | "maxConsecutiveErrors"]?: number | undefined;
};

interface TrackedOrder extends Omit<PaymentOrderTrackerOptions, "orderNo" | keyof Limits>, Limits {
  orderNo: string;
  onChange: (change: Partial<OrderTracking>) => void;
}

/** Begins at once. An answer that belongs to an earlier start, or comes after the end, changes nothing. */
export function trackOrder({
  orderNo,
  expiredAt,
  queryOrder,
  onTerminal,
  onChange,
  pollInterval = 3_000,
  maxAttempts = 120,
  maxConsecutiveErrors = 3,
}: TrackedOrder) {
  /** Stands for the latest start; each has its own. */
  let current = {};
  let wait: ReturnType<typeof setTimeout> | undefined;
  let clock: ReturnType<typeof setInterval> | undefined;

  const end = () => {
    current = {};
    clearTimeout(wait);
    clearInterval(clock);
  };

  const start = () => {
    end();
    let run = current;
    let [attempts, errors] = [0, 0];
    onChange(AT_FIRST);

    const isOver = (status: OrderStatus) => {
      onChange({ status });
      if (status === "paying") return false;
      end();
      onTerminal(status);
      return true;
    };
    const ask = async () => {
      attempts += 1;
      if (attempts > maxAttempts) return onChange({ stoppedBy: "timeout" });
      try {
        const { status } = await queryOrder(orderNo);
        if (run !== current || isOver(status)) return;
        errors = 0;
      } catch (error) {
        if (run !== current) return;
        errors += 1;
        if (errors >= maxConsecutiveErrors) return onChange({ stoppedBy: "failures", error });
      }
      wait = setTimeout(() => void ask(), pollInterval);
    };
    /** Asks once more, as somebody may have paid in the last second, and the server hears of it a moment later. */
    const askOnceMore = async () => {
      const answer = await queryOrder(orderNo).catch(() => undefined);
      if (run !== current) return;
      if (!answer || answer.status === "paying") onChange({ status: "expired" });
      else isOver(answer.status);
    };
    const tick = () => {
      if (!expiredAt) return;
      const left = Date.parse(expiredAt) - Date.now();
      onChange({ secondsLeft: Math.max(0, Math.floor(left / 1_000)) });
      if (left > 0) return;
      end();
      run = current;
      wait = setTimeout(() => void askOnceMore(), pollInterval);
    };
    clock = setInterval(tick, 1_000);
    void ask();
    tick();
  };

  start();
  return { restart: start, end };
}
