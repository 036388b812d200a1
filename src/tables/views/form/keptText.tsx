import { useEffect, useEffectEvent, useState } from "react";
import { BareTextarea } from "#src/ui/input.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { cx } from "#src/ui/className.ts";

interface KeptTextProps {
  label: string;
  value: string;
  placeholder: string;
  /** In a pause of the typing, and when the person leaves. */
  onSave: (text: string) => void;
  isLine?: boolean;
  className?: string;
}

const PAUSE_MS = 800;

/** A text of the form that is written where it stands. */
export function KeptText({ label, value, placeholder, onSave, isLine = false, className }: KeptTextProps) {
  /** Null while nothing is unsaved: what others write shows then. */
  const [typed, setTyped] = useState<string | null>(null);
  const save = () => {
    if (typed !== null && typed !== value) onSave(typed);
    setTyped(null);
  };
  const saveLater = useEffectEvent(save);
  useEffect(() => {
    if (typed === null) return undefined;
    const timer = setTimeout(() => saveLater(), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed]);
  // the view may close in the middle of a word
  useEffect(() => () => saveLater(), []);
  return (
    <BareTextarea
      rows={1}
      aria-label={label}
      placeholder={placeholder}
      value={typed ?? value}
      onChange={({ target }) => setTyped(isLine ? target.value.replaceAll("\n", " ") : target.value)}
      onBlur={save}
      onKeyDown={(event) => {
        if (isLine && typedKey(event) === "Enter") event.currentTarget.blur();
      }}
      className={cx(
        "-mx-2 block w-[calc(100%+16px)] resize-none rounded-control border border-transparent bg-transparent px-2 py-1 [field-sizing:content] placeholder:text-faint hover:border-line-strong focus:border-ring focus:outline-none",
        className,
      )}
    />
  );
}
