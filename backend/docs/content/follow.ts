import { isActiveRun } from "#protocol/api/chat.ts";
import { DOCUMENT_EVENT, type DocumentEditorPayload, documentTopic } from "#protocol/api/document.ts";
import type { Backend } from "../../core/backend.ts";
import { isoTime } from "../../core/time.ts";
import { roleOn } from "../../access/roles.ts";
import { changedIn, noteSteps } from "../../versions/agentSteps.ts";
import { keepAtLeaving, keepVersion, noteWork } from "../../versions/keep.ts";
import { placeOf } from "../catalog/records.ts";
import { findDocument } from "../schema.ts";
import { bodyOf, documentIn, nameOf } from "./body.ts";
import { takeIn } from "./embedded.ts";
import { settle } from "./settle.ts";
import { stepsOf } from "./takeBack.ts";
import type { DocumentWrite } from "./writeBlocks.ts";

/** Who may edit the shared texts, and what follows from each edit. */
export function followEdits(backend: Backend) {
  const { db, collaboration, events, hooks, resources, now } = backend;

  collaboration.judge("docs", ({ userId }, name) => {
    const id = documentIn(name);
    if (!id) return undefined;
    const facts = resources.facts("kivdoc", id);
    // whose name is another one doesn't exist: nobody may write beside the real text
    if (!facts || facts.trashed_at || name !== nameOf(facts)) return "DOCUMENT_NOT_FOUND";
    const role = roleOn(backend, userId, facts);
    if (!role) return "PERMISSION_DENIED";
    return role === "viewer" ? "read" : "write";
  });

  collaboration.attend("docs", {
    // until somebody asks for it by its kind, an edit doesn't say what has changed in it
    opened(name, shared) {
      if (documentIn(name)) bodyOf(shared);
    },
    edited(name, _shared, transaction, editor) {
      const document = findDocument(db, documentIn(name) ?? "");
      if (!document) return;
      const { id } = document;
      db.run`UPDATE documents SET version = version + is_sealed, is_sealed = 0, updated_at = ${isoTime(now())}
        WHERE id = ${id}`;
      const write = editor ? undefined : (transaction.origin as DocumentWrite | null);
      const userId = editor?.userId ?? write?.who.userId;
      const run = write?.who.run;
      if (userId) {
        takeIn(backend, id, userId, transaction);
        // what a person has an agent's work go back to is the person's own
        noteWork(backend, placeOf(document), { userId, ...(run && write.origin === "agent" && { run }) });
      }
      if (!run) return;
      if (write.origin === "agent" && !changedIn(db, "kivdoc", run.id).includes(id))
        tellAgent(id, run.id, "start");
      noteSteps(db, run, { ...document, type: "kivdoc" }, stepsOf(write.changes));
    },
    stored: (name) => settle(backend, documentIn(name) ?? ""),
    left(name, userId) {
      const document = findDocument(db, documentIn(name) ?? "");
      if (document) keepAtLeaving(backend, placeOf(document), userId);
    },
    losing(name) {
      const document = findDocument(db, documentIn(name) ?? "");
      if (document) keepVersion(backend, placeOf(document));
    },
  });

  hooks.on("runChanged", ({ run }) => {
    if (isActiveRun(run)) return;
    for (const id of changedIn(db, "kivdoc", run.run_id)) tellAgent(id, run.run_id, "stop");
  });

  /** People see that an agent is at work in what they have before them: from its first edit until its run ends. */
  function tellAgent(documentId: string, runId: string, action: DocumentEditorPayload["action"]) {
    const payload: DocumentEditorPayload = {
      editor_type: "agent",
      editor_id: runId,
      editor_name: "",
      action,
    };
    db.afterCommit(() =>
      events.publish({
        type: DOCUMENT_EVENT.EDITOR,
        payload,
        audience: { topic: documentTopic(documentId) },
      }),
    );
  }
}
