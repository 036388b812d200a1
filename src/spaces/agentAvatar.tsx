import {
  BookOpenCheck,
  Bot,
  BriefcaseBusiness,
  ChartColumn,
  CodeXml,
  Globe,
  GraduationCap,
  type LucideIcon,
  MessagesSquare,
  Palette,
  PenLine,
  Presentation,
  ReceiptText,
} from "lucide-react";
import { cx } from "#src/ui/className.ts";

/** The signs that agents can have, by the name under which their record keeps it. */
export const AGENT_SIGNS = {
  "general-assistant": Bot,
  "code-engineer": CodeXml,
  "doc-writer": PenLine,
  "data-analyst": ChartColumn,
  "web-researcher": Globe,
  "slide-designer": Presentation,
  "office-secretary": BriefcaseBusiness,
  bookkeeper: ReceiptText,
  proofreader: BookOpenCheck,
  host: MessagesSquare,
  designer: Palette,
  teacher: GraduationCap,
} satisfies Record<string, LucideIcon>;

export type AgentSign = keyof typeof AGENT_SIGNS;

const PRESET = "preset:";

export const avatarOfSign = (sign: AgentSign) => `${PRESET}${sign}`;

/** A sign that this window doesn't know, as one of a later version, shows as the usual one. */
export function signOf(avatar: string | undefined): AgentSign {
  const sign = avatar?.startsWith(PRESET) ? avatar.slice(PRESET.length) : "";
  return Object.hasOwn(AGENT_SIGNS, sign) ? (sign as AgentSign) : "general-assistant";
}

/** An agent's own picture. Its name stands beside it. */
export function AgentAvatar({
  avatar,
  size = 32,
  className,
}: {
  avatar: string | undefined;
  /** The picture's size in pixels. */
  size?: number;
  className?: string;
}) {
  const Sign = AGENT_SIGNS[signOf(avatar)];
  return (
    <span
      aria-hidden
      style={{ width: size, height: size }}
      className={cx(
        "flex shrink-0 items-center justify-center rounded-full bg-primary/18 text-primary",
        className,
      )}
    >
      <Sign size={Math.round(size * 0.6)} strokeWidth={size > 24 ? 1.6 : 2} />
    </span>
  );
}
