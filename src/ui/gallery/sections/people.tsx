/*
 * Shows avatars across names, sizes and picture sources. The names cover several scripts, an emoji
 * and a lower-case word, and the broken picture shows what is left when an image can't load.
 */
import { UserAvatar } from "../../avatar.tsx";
import { Example } from "../example.tsx";

export const title = "People";

/**
 * Used as React keys too, so each name may stand here once.
 */
const NAMES = ["Ada Lovelace", "王小明", "Jörg Überschär-Müller", "이서연", "norvane", "🦊 fox"];

export default function People() {
  return (
    <>
      <Example name="Colours and initials">
        {NAMES.map((name) => (
          <UserAvatar key={name} name={name} size={32} />
        ))}
      </Example>
      <Example name="Sizes">
        {[20, 24, 32, 48, 64, 88].map((size) => (
          <UserAvatar key={size} name="Ada Lovelace" seed="7" size={size} />
        ))}
      </Example>
      <Example name="Picture, broken picture, square">
        <UserAvatar name="Ada Lovelace" avatarUrl={PICTURE} size={48} />
        <UserAvatar name="Ada Lovelace" avatarUrl="data:image/png;base64,none" size={48} />
        <UserAvatar name="Norvane" size={48} className="rounded-card" />
      </Example>
    </>
  );
}

/**
 * Encoding is needed because a bare `#`, as in the fill colours, would start the fragment and cut
 * the data URL short. Being declared below the component is fine: it is read only at rendering,
 * after the module has run.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48"><rect width="48" height="48" fill="#7db4c9"/><circle cx="24" cy="20" r="9" fill="#fff"/><path d="M6 48a18 18 0 0 1 36 0" fill="#fff"/></svg>',
)}`;
