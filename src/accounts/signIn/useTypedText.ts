import { type ChangeEvent, type CompositionEvent, useState } from "react";

/**
 * The properties of an input whose text is filtered. A word that an input method still composes passes untouched:
 * filtered half-way, it would be torn apart.
 */
export function useTypedText(
  value: string,
  onValueChange: (typed: string) => void,
  acceptsWord?: (typed: string) => boolean,
) {
  const [composed, setComposed] = useState<string>();
  return {
    value: composed ?? value,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      if ((nativeEvent as InputEvent).isComposing) setComposed(target.value);
      else onValueChange(target.value);
    },
    onCompositionEnd({ currentTarget }: CompositionEvent<HTMLInputElement>) {
      setComposed(undefined);
      if (acceptsWord?.(currentTarget.value) !== false) onValueChange(currentTarget.value);
    },
  };
}
