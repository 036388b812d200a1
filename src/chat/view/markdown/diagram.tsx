import { useEffect, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { CodeBlock } from "#src/ui/code.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { useIsDark } from "#src/ui/useIsDark.ts";

/** A drawing from a description. While a changed one is being drawn the old one stays. */
export function Diagram({ source }: { source: string }) {
  const { t } = useTranslation("chat");
  const id = `diagram-${useId().replaceAll(/\W/g, "_")}`;
  const isDark = useIsDark();
  const [drawing, setDrawing] = useState<{ svg: string } | { failure: string }>();

  useEffect(() => {
    let isWanted = true;
    const draw = async () => {
      try {
        const { drawDiagram } = await import("./drawDiagram.ts");
        const svg = await drawDiagram(id, source, isDark);
        if (isWanted) setDrawing({ svg });
      } catch (error) {
        if (isWanted) setDrawing({ failure: error instanceof Error ? error.message : String(error) });
      }
    };
    void draw();
    return () => {
      isWanted = false;
    };
  }, [id, source, isDark]);

  if (drawing && "svg" in drawing)
    return (
      <div
        className="flex max-h-[70vh] justify-center overflow-auto rounded-card border border-line p-3 [&_svg]:h-auto [&_svg]:max-w-full"
        // cleaned by drawDiagram
        dangerouslySetInnerHTML={{ __html: drawing.svg }}
      />
    );
  return (
    <div className="space-y-2">
      {drawing && (
        <StatusNotice
          tone="warning"
          title={t("code.diagramFailed", "图表无法绘制")}
          description={<span className="text-sm">{drawing.failure.split("\n")[0]}</span>}
        />
      )}
      <CodeBlock text={source} language="mermaid" />
    </div>
  );
}
