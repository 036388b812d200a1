import { type ReactNode, useState } from "react";
import { ConfirmDialog } from "./confirmDialog.tsx";
import { Field, Input } from "./input.tsx";

interface NameConfirmDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The name that has to be typed before anything happens. */
  name: string;
  title: string;
  description?: ReactNode;
  /** What happens then, point by point. */
  items: readonly string[];
  inputLabel: string;
  confirmText: string;
  /** Does it, once the name was typed. The dialog stays when it fails. */
  onConfirm: () => unknown;
}

/** Asks before something goes that others work with, or that is hard to get back. */
export function NameConfirmDialog({
  open,
  onOpenChange,
  name,
  items,
  inputLabel,
  ...rest
}: NameConfirmDialogProps) {
  const [typed, setTyped] = useState("");
  const changeOpen = (isOpen: boolean) => {
    setTyped("");
    onOpenChange(isOpen);
  };
  return (
    <ConfirmDialog
      {...rest}
      open={open}
      onOpenChange={changeOpen}
      variant="destructive"
      canConfirm={asTyped(typed) === asTyped(name)}
    >
      <ul className="flex list-disc flex-col gap-1 pl-5 text-muted">
        {items.map((item) => (
          <li key={item}>{item}</li>
        ))}
      </ul>
      <Field label={inputLabel}>
        <Input value={typed} placeholder={name} onChange={({ target }) => setTyped(target.value)} />
      </Field>
    </ConfirmDialog>
  );
}

/** Keyboards have neither curly apostrophes nor blanks that don't break; names from elsewhere do. */
const asTyped = (text: string) => text.normalize().replaceAll("’", "'").replaceAll(/\s+/g, " ").trim();
