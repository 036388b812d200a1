/*
 * Fills the upload queue store with sample files in different states and draws the panel, which
 * gets no props.
 */
import { useEffect } from "react";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { UploadFloatPanel } from "../../uploadPanel.tsx";

export const title = "Uploads";

const TASKS = [
  { id: "1", fileName: "Quartalsbericht-Vertrieb-Nordrhein-Westfalen.pdf", fileSize: 4_200_000 },
  { id: "2", fileName: "产品照片.png", fileSize: 812_345 },
  { id: "3", fileName: "interview.mp4", fileSize: 734_003_200 },
  { id: "4", fileName: "notes.txt", fileSize: 900 },
];

export default function Uploads() {
  useEffect(() => {
    const { addTask, updateTask, registerRetryCallback, clearAll } = useUploadQueueStore.getState();
    // Added before the updates, which refer to the tasks by id. Task 3 stays as it was added.
    TASKS.forEach(addTask);
    registerRetryCallback("2", () => undefined);
    updateTask("1", { status: "uploading", progress: 0.42 });
    updateTask("2", { status: "failed", error: "上传超时：网络速度过慢或连接已中断，请检查网络后重试" });
    updateTask("4", { status: "failed" });
    // Empties the queue when the section is left, so the samples don't linger.
    return clearAll;
  }, []);
  return <UploadFloatPanel />;
}
