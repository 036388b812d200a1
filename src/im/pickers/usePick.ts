import { useState } from "react";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("KivChat");

/** What a picker does with a choice: it closes once that is done, and stays with the words that found it when not. */
export function usePick<Item>(props: {
  onPick: (item: Item) => Promise<unknown>;
  onClose: () => void;
  /** What is said of a failure in the log, and to the person. */
  failure: [remark: string, text: string];
}) {
  const [search, setSearch] = useState("");
  const [isBusy, setBusy] = useState(false);
  async function pick(item: Item | undefined): Promise<void> {
    if (isBusy || item === undefined) return;
    setBusy(true);
    try {
      await props.onPick(item);
      setSearch("");
      props.onClose();
    } catch (error) {
      const [remark, title] = props.failure;
      log.error(remark, error);
      toast({ title, variant: "destructive" });
    }
    setBusy(false);
  }
  return { search, setSearch, isBusy, pick };
}
