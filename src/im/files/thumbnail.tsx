import { Image } from "lucide-react";
import { useState } from "react";
import type { IMMessage } from "../model/messages.ts";
import { useAvailability } from "./availability.ts";

/** Fills its place with a picture that somebody has sent; a sign stands there until it has come. */
export function Thumbnail({ message }: { message: IMMessage }) {
  const url = useAvailability(message)?.downloadUrl;
  const [failed, setFailed] = useState<string>();
  if (!url || failed === url) return <Image size={16} aria-hidden />;
  return (
    <img
      src={url}
      alt=""
      loading="lazy"
      draggable={false}
      onError={() => setFailed(url)}
      className="size-full object-cover dark:brightness-88"
    />
  );
}
