import { SidebarAuthInline } from "#src/accounts/signInPanel.tsx";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Introduction } from "./introduction.tsx";

const AuthPreferenceSwitch = late(() => import("./authPreferenceSwitch.tsx"));

export default function SignedOutFrame() {
  const preferences = (
    <LateParts>
      <AuthPreferenceSwitch />
    </LateParts>
  );
  return (
    <main className="flex h-full">
      <div className="w-full shrink-0 md:w-100">
        <SidebarAuthInline footer={preferences} />
      </div>
      <Introduction className="hidden flex-1 md:flex" />
    </main>
  );
}
