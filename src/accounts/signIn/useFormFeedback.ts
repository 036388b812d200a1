import { useState } from "react";
import type { TextKey } from "#src/locales/textKey.ts";
import {
  type FormMessage,
  resolveFormMessage,
  resolveFormMessages,
  type Translate,
} from "../accountForms.ts";

/** The text for a failed request; `fallbackKey` names the one to show when the failure says nothing better. */
export type ExtractError = (error: unknown, fallbackKey: TextKey) => string;

type FieldMessages<Field extends string> = Partial<Record<Field, FormMessage>>;

/** What a form says about its fields. Kept as messages, so that a shown one follows a change of language. */
export function useFormFeedback<Field extends string>(translate: Translate) {
  const [errors, setErrors] = useState<FieldMessages<Field>>({});
  const [success, setSuccess] = useState<FormMessage | null>(null);
  const fieldErrors: Partial<Record<Field, string>> = resolveFormMessages<Field>(errors, translate);
  return {
    fieldErrors,
    /** The first error, in the order in which the fields were checked. */
    firstFieldError: Object.values<string | undefined>(fieldErrors).find(Boolean) ?? "",
    successMessage: resolveFormMessage(success, translate),

    /** Replaces all errors; true when there is none. */
    showErrors(found: FieldMessages<Field>): boolean {
      setErrors(found);
      return !Object.values(found).some(Boolean);
    },
    showError: (field: Field, message: FormMessage | undefined) =>
      setErrors((current) => ({ ...current, [field]: message })),
    showSuccess: setSuccess,
    clear() {
      setErrors({});
      setSuccess(null);
    },
  };
}
