import type { ReactNode } from "react";
import { Field, Input, type InputProps } from "#src/ui/input.tsx";
import { useTypedText } from "./useTypedText.ts";

export interface TextFieldProps extends Omit<InputProps, "value" | "onChange" | "size"> {
  label: string;
  value: string;
  onValueChange: (typed: string) => void;
  error?: string;
  /** Words below the field, shown until there is an error. */
  hint?: ReactNode;
  /** Whether to take the word that an input method has just composed; false drops it. */
  acceptsWord?: (typed: string) => boolean;
}

/** A labelled input. The line below is always there, so that an error moves nothing on the page. */
export function TextField({
  label,
  value,
  onValueChange,
  error,
  hint,
  acceptsWord,
  ...input
}: TextFieldProps) {
  return (
    <Field label={label} error={error} hint={hint} className="[&>[aria-live]]:min-h-4.5">
      <Input
        size="large"
        spellCheck={false}
        autoCapitalize="none"
        data-first-error={error ? "" : undefined}
        {...input}
        {...useTypedText(value, onValueChange, acceptsWord)}
      />
    </Field>
  );
}
