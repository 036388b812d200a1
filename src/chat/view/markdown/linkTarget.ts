import { createContext } from "react";

/** Opens an address that stands in the text, where the text's conversation opens things. */
export const LinkTarget = createContext<(address: string, isOutside?: boolean) => void>(() => undefined);
