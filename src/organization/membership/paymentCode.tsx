import { ExternalLink, QrCode } from "lucide-react";
import { useEffect, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";

const log = createLogger("Payment");

/** A picture to scan: the source itself where it is one, else drawn here, so that nobody else learns the address. */
export function usePaymentQrImage(source: string | undefined): string | null {
  const isPicture = source?.startsWith("data:image/");
  const [drawn, setDrawn] = useState<{ source: string; image: string }>();
  useEffect(() => {
    // only the phone's own app knows what such a link means
    if (!source || isPicture || source.startsWith("weixin://")) return undefined;
    let isWanted = true;
    void import("qrcode")
      .then(({ toDataURL }) => toDataURL(source, { width: 300, margin: 1 }))
      .then(
        (image) => isWanted && setDrawn({ source, image }),
        (error: unknown) => log.warn("the code can't be drawn:", error),
      );
    return () => {
      isWanted = false;
    };
  }, [source, isPicture]);
  if (isPicture) return source!;
  return drawn && drawn.source === source ? drawn.image : null;
}

interface PaymentQrCodeProps {
  /** The picture of the code; nothing while it is being drawn. */
  src: string | null;
  alt: string;
  scanLabel: string;
  /** The page on which one can pay as well. */
  payUrl?: string | undefined;
  onOpenBrowser?: () => void;
  openBrowserLabel?: string;
}

export function PaymentQrCode({
  src,
  alt,
  scanLabel,
  payUrl,
  onOpenBrowser,
  openBrowserLabel,
}: PaymentQrCodeProps) {
  return (
    <div className="flex flex-col items-center gap-2">
      {/* phones read dark codes on white */}
      <div className="flex size-48 items-center justify-center rounded-card border border-line bg-white p-2 text-black/40">
        {src ? (
          <img src={src} alt={alt} className="size-full object-contain" />
        ) : (
          <QrCode size={48} aria-hidden />
        )}
      </div>
      <p className="text-sm text-muted">{scanLabel}</p>
      {payUrl && (
        <Button variant="link" icon={<ExternalLink size={14} />} onClick={onOpenBrowser}>
          {openBrowserLabel}
        </Button>
      )}
    </div>
  );
}
