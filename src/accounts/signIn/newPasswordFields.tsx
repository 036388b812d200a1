/*
 * Puts the field for a new password, its coach card and the field for the repetition together.
 * Focus in the first field gives the card an element to stand beside; losing it takes the card
 * away.
 */
import { type FocusEvent, useState } from "react";
import { PasswordCoach } from "./passwordCoach.tsx";
import { PasswordField, type PasswordFieldProps } from "./passwordField.tsx";

interface NewPasswordFieldsProps {
  password: PasswordFieldProps;
  confirmation: PasswordFieldProps;
}

/** A password being chosen: typed twice, with advice beside it. */
export function NewPasswordFields({ password, confirmation }: NewPasswordFieldsProps) {
  // State and not a ref, since the coach must render again when it changes. Focus on something
  // other than an input, such as the button in the field, gives null.
  const [focused, setFocused] = useState<HTMLElement | null>(null);
  return (
    <>
      <div
        onFocus={({ target }: FocusEvent<HTMLElement>) =>
          setFocused(target instanceof HTMLInputElement ? target.parentElement : null)
        }
        onBlur={() => setFocused(null)}
      >
        <PasswordField {...password} isNew />
      </div>
      <PasswordCoach password={password.value} field={focused} />
      <PasswordField {...confirmation} isNew />
    </>
  );
}
