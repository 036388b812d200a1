import { createContext, type ReactNode, use, useId } from "react";
import { cx } from "./className.ts";

interface FieldWiring {
  id: string;
  describedBy: string | undefined;
  invalid: boolean;
  required: boolean;
}

const FieldContext = createContext<FieldWiring | null>(null);

export interface FieldProps {
  label: ReactNode;
  /** What is asked for, between label and control; an error doesn't take its place. */
  description?: ReactNode;
  /** Words below the field, shown until there is an error. */
  hint?: ReactNode;
  error?: ReactNode;
  required?: boolean;
  /** What stands at the end of the label's line: a link, a counter. */
  aside?: ReactNode;
  className?: string;
  /** The field's one control; it takes its name, description and state from here. */
  children: ReactNode;
}

/** A control with its label, and the hint or error that belongs to it. */
export function Field(props: FieldProps) {
  const { label, description, hint, error, required = false, aside, className, children } = props;
  const id = useId();
  const note = error || hint;
  const noteId = `${id}-note`;
  const descriptionId = `${id}-description`;
  const describedBy = [description && descriptionId, note && noteId].filter(Boolean).join(" ") || undefined;
  const wiring = { id, describedBy, invalid: Boolean(error), required };
  return (
    <div className={cx("flex min-w-0 flex-col gap-1", className)}>
      <div className="flex items-baseline justify-between gap-2">
        <label id={`${id}-label`} htmlFor={id} className="text-sm font-semibold">
          {label}
          {required && (
            <span aria-hidden className="ml-0.5 text-danger">
              *
            </span>
          )}
        </label>
        {aside && <div className="text-sm text-muted">{aside}</div>}
      </div>
      {description && (
        <div id={descriptionId} className="pb-1 text-sm text-muted">
          {description}
        </div>
      )}
      <FieldContext value={wiring}>{children}</FieldContext>
      <div id={noteId} className={cx("text-sm", error ? "text-danger" : "text-muted")}>
        {/* The live region stands before the error does, or screen readers would miss the first one. */}
        <div aria-live="polite">{error}</div>
        {/* A hint is no news: it is said together with its control. */}
        {!error && hint}
      </div>
    </div>
  );
}

/** Around a control in the middle of a text, which has no room for a label or for what is wrong. */
export function InlineField({ invalid, children }: { invalid: boolean; children: ReactNode }) {
  const id = useId();
  return (
    <FieldContext value={{ id, describedBy: undefined, invalid, required: false }}>{children}</FieldContext>
  );
}

interface ControlProps {
  id?: string;
  required?: boolean;
  "aria-describedby"?: string;
  "aria-invalid"?: boolean | "true" | "false" | "grammar" | "spelling";
  "aria-label"?: string;
}

/** Around what opens from a control: the controls in there are not those of its field. */
export function OutsideField({ children }: { children: ReactNode }) {
  return <FieldContext value={null}>{children}</FieldContext>;
}

/** What a control inside a `Field` says of itself; its own properties win. */
export function useFieldControl(own: ControlProps, invalid?: boolean): ControlProps {
  const field = use(FieldContext);
  return {
    id: own.id ?? field?.id,
    required: own.required ?? (field?.required || undefined),
    "aria-describedby": own["aria-describedby"] ?? field?.describedBy,
    "aria-invalid": own["aria-invalid"] ?? ((invalid ?? field?.invalid) || undefined),
  };
}

/** The id of the label that names a control that is a group. */
export function useFieldLabelId(): string | undefined {
  const field = use(FieldContext);
  return field ? `${field.id}-label` : undefined;
}
