import { SidebarAuthInline } from "#src/accounts/signInPanel.tsx";
import { Introduction } from "./introduction.tsx";

export function SignedOutFrame() {
  return (
    <main className="flex h-full">
      <div className="w-full shrink-0 border-line md:w-100 md:border-r">
        <SidebarAuthInline />
      </div>
      <Introduction className="hidden flex-1 md:flex" />
    </main>
  );
}
