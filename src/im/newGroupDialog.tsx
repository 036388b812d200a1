import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { openMessages } from "./openMessages.ts";

const CreateConversationDialog = late(async () => ({
  default: (await import("./people/createConversationDialog.tsx")).CreateConversationDialog,
}));

interface NewGroupDialogProps {
  organizationId: string;
  onClose: () => void;
}

/** Makes a group from elsewhere in the window, and takes its maker there. */
export function NewGroupDialog(props: NewGroupDialogProps) {
  return (
    <LateParts>
      <CreateConversationDialog {...props} onMade={openMessages} />
    </LateParts>
  );
}
