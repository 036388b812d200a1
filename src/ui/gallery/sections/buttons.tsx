/*
 * Shows text buttons and icon buttons side by side for comparison by eye. Nothing here holds state
 * or handles a click, so looks such as pressed and loading are fixed by their props.
 */
import { Pencil, Plus, Star, Trash2 } from "lucide-react";
import { Button, IconButton } from "../../button.tsx";
import { Example } from "../example.tsx";

export const title = "Buttons";

/**
 * The const assertion keeps the literal types, which lets each entry be passed as a variant; a
 * plain string[] would lose them.
 */
const VARIANTS = ["primary", "secondary", "ghost", "quiet", "danger", "link"] as const;

/**
 * Each variant gets the same six buttons, so six variants make 36, and a new entry in VARIANTS
 * adds a full row. The last example puts one long word into a box of fixed width, where the
 * truncate class on the inner span has to cut it.
 */
export default function Buttons() {
  return (
    <>
      {VARIANTS.map((variant) => (
        <Example key={variant} name={variant}>
          <Button variant={variant}>Änderungen speichern</Button>
          <Button variant={variant} icon={<Plus size={14} />}>
            新建
          </Button>
          <Button variant={variant} size="small">
            Small
          </Button>
          <Button variant={variant} size="large">
            Large
          </Button>
          <Button variant={variant} disabled>
            Disabled
          </Button>
          <Button variant={variant} loading>
            Loading
          </Button>
        </Example>
      ))}
      <Example name="Icon buttons">
        <IconButton label="Edit" shortcut="⌘E">
          <Pencil size={14} />
        </IconButton>
        <IconButton label="Favourite" pressed>
          <Star size={14} />
        </IconButton>
        <IconButton label="Delete" variant="secondary">
          <Trash2 size={14} />
        </IconButton>
        <IconButton label="Add" variant="primary">
          <Plus size={14} />
        </IconButton>
        <IconButton label="Small" size="small">
          <Plus size={12} />
        </IconButton>
        <IconButton label="Disabled" disabled>
          <Trash2 size={14} />
        </IconButton>
        <IconButton label="Loading" loading>
          <Trash2 size={14} />
        </IconButton>
      </Example>
      <Example name="Too long for its place">
        <div className="w-40">
          <Button>
            <span className="truncate">Donaudampfschifffahrtsgesellschaft</span>
          </Button>
        </div>
      </Example>
    </>
  );
}
