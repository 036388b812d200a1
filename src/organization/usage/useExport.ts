import { useState } from "react";
import { downloadExport, type ExportNotice } from "./downloadExport.ts";

/** Whether a list is on its way that people also have as a file, and how the last one went. */
export function useExport() {
  const [notice, setNotice] = useState<ExportNotice | null>(null);
  const [isExporting, setIsExporting] = useState(false);
  const save = async (...what: Parameters<typeof downloadExport>) => {
    setNotice(null);
    setIsExporting(true);
    setNotice(await downloadExport(...what));
    setIsExporting(false);
  };
  return { notice, setNotice, isExporting, save };
}
