interface CardNameProps {
  onOpen: (() => void) | undefined;
  children: string;
}

/** The name of a card that opens: a press anywhere on the card counts, but on what is `relative` there, too. */
export const CardName = ({ onOpen, children }: CardNameProps) => (
  <button
    type="button"
    onClick={onOpen}
    className="block max-w-full min-w-0 truncate text-left font-semibold outline-none after:absolute after:inset-0 focus-visible:after:rounded-card focus-visible:after:outline-2 focus-visible:after:outline-ring"
  >
    {children}
  </button>
);
