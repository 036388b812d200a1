import { useEffect, useEffectEvent, useRef, useState } from "react";
import { BareTextarea } from "#src/ui/input.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { cx } from "#src/ui/className.ts";

/** What became of a text that was to be saved; one that nobody answered for is worth another try. */
export type SaveOutcome = "saved" | "refused" | "unanswered";

interface KeptTextProps {
  label: string;
  value: string;
  placeholder: string;
  /** Saves the text in a pause of the typing, and when the person leaves. */
  onSave: (text: string) => Promise<SaveOutcome>;
  /** Changes the text once the person has left it. Half an address is none, and waits until then. */
  finish?: (typed: string) => string;
  isLine?: boolean;
  className?: string;
}

const PAUSE_MS = 800;
const RETRY_MS = 5_000;
const asTyped = (text: string) => text;

/** A text of the form that is written where it stands: as long as the person is in it, it is what they typed. */
export function KeptText({
  label,
  value,
  placeholder,
  onSave,
  finish = asTyped,
  isLine = false,
  className,
}: KeptTextProps) {
  /** What the person types; null while nothing is unsaved: what others write shows then. */
  const [typed, setTyped] = useState<string | null>(null);
  const [failures, setFailures] = useState(0);
  const isInside = useRef(false);
  /** The text that the form has. Others may have written since. */
  const saved = useRef(value);

  const save = async () => {
    if (typed === null) return;
    const text = finish(typed);
    if (isInside.current && text.trim() !== typed.trim()) return;
    if (text !== saved.current) {
      const outcome = await onSave(text);
      setFailures((count) => (outcome === "unanswered" ? count + 1 : 0));
      if (outcome !== "saved") return;
      saved.current = text;
    }
    if (!isInside.current) setTyped((now) => (now === typed ? null : now));
  };
  const saveLater = useEffectEvent(save);
  useEffect(() => {
    if (typed === null) return undefined;
    const timer = setTimeout(() => void saveLater(), failures > 0 ? RETRY_MS : PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed, failures]);
  // the view may close in the middle of a word
  const saveAtEnd = useEffectEvent(() => {
    isInside.current = false;
    void save();
  });
  useEffect(() => () => saveAtEnd(), []);
  return (
    <BareTextarea
      rows={1}
      aria-label={label}
      placeholder={placeholder}
      value={typed ?? value}
      onChange={({ target }) => {
        if (typed === null) saved.current = value;
        setTyped(isLine ? target.value.replaceAll("\n", " ") : target.value);
      }}
      onFocus={() => (isInside.current = true)}
      onBlur={() => {
        isInside.current = false;
        void save();
      }}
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
