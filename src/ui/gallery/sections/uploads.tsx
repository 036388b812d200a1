import { lazy, Suspense, useEffect, useState } from "react";
import { UploadFloatPanel } from "../../uploadPanel.tsx";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { Button } from "../../button.tsx";
import { Example } from "../example.tsx";

export const title = "Uploads and organizations";

const CreateOrganizationDialog = lazy(async () => ({
  default: (await import("#src/organization/createOrganizationDialog.tsx")).CreateOrganizationDialog,
}));

const TASKS = [
  { id: "1", fileName: "Quartalsbericht-Vertrieb-Nordrhein-Westfalen.pdf", fileSize: 4_200_000 },
  { id: "2", fileName: "产品照片.png", fileSize: 812_345 },
  { id: "3", fileName: "interview.mp4", fileSize: 734_003_200 },
  { id: "4", fileName: "notes.txt", fileSize: 900 },
];

export default function Uploads() {
  const [isOpen, setIsOpen] = useState(new URLSearchParams(location.search).has("organization"));
  useEffect(() => {
    const { addTask, updateTask, registerRetryCallback, clearAll } = useUploadQueueStore.getState();
    TASKS.forEach(addTask);
    registerRetryCallback("2", () => undefined);
    updateTask("1", { status: "uploading", progress: 0.42 });
    updateTask("2", { status: "failed", error: "上传超时：网络速度过慢或连接已中断，请检查网络后重试" });
    updateTask("4", { status: "failed" });
    return clearAll;
  }, []);
  return (
    <>
      <Example name="Create an organization">
        <Button onClick={() => setIsOpen(true)}>Create…</Button>
        <Suspense>
          <CreateOrganizationDialog
            isOpen={isOpen}
            error="已存在同名组织"
            onClose={() => setIsOpen(false)}
            onSubmit={() => new Promise((resolve) => setTimeout(resolve, 1000))}
          />
        </Suspense>
      </Example>
      <UploadFloatPanel />
    </>
  );
}
