import { Download } from "lucide-react";
import { type MouseEvent, type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, type ButtonProps, IconButton } from "#src/ui/button.tsx";

export interface DownloadButtonProps {
  /** Asks where, and settles when the file is there or nobody wants it any more. */
  download: () => Promise<unknown>;
  /** The button's words; without them it is a sign alone. */
  children?: ReactNode;
  label?: string;
  size?: ButtonProps["size"];
}

/** Saves a file, once at a time. */
export function DownloadButton({ download, children, label, size = "medium" }: DownloadButtonProps) {
  const { t } = useTranslation("chat");
  const [isWorking, setWorking] = useState(false);
  const start = async (event: MouseEvent) => {
    // what it lies on may do something else
    event.preventDefault();
    event.stopPropagation();
    setWorking(true);
    await download().finally(() => setWorking(false));
  };
  const shared = { size, loading: isWorking, onClick: (event: MouseEvent) => void start(event) };
  if (children)
    return (
      <Button icon={<Download size={14} />} {...shared}>
        {children}
      </Button>
    );
  return (
    <IconButton label={label ?? t("preview.download", "下载")} {...shared}>
      <Download size={size === "small" ? 14 : 16} />
    </IconButton>
  );
}
