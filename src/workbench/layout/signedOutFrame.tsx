import { SidebarAuthInline } from "#src/accounts/signInPanel.tsx";
import { AuthPreferenceSwitch } from "./authPreferenceSwitch.tsx";
import { Introduction } from "./introduction.tsx";

export default function SignedOutFrame() {
  return (
    <main className="flex h-full">
      <div className="w-full shrink-0 md:w-100">
        <SidebarAuthInline footer={<AuthPreferenceSwitch />} />
      </div>
      <Introduction className="hidden flex-1 md:flex" />
    </main>
  );
}
