import { ImageIcon } from "lucide-react";
import { type ComponentProps, createContext, use, useState } from "react";
import { API_CONFIG } from "#src/services/apiConfig.ts";
import { Button } from "./button.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { LinkContext } from "./linkContext.ts";

/**
 * A picture in a text. Loading one from elsewhere tells its server whatever the address holds, which an agent, or a
 * text that it has read, may have chosen: the person decides.
 */
export function Picture({ src, alt = "" }: ComponentProps<"img">) {
  const t = useKitTexts();
  const open = use(LinkContext);
  const [isAllowed, setAllowed] = useState(false);
  if (typeof src !== "string" || !src) return alt;
  const url = URL.parse(src);
  const name = alt || (src.split("/").at(-1) ?? src);
  if (!url)
    return (
      <Button variant="link" icon={<ImageIcon size={14} aria-hidden />} onClick={() => open(src)}>
        {name}
      </Button>
    );
  if (!isAllowed && !isOwnAddress(url))
    return (
      <Button
        size="small"
        title={src}
        icon={<ImageIcon size={14} aria-hidden />}
        onClick={() => setAllowed(true)}
      >
        <span className="truncate">{t("markdown.showPicture", { host: url.host })}</span>
      </Button>
    );
  return <LargerAtPress src={src} alt={alt} className="max-h-120 max-w-full rounded-card" />;
}

/** Whether an address is our own: nobody else hears then that it is loaded. */
export const isOwnAddress = ({ protocol, origin }: URL): boolean =>
  /^(data|blob):$/.test(protocol) || origin === URL.parse(API_CONFIG.baseURL)?.origin;

let viewPicture: ((address: string, name: string) => void) | undefined;

/** An upper room says how a picture shows as large as the window. */
export function registerPictureView(view: NonNullable<typeof viewPicture>): void {
  viewPicture = view;
}

/** Whether a picture is within a link: there a press follows that. */
export const WithinLink = createContext(false);

export interface LargerAtPressProps extends Pick<ComponentProps<"img">, "className" | "onError"> {
  src: string;
  alt: string;
  /** The address of the picture itself, where `src` holds for a while only. */
  address?: string;
}

/** A picture that may load. */
export function LargerAtPress({ src, alt, address = src, ...rest }: LargerAtPressProps) {
  const t = useKitTexts();
  const isLink = use(WithinLink);
  const picture = <img {...rest} src={src} alt={alt} loading="lazy" referrerPolicy="no-referrer" />;
  if (!viewPicture || isLink) return picture;
  return (
    <button
      type="button"
      aria-label={alt || t("markdown.viewPicture")}
      onClick={() => viewPicture?.(address, alt)}
      className="inline max-w-full cursor-zoom-in"
    >
      {picture}
    </button>
  );
}
