import { type ReactNode, useState } from "react";
import { LargerAtPress } from "#src/ui/picture.tsx";
import { toLocalFileUrl } from "./localFileUrl.ts";

export interface LocalPictureProps {
  /** The picture's address, as `toLocalFileUrl` reads it. */
  address: string;
  alt: string;
  className: string;
  /** What shows in place of a picture that isn't there, or is none. */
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
