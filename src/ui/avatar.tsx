import { useState } from "react";
import { API_CONFIG } from "#src/services/apiConfig.ts";
import { cx } from "./className.ts";
import { stableHash } from "./colors.ts";

export interface UserAvatarProps {
  name: string;
  avatarUrl?: string | null;
  /** Decides the colour, so that it stays when the name changes: an id, for example. By default the name. */
  seed?: string;
  /** The picture's size in pixels. */
  size?: number;
  /** Whether the name stands beside the picture: a screen reader would say it twice. */
  decorative?: boolean;
  className?: string;
}

/** A person's picture, or the initials on a colour of their own. */
export function UserAvatar({
  name,
  avatarUrl,
  seed,
  size = 24,
  decorative = false,
  className,
}: UserAvatarProps) {
  const [failedUrl, setFailedUrl] = useState<string>();
  const url = resolvePublicAvatarUrl(avatarUrl);
  const showsPicture = url !== undefined && url !== failedUrl;
  return (
    <span
      title={decorative ? undefined : name}
      aria-hidden={decorative || undefined}
      style={{
        width: size,
        height: size,
        backgroundColor: showsPicture ? undefined : colorFromSeed(seed || name),
      }}
      className={cx(
        "inline-flex shrink-0 items-center justify-center overflow-hidden rounded-full font-semibold text-white select-none",
        showsPicture && "bg-sunken",
        textSize(size),
        className,
      )}
    >
      {showsPicture ? (
        <img
          src={url}
          alt={decorative ? "" : name}
          draggable={false}
          className="size-full object-cover"
          onError={() => setFailedUrl(url)}
        />
      ) : (
        <>
          <span aria-hidden>
            {size < TWO_LETTERS_PX ? firstCharacter(initialsOf(name)) : initialsOf(name)}
          </span>
          {!decorative && <span className="sr-only">{name}</span>}
        </>
      )}
    </span>
  );
}

/** From which size on two wide letters fit into a picture, also into a square with round corners. */
const TWO_LETTERS_PX = 24;

export interface MemberAvatarProps {
  user: { id?: string; name: string; avatarUrl?: string | null };
  size?: keyof typeof MEMBER_SIZES;
  decorative?: boolean;
  className?: string;
}

/** The avatar of a member, from the record that lists and cells have of them. */
export function MemberAvatar({ user, size = "md", ...rest }: MemberAvatarProps) {
  const { id, name, avatarUrl } = user;
  return <UserAvatar name={name} avatarUrl={avatarUrl} seed={id} size={MEMBER_SIZES[size]} {...rest} />;
}

const MEMBER_SIZES = { sm: 20, md: 24, lg: 32 };

/** The address to load a stored avatar from: whole addresses as they are, paths from the backend's server. */
export function resolvePublicAvatarUrl(stored: string | null | undefined): string | undefined {
  const address = stored?.trim();
  if (!address) return undefined;
  const url = URL.parse(address, API_CONFIG.baseURL);
  return url && PICTURE_PROTOCOLS.has(url.protocol) ? url.href : undefined;
}

const PICTURE_PROTOCOLS = new Set(["https:", "http:", "data:", "blob:", "norvane-file:"]);

/** First and last word of a name in letters; the first character of any other. */
export function initialsOf(name: string): string {
  const words = name.trim().split(/\s+/);
  const first = firstCharacter(words[0] ?? "");
  const last = words.length > 1 ? firstCharacter(words.at(-1)!) : "";
  const isLetters = /^[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}]/u;
  return (isLetters.test(first) && isLetters.test(last) ? first + last : first).toUpperCase();
}

/** The first character as a person sees it: an emoji of several parts, a letter with its marks. */
function firstCharacter(text: string): string {
  // of most names: the first segmenter of a window costs it some 50 ms
  const plain = /^[a-z\p{Script=Han}](?=$|[a-z\p{Script=Han}])/iu.exec(text);
  if (plain) return plain[0];
  return new Intl.Segmenter().segment(text)[Symbol.iterator]().next().value?.segment ?? "";
}

/** Colours of people without a picture, dark enough for white letters in both themes. */
const COLORS = [
  "#b4522d",
  "#8a6512",
  "#5d7420",
  "#2f7a4d",
  "#1f7775",
  "#2b70a3",
  "#4a62b8",
  "#7454b0",
  "#9a4a94",
  "#b0446a",
];

/** The colour that stands for a person, wherever their name can't. */
export function colorFromSeed(seed: string): string {
  return COLORS[stableHash(seed) % COLORS.length]!;
}

function textSize(size: number): string {
  if (size <= 28) return "text-2xs";
  if (size <= 32) return "text-sm";
  if (size <= 40) return "text-base";
  if (size <= 56) return "text-lg";
  return size <= 72 ? "text-xl" : "text-2xl";
}
