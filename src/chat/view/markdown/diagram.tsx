import { useEffect, useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { messageOf } from "#src/bridge/values.ts";
import { CodeBlock } from "#src/ui/code.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { useIsDark } from "#src/ui/useIsDark.ts";

export type DiagramDrawing = { svg: string } | { failure: string };

/** Draws a diagram from its description. While a changed one is being drawn the old one stays. */
export function useDiagram(source: string): DiagramDrawing | undefined {
  const id = `diagram-${useId().replaceAll(/\W/g, "_")}`;
  const isDark = useIsDark();
  const [drawing, setDrawing] = useState<DiagramDrawing>();

  useEffect(() => {
    if (!source) return undefined;
    let isWanted = true;
    const draw = async () => {
      try {
        const { drawDiagram } = await import("./drawDiagram.ts");
        const svg = await drawDiagram(id, source, isDark);
        if (isWanted) setDrawing({ svg });
      } catch (error) {
        if (isWanted) setDrawing({ failure: messageOf(error) });
      }
    };
    void draw();
    return () => {
      isWanted = false;
    };
  }, [id, source, isDark]);
  return drawing;
}

export function MermaidBlock({ source }: { source: string }) {
  const drawing = useDiagram(source);
  if (drawing && "svg" in drawing)
    return (
      <div
        className="flex max-h-[70vh] justify-center overflow-auto rounded-card border border-line p-3 [&_svg]:h-auto [&_svg]:max-w-full"
        // cleaned by drawDiagram
        dangerouslySetInnerHTML={{ __html: drawing.svg }}
      />
    );
  return <UndrawnDiagram source={source} failure={drawing?.failure} />;
}

export interface UndrawnDiagramProps {
  source: string;
  language?: string;
  /** What went wrong; empty where nobody knows more than that it has failed. */
  failure: string | undefined;
}

/** The description of a diagram that can't be drawn, and why. */
export function UndrawnDiagram({ source, language = "mermaid", failure }: UndrawnDiagramProps) {
  const { t } = useTranslation("chat");
  return (
    <div className="space-y-2">
      {failure !== undefined && (
        <StatusNotice
          tone="warning"
          title={t("code.diagramFailed", "图表无法绘制")}
          description={failure && <span className="text-sm">{failure.split("\n")[0]}</span>}
        />
      )}
      <CodeBlock text={source} language={language} />
    </div>
  );
}
