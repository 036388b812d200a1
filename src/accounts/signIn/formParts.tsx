import { CircleAlert } from "lucide-react";
import type { ReactNode } from "react";

/** The reserved line under each field parts it from the next one. */
export const FORM = "flex flex-col gap-2 [&>button]:my-1";

/** What went wrong with the form as a whole, in one line. */
export function InlineError({ children }: { children: ReactNode }) {
  if (!children) return null;
  return (
    <p role="alert" className="flex gap-1.5 text-sm text-danger">
      <CircleAlert size={14} aria-hidden className="mt-0.5 shrink-0" />
      {children}
    </p>
  );
}

/** The way to another form, within a line of text. */
export function FormLink({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="rounded-control whitespace-nowrap underline decoration-mark underline-offset-2 hover:decoration-2"
    >
      {children}
    </button>
  );
}
