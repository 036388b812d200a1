import { autoUpdate, flip, offset, shift, useFloating } from "@floating-ui/react-dom";
import { createPortal } from "react-dom";
import { PasswordRuleHints, PasswordStrengthIndicator } from "./passwordViews.tsx";
import { usePasswordStrength } from "./usePasswordStrength.ts";

interface PasswordCoachProps {
  password: string;
  /** The field that the password is typed into, while it has the focus. */
  field: HTMLElement | null;
}

/** Rules and strength of a new password, on a card beside its field. It takes no place in the form and no click. */
export function PasswordCoach({ password, field }: PasswordCoachProps) {
  const { strength, checking } = usePasswordStrength(password, field !== null);
  const { refs, floatingStyles } = useFloating({
    elements: { reference: field },
    open: field !== null,
    strategy: "fixed",
    placement: "right",
    whileElementsMounted: autoUpdate,
    middleware: [offset(16), flip({ fallbackPlacements: ["left", "bottom-start"] }), shift({ padding: 8 })],
  });
  if (!field) return null;
  return createPortal(
    <div
      ref={refs.setFloating}
      style={floatingStyles}
      className="pointer-events-none z-(--layer-menu) flex w-56 flex-col gap-3 rounded-card border border-line bg-raised p-3 shadow-floating"
    >
      <PasswordRuleHints password={password} />
      <PasswordStrengthIndicator strength={strength} checking={checking} />
    </div>,
    document.body,
  );
}
