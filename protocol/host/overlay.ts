import type { Unsubscribe } from "./envelope.ts";

/** Messages that the main window pushes to the overlay window. */
export type OverlayMessage =
  | ({ type: "toast" } & OverlayToast)
  | ({ type: "toast-control"; action: "destroy-all" | "destroy" | "update"; id?: string } & Omit<
      OverlayToast,
      "id" | "action"
    >)
  | ({ type: "confirm"; requestId: string } & ConfirmOptions)
  /** Answers a question that nobody needs to be asked any more. */
  | { type: "confirm-settled"; requestId: string; confirmed: boolean };

export interface OverlayToast {
  id?: string;
  variant?: "default" | "success" | "warning" | "info" | "destructive";
  title?: string;
  description?: string;
  /** How long the toast stays, in milliseconds; 0 keeps it until it is closed. */
  duration?: number;
  action?: { label: string; onClick(): void };
}

export interface ConfirmOptions {
  title?: string;
  description?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  destructive?: boolean;
}

export interface ConfirmResult {
  type: "confirm-result";
  requestId: string;
  confirmed: boolean;
}

export interface OverlayOperations {
  /** Sends a message to the overlay. What comes before that is ready waits for it. */
  push(message: OverlayMessage): Promise<void>;
  onConfirmResult(listener: (result: ConfirmResult) => void): Unsubscribe;
  /** Resolves once the overlay listens, or is overdue. */
  whenReady(): Promise<void>;
  /** Hears what the main window sends; for the overlay window only. */
  subscribePush(listener: (message: OverlayMessage) => void): Unsubscribe;
  notifyReady(): Promise<void>;
  sendConfirmResult(result: ConfirmResult): Promise<void>;
}
