/*
 * Draws one line of a storage list: name, optional description, extra content, size and an
 * optional button. The button is busy for as long as the promise returned by its action is
 * pending.
 */
import { type ReactNode, useState } from "react";
import { formatFileSize } from "#src/services/fileSize.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";

export interface StorageRowProps {
  name: string;
  description?: string | undefined;
  bytes: number;
  /** What a press on the row's button does, which waits for that. */
  action?: { label: string; run: () => unknown } | undefined;
  /** What stands before the size. */
  children?: ReactNode;
}

export function StorageRow({ name, description, bytes, action, children }: StorageRowProps) {
  const [isBusy, setIsBusy] = useState(false);
  // An action that opens a dialog returns at once, so the button is soon free again. One that
  // clears directly returns its promise and keeps it busy.
  const run = async () => {
    setIsBusy(true);
    try {
      await action?.run();
    } finally {
      // Resets the button after a failure too. The error itself passes on unhandled, so actions
      // have to catch their own.
      setIsBusy(false);
    }
  };
  return (
    <li className="flex min-h-14 items-center gap-4 px-4 py-2">
      <div className="min-w-0 flex-1">
        <div className="truncate">{name}</div>
        {description && <div className="text-sm text-muted">{description}</div>}
      </div>
      {children}
      <span className="shrink-0 text-muted tabular-nums">{formatFileSize(bytes)}</span>
      {/* the sizes stand below each other */}
      <div className="flex w-20 shrink-0 justify-end">
        {action && (
          <Button
            size="small"
            aria-label={labelled(action.label, name)}
            loading={isBusy}
            onClick={() => void run()}
          >
            {action.label}
          </Button>
        )}
      </div>
    </li>
  );
}
