import type { ReactNode } from "react";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { isOpenable } from "./webAddress.ts";

export interface WebLinkProps {
  address: string;
  children: ReactNode;
  tabScopeKey: string | null;
}

/** A link that came with a tool's answer. What is no web page or resource stays plain text. */
export function WebLink({ address, children, tabScopeKey }: WebLinkProps) {
  if (!isOpenable(address)) return <span>{children}</span>;
  return (
    <a
      href={address}
      title={address}
      onClick={(event) => {
        event.preventDefault();
        void openResourceUrlInSpace(address, tabScopeKey, { external: event.ctrlKey || event.metaKey });
      }}
      // the wheel's button would open a bare window
      onAuxClick={(event) => event.preventDefault()}
      className="underline decoration-mark underline-offset-2 hover:decoration-2"
    >
      {children}
    </a>
  );
}
