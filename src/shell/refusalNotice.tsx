import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { billingWayOut } from "./billingToast.ts";

interface RefusalNoticeProps {
  failure: unknown;
  /** What is said of a failure that brings no words of its own. */
  otherwise: string;
  /** Closes the dialog in which it stands, as the person goes to where it can be helped. */
  onLeave: () => void;
}

/** Says in a dialog why something wasn't made, with the button that helps where a plan or budget doesn't allow it. */
export function RefusalNotice({ failure, otherwise, onLeave }: RefusalNoticeProps) {
  const wayOut = billingWayOut(failure);
  return (
    <StatusNotice
      tone="danger"
      description={failureText(failure, otherwise)}
      actions={
        wayOut && (
          <Button
            size="small"
            onClick={() => {
              onLeave();
              wayOut.onClick();
            }}
          >
            {wayOut.label}
          </Button>
        )
      }
    />
  );
}
