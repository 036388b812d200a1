import { createContext, type ReactElement, type ReactNode } from "react";
import { norvane } from "#src/bridge/host.ts";

/** Opens an address that stands in a text, where its owner opens things. */
export const LinkContext = createContext<(address: string, isOutside?: boolean) => void>(openOutside);

/** Draws something around the links of a text, such as a look at where they lead. */
export const AroundLink = createContext((link: ReactElement, _address: string): ReactNode => link);

export function openOutside(address: string): void {
  // a place in the same text, or an address that only its owner could complete
  if (!URL.canParse(address)) return;
  void norvane()?.openExternal?.(address);
}
