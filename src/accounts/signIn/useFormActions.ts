import { type SyntheticEvent, useEffect, useRef, useState } from "react";
import { isFocusLost } from "#src/ui/focus.ts";

/** Where a person goes on after an action: the first of these that the form has. */
const NEXT_FIELDS = ["[data-first-error]", "[autocomplete=one-time-code]"];

/** Runs what the buttons of a form start, and keeps the focus on the field that is next. */
export function useFormActions() {
  const formRef = useRef<HTMLFormElement>(null);
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [runs, setRuns] = useState(0);

  // at first, and then each time that the form has drawn what an action brought
  useEffect(() => {
    const selectors = runs === 0 ? ["input"] : NEXT_FIELDS;
    const fields = selectors.map((selector) => formRef.current?.querySelector<HTMLElement>(selector));
    fields.find(Boolean)?.focus();
  }, [runs]);

  const run = async (action: () => Promise<void>) => {
    const start = document.activeElement;
    await action();
    // whoever has gone on elsewhere in the meantime stays there
    if (document.activeElement === start || isFocusLost()) setRuns((count) => count + 1);
  };
  const submit = async (event: SyntheticEvent, action: (event: SyntheticEvent) => Promise<void>) => {
    setIsSubmitting(true);
    await run(() => action(event));
    setIsSubmitting(false);
  };
  return { formRef, isSubmitting, submit, sendCode: run };
}
