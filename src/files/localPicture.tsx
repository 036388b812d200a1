import { type ReactNode, useState } from "react";
import { LargerAtPress } from "#src/ui/picture.tsx";
import { toLocalFileUrl } from "./localFileUrl.ts";

export interface LocalPictureProps {
  /** As `toLocalFileUrl` reads it. */
  address: string;
  alt: string;
  className: string;
  /** In place of one that isn't there, or is no picture. */
  fallback: ReactNode;
}

/** A picture of this computer within a text. */
export function LocalPicture({ address, fallback, ...rest }: LocalPictureProps) {
  const [missing, setMissing] = useState<string>();
  if (missing === address) return fallback;
  return (
    <LargerAtPress
      {...rest}
      src={toLocalFileUrl(address)}
      address={address}
      onError={() => setMissing(address)}
    />
  );
}
