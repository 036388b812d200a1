/*
 * Runs real CollabProvider windows against a backend started for each test, and checks what people
 * and the backend's own code see when links, tokens, roles and the server itself fail. A test
 * makes a team, opens windows on its document, writes into them and polls with eventually() until
 * both sides agree. Time doesn't pass by waiting: the backend's clock is skipped ahead, and a
 * published event makes the server look at its visitors again. What a test opens goes on a shared
 * list of endings, which is worked off before the backend closes. Several tests crash the backend
 * and go on with the same object, so what is read afterwards tells what had been stored.
 */
import "fake-indexeddb/auto";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type Doc, applyUpdate, encodeStateAsUpdate } from "yjs";
import {
  ORGANIZATION,
  ORGANIZATION_EVENT,
  ORGANIZATION_MEMBER,
  type OrganizationRole,
} from "#protocol/api/organization.ts";
import { COLLAB_PATH } from "#protocol/collab.ts";
import { CollabProvider } from "#src/realtime/collabProvider.ts";
import { delay } from "#src/services/flow.ts";
import { openCuttableLink } from "../../tests/cuttableLink.ts";
import { eventually } from "../../tests/eventually.ts";
import { MINUTE } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

// what people wait for between two tries needn't be waited for here
vi.mock("#src/realtime/collab/constants.ts", async (original) => ({
  ...(await original<object>()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
}));
// Spreading the original keeps the module's other limits at their real values; just these two are
// shortened, so that pauses come within a test's patience.
vi.mock("./limits.ts", async (original) => ({
  ...(await original<object>()),
  REVIEW_EVERY: 50,
  PAUSE_AFTER: { lastEdit: 50, firstEdit: 500 },
}));

let backend: TestBackend;
/**
 * Closers in the order in which things were opened. Tests may add to it at any time, also for
 * links and databases.
 */
let endings: (() => unknown)[];
beforeEach(async () => {
  // Info and warnings are muted, but errors are left alone: one test below demands that none was
  // logged.
  vi.spyOn(console, "info").mockImplementation(() => undefined);
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  endings = [];
  backend = await startTestBackend();
});
afterEach(async () => {
  // Last opened, first closed: a window goes before the link it runs through, and the backend
  // after all of them. They are awaited one by one to keep that order.
  for (const end of endings.reverse()) await end();
  await backend.close();
});

/** A team and a document of its own. */
async function team() {
  const { id, owner, add } = await backend.createTeam();
  // Requests carry the owner's token, so roles change and members go by the owner's hand, whoever
  // is concerned.
  const as = (method: string, path: string, body?: object) =>
    backend.request(method, path, { token: owner.token, body });
  return {
    owner,
    documentName: `org/${id}/notes`,
    add,
    // The person's id is renamed because `id` out here is the organisation's.
    setRole: ({ id: userId }: TestPerson, role: OrganizationRole) =>
      as("PUT", ORGANIZATION_MEMBER.UPDATE(id, userId), { role }),
    remove: ({ id: userId }: TestPerson) => as("DELETE", ORGANIZATION_MEMBER.REMOVE(id, userId)),
    end: () => as("DELETE", ORGANIZATION.DELETE(id)),
  };
}

interface OpenOptions {
  /** Whether the machine keeps a copy. All windows of this test share one machine: only one of them can have it. */
  hasCopy?: boolean;
  /** Whether to answer the server's wish for a renewed token. */
  renews?: boolean;
  /** The address of another way to the server. */
  address?: string;
}

/** The person's window with the document. */
function open(
  person: TestPerson,
  documentName: string,
  { hasCopy = false, renews = true, address = backend.url.replace("http", "ws") }: OpenOptions = {},
) {
  const provider = new CollabProvider({
    serverUrl: address + COLLAB_PATH.docs,
    documentName,
    token: person.token,
    user: { id: person.id, name: person.phone, color: "#888" },
    enableIndexedDB: hasCopy,
    // the server may be gone by then; it asks again when it is back
    onTokenRefreshRequired: () => void (renews && renew().catch(() => undefined)),
  });
  // The callback above refers to this constant, so it has to be assigned before connect() can lead
  // to a wish for a token.
  const renew = async () => provider.updateToken(await backend.renewToken(person));
  provider.connect();
  // Tests often disconnect a window themselves, so this may well be its second time.
  endings.push(() => provider.disconnect());
  return {
    provider,
    renew,
    // A function, not a value, so that each try of a poll reads the present state, even after a
    // test has destructured it.
    state: () => provider.getState(),
    // Inserts at the very front, so later words come first: "one " and then "two " reads "two one
    // ".
    write: (text: string) => provider.getYDoc().getText("body").insert(0, text),
    text: () => provider.getYDoc().getText("body").toString(),
  };
}

type Window = ReturnType<typeof open>;

/**
 * Both conditions are needed, since the status can still say "synced" while an edit is
 * unconfirmed. Windows are checked in the same try, so they must all be in sync at once.
 */
const synced = (...windows: Window[]) =>
  eventually(() => {
    for (const { state, provider } of windows) {
      expect(state().status).toBe("synced");
      expect(provider.hasUnsyncedEdits()).toBe(false);
    }
  });

/** Some time later the server looks at its visitors, as it does at every change of members. */
function review(milliseconds: number) {
  // The clock moves first, so that the look caused by the event already sees the new time. The
  // event names nobody from the test and carries nothing; it merely sets off the look. review(0)
  // does so without any time passing.
  backend.skip(milliseconds);
  const type = ORGANIZATION_EVENT.MEMBERSHIP_CHANGED;
  backend.events.publish({ type, payload: {}, audience: { userId: "somebody" } });
}

it("loses no edit of two people through an expired token, a crash of the server and a time offline", async () => {
  const { owner, documentName, add } = await team();
  const colleague = await add("editor");
  const travelling = open(owner, documentName, { hasCopy: true });
  const staying = open(colleague, documentName);
  await synced(travelling, staying);
  travelling.write("one ");
  staying.write("two ");
  await synced(travelling, staying);

  // the first window closes in the middle of a word, without a way to the server
  travelling.provider.getProvider()!.disconnect();
  travelling.write("three ");
  // The link is already down, so "three " can outlive this window just through the copy in
  // IndexedDB. The flush must be done before the window goes.
  await travelling.provider.flushToIndexedDB();
  travelling.provider.disconnect();

  backend.skip(31 * MINUTE);
  staying.write("four ");
  await synced(staying);
  // "four " was confirmed before the crash. "five " is typed after it with no wait for a link, so
  // the open window has to hold on to it until it is connected again.
  await backend.crash();
  staying.write("five ");

  // Takes up the copy the first window left, with "three " in it, and adds "six " before it has
  // synced.
  const back = open(owner, documentName, { hasCopy: true });
  back.write("six ");
  await synced(back, staying);
  await eventually(() => expect(back.text()).toBe(staying.text()));
  // Concurrent inserts at the front may land in any order, so the words are sorted before
  // comparing; that both windows agree on one order was checked just before.
  expect(back.text().trim().split(" ").sort()).toEqual(["five", "four", "one", "six", "three", "two"]);

  // and all of it is on the server's disk
  for (const { provider } of [back, staying]) provider.disconnect();
  // The other two have left and this window keeps no copy, so its text can come from nowhere but
  // the server.
  const later = open(colleague, documentName);
  await synced(later);
  expect(later.text()).toBe(back.text());
});

it("says that a document is in sync when it is, and only then", async () => {
  const { owner, documentName, add, setRole } = await team();
  const link = await openCuttableLink(backend.url);
  endings.push(link.close);
  const member = await add("editor");
  const window = open(member, documentName, { address: link.url });
  await synced(window);
  // Nobody calls reconnect after the cut: the window has to notice the loss and get back in sync
  // by itself.
  link.cut();
  await eventually(() => expect(window.state().status).toBe("disconnected"));
  await synced(window);

  // a link that has died without a word
  const socket = window.provider.getProvider()!.configuration.websocketProvider.webSocket!;
  // The socket stays open but swallows what is sent, so no close event gives the loss away. Just
  // this one socket object is muted; one made later sends as usual.
  vi.spyOn(socket, "send").mockReturnValue();
  window.write("unheard ");
  // Checked without waiting after the write: the status hasn't moved yet, but the edit already
  // counts as unconfirmed.
  expect(window.state()).toMatchObject({ status: "synced", hasUnsyncedEdits: true });
  await eventually(() => expect(window.state().status).toBe("syncing"));

  // The role changes while the link is down, so the window meets its lost right on coming back,
  // with an edit still in hand. The request itself doesn't go through the link.
  link.takeDown();
  await setRole(member, "viewer");
  link.restore();
  await eventually(() =>
    expect(window.state()).toMatchObject({ status: "edits-refused", hasUnsyncedEdits: true }),
  );
  // The refused edit was kept, not dropped. Once the role is back and the server has looked again,
  // it must reach the owner without being typed anew.
  await setRole(member, "editor");
  review(0);
  const boss = open(owner, documentName);
  await eventually(() => expect(boss.text()).toBe("unheard "));
  await eventually(() => expect(window.state()).toMatchObject({ status: "synced", hasUnsyncedEdits: false }));
});

it("doesn't take a reader's copy for edits of theirs when it loads in the middle of the first exchange", async () => {
  const { owner, documentName, add } = await team();
  const [writer, reader] = [open(owner, documentName), open(await add("viewer"), documentName)];
  writer.write("text ");
  await synced(writer, reader);
  const [copy, connection] = [encodeStateAsUpdate(reader.provider.getYDoc()), reader.provider];
  await connection.forceReconnect();
  // Applies the saved state between authentication and the end of the sync. If it counted as the
  // reader's own edit, it would stay unconfirmed, as a viewer may not write, and synced() would
  // fail.
  connection.getProvider()!.on("authenticated", () => applyUpdate(connection.getYDoc(), copy, "copy"));
  await synced(reader);
  expect(reader.text()).toBe("text ");
});

it("has on disk whatever it confirmed", async () => {
  const { owner, documentName } = await team();
  const closing = open(owner, documentName);
  await synced(closing);
  closing.write("confirmed");
  await eventually(() => expect(closing.provider.hasUnsyncedEdits()).toBe(false));
  // The window leaves before the crash, so it can't send its text a second time and hide a loss on
  // the server.
  closing.provider.disconnect();
  await backend.crash();

  const later = open(owner, documentName);
  await synced(later);
  expect(later.text()).toBe("confirmed");
});

it("confirms what was written offline once all of it is on disk, not the first of it", async () => {
  const { owner, documentName } = await team();
  const window = open(owner, documentName);
  await synced(window);
  const connection = window.provider.getProvider()!;
  connection.disconnect();
  await eventually(() => expect(window.state().status).toBe("disconnected"));
  window.write("short");
  // Two edits made offline: 5 characters, then 4 × 1,000,000. Confirming after the small one would
  // leave the large one open to loss.
  window.write("long".repeat(1_000_000));
  // The listener is in place before reconnect(), so the confirmation can't be missed. It starts
  // the crash within the very event that reports nothing unsynced, leaving the server no time to
  // catch up, and takes itself off so that it crashes once. Resolving with the crash's promise
  // makes `crashed` wait until that is done.
  const crashed = new Promise<void>((resolve) =>
    connection.on("unsyncedChanges", function confirm({ number }: { number: number }) {
      if (number > 0) return;
      connection.off("unsyncedChanges", confirm);
      resolve(backend.crash());
    }),
  );
  window.provider.reconnect();
  await crashed;
  const written = window.text();
  // Gone before the next window opens, or it could fill in from its own memory what the disk
  // lacks. All is well at 4,000,005 characters; with the first edit alone it would be 5.
  await window.provider.disconnect();

  const later = open(owner, documentName);
  await synced(later);
  expect(later.text().length).toBe(written.length);
});

it("renews tokens that run out, time and again, without ending the connection", async () => {
  const { owner, documentName } = await team();
  const { provider, state } = open(owner, documentName);
  const sent = vi.spyOn(provider, "sendStateless");
  await eventually(() => expect(state().status).toBe("synced"));
  for (let hour = 0; hour < 2; hour++) {
    sent.mockClear();
    review(30 * MINUTE);
    // the old one at once, the renewed one after it
    await eventually(() => expect(sent).toHaveBeenCalledTimes(2));
    await delay(50);
    // In the first round this makes 32 minutes, at which a token nobody renewed is refused, as the
    // next test shows. Generation 0 says that the provider was never rebuilt on the way.
    review(2 * MINUTE);
    await delay(50);
    expect(state()).toMatchObject({ status: "synced", providerGeneration: 0 });
  }
});

it("recovers from refused tokens as often as it takes, as soon as there is a renewed one", async () => {
  const { owner, documentName } = await team();
  // Ignores the server's wish for a new token, so that the old one really runs out and the test
  // decides when renewal comes.
  const window = open(owner, documentName, { renews: false });
  await synced(window);
  for (const text of ["one ", "two "]) {
    review(30 * MINUTE);
    review(2 * MINUTE);
    await eventually(() =>
      expect(window.state()).toMatchObject({ status: "disconnected", lastError: "auth_failed" }),
    );
    // Written while the window is shut out; it has to go through once the renewed token is there.
    // Two rounds show that recovery isn't used up by the first.
    window.write(text);
    await window.renew();
    await synced(window);
  }
  // the connection that stands takes the next one as if nothing had happened
  const { providerGeneration } = window.state();
  // This time the renewal comes at 30 minutes, before the token is refused, so the generation must
  // stay what it was after the recoveries.
  review(30 * MINUTE);
  await delay(50);
  await window.renew();
  await delay(50);
  review(2 * MINUTE);
  await delay(50);
  expect(window.state()).toMatchObject({ status: "synced", providerGeneration });

  const later = open(owner, documentName);
  await eventually(() => expect(later.text()).toBe("two one "));
});

it("opens documents to those who may have them, and says why to the others", async () => {
  const { owner, documentName, add } = await team();
  const [writer, reader] = [open(owner, documentName), open(await add("viewer"), documentName)];
  // Signed up but a member of no team, hence refused; the owner's "notes" below lacks the
  // `org/<id>/` in front and counts as not found instead.
  const stranger = open(await backend.signUp(), documentName);
  const lost = open(owner, "notes");
  await synced(writer);
  await eventually(() => expect(reader.state()).toMatchObject({ status: "synced", readOnly: true }));
  for (const [window, reason, text] of [
    [stranger, "permission_denied", "You do not have permission to access this collaborative resource"],
    [lost, "document_not_found", "Document not found or has been deleted"],
  ] as const)
    await eventually(() =>
      expect(window.state()).toMatchObject({
        status: "force-closed",
        forceCloseMessage: { reason, message: text },
      }),
    );

  reader.write("graffiti ");
  writer.write("welcome ");
  // The viewer's own window may keep the "graffiti " typed there, hence toContain; the writer's
  // must show "welcome " alone.
  await eventually(() => expect(reader.text()).toContain("welcome"));
  expect(writer.text()).toBe("welcome ");
});

it("follows changes of rights while a document is open", async () => {
  const { owner, documentName, add, setRole, remove } = await team();
  const member = await add("editor");
  const [boss, { state, write }] = [open(owner, documentName), open(member, documentName)];
  await eventually(() => expect(state()).toMatchObject({ status: "synced", readOnly: false }));

  await setRole(member, "viewer");
  await eventually(() => expect(state()).toMatchObject({ status: "synced", readOnly: true }));
  // Being read-only doesn't stop the local document from taking text; it is the server that
  // refuses it. The text waits in the window until the role is back.
  write("too late");
  await setRole(member, "editor");
  review(0);
  await eventually(() => expect(state()).toMatchObject({ status: "synced", readOnly: false }));
  // what was typed meanwhile is still theirs, and now they may
  await eventually(() => expect(boss.text()).toBe("too late"));

  await remove(member);
  await eventually(() =>
    expect(state()).toMatchObject({
      status: "force-closed",
      forceCloseMessage: { reason: "permission_changed" },
    }),
  );
});

it("ends documents together with their organisation, also what is being written in them", async () => {
  // Spied on without a replacement, so errors still show in the output while the end of the test
  // can check that there were none.
  const problems = vi.spyOn(console, "error");
  const { owner, documentName, end } = await team();
  // A second organisation with a document of its own, to show that the ending touches nothing
  // else.
  const other = await team();
  const [ending, staying] = [open(owner, documentName), open(other.owner, other.documentName)];
  await synced(ending, staying);
  for (const { write } of [ending, staying]) write("written");
  await synced(ending, staying);
  // Deliberately not awaited yet: the next edit is made while the deletion is under way, and must
  // not bring the document back.
  const ended = end();
  ending.write("too late");
  await ended;
  await eventually(() => expect(ending.state().status).toBe("force-closed"));

  await backend.crash();
  const database = new DatabaseSync(join(backend.dataDir, "backend", "norvane.db"), { readOnly: true });
  endings.push(() => database.close());
  // Both tables keep rows by document name, and neither may still know the deleted one, late edit
  // included.
  for (const table of ["collab_documents", "collab_edits"]) {
    const names = database.prepare(`SELECT DISTINCT name FROM ${table}`).all();
    expect(names.map(({ name }) => name)).not.toContain(documentName);
  }
  const later = open(other.owner, other.documentName);
  await eventually(() => expect(later.text()).toBe("written"));
  expect(problems).not.toHaveBeenCalled();
});

it("lets the backend read and change a document and speak to its visitors, open or not", async () => {
  const { owner, documentName } = await team();
  const documents = backend.collaboration.documents("docs");
  const textOf = (document: Doc) => document.getText("body").toString();
  const write = (text: string) =>
    documents.change(documentName, (document) => document.getText("body").insert(0, text));
  // No window is open yet, so the change and the read after it work on a document without
  // visitors.
  await write("before anybody ");
  expect(documents.read(documentName, textOf)).toBe("before anybody ");

  const window = open(owner, documentName);
  await synced(window);
  window.write("typed ");
  await synced(window);
  // Two changes at the same time, on a document that is also open in a window; neither may
  // overwrite the other. Their order isn't fixed, so the words are compared sorted.
  await Promise.all([write("one "), write("two ")]);
  await eventually(() => expect(window.text()).toBe(documents.read(documentName, textOf)));
  expect(window.text().trim().split(" ").sort()).toEqual(["anybody", "before", "one", "two", "typed"]);

  const heard = vi.fn();
  window.provider.onStatelessEvent("comment.added", heard);
  documents.tell(documentName, { type: "comment.added", id: "c1" });
  await eventually(() => expect(heard).toHaveBeenCalledWith({ type: "comment.added", id: "c1" }));
  // The code given here in capitals reaches the window as the lower-case reason
  // "document_archived".
  documents.close(documentName, "DOCUMENT_ARCHIVED");
  await eventually(() =>
    expect(window.state()).toMatchObject({
      status: "force-closed",
      forceCloseMessage: { reason: "document_archived" },
    }),
  );
  await backend.crash();
  // The documents are fetched again from the backend after the crash, not through the handle taken
  // before it.
  expect(backend.collaboration.documents("docs").read(documentName, textOf)).toBe(window.text());
});

it("lets the area that owns a document follow every edit, correct it, and look at it in pauses", async () => {
  const { owner, documentName, add } = await team();
  const editor = await add("editor");
  // Marks the area's own transactions. It is compared by identity, so this very object has to be
  // used as the origin.
  const correction = { name: "correction" };
  const edits = new Array<{ who: string | undefined; text: string }>();
  const pauses = vi.fn();
  const textOf = (document: Doc) => document.getText("body").toString();
  const attend = () =>
    backend.collaboration.attend("docs", {
      // Inserts just when the document is empty. After the crash the stored text is found, so
      // "opened " isn't added twice.
      opened: (_name, document) => textOf(document) || document.getText("body").insert(0, "opened "),
      edited(_name, document, transaction, who) {
        // Removing "wrong " is an edit too. Without this return it would be recorded as a fourth
        // one.
        if (transaction.origin === correction) return;
        edits.push({ who: who?.userId, text: textOf(document) });
        const at = textOf(document).indexOf("wrong ");
        // For "wrong right opened " the index is 0 and 6 characters go, which leaves "right opened
        // ".
        if (at >= 0)
          document.transact(() => document.getText("body").delete(at, "wrong ".length), correction);
      },
      stored: (_name, document) => pauses(textOf(document)),
    });
  // Must come before the first window, so that the hooks are there when the document is first
  // opened.
  attend();

  const [first, second] = [open(owner, documentName), open(editor, documentName)];
  await synced(first, second);
  second.write("right ");
  await synced(second);
  first.write("wrong ");
  await eventually(() => {
    expect(first.text()).toBe("right opened ");
    expect(second.text()).toBe("right opened ");
  });
  // The texts are those seen before the correction, so the third still has "wrong ". The area's
  // own insert has no person behind it.
  expect(edits).toEqual([
    { who: undefined, text: "opened " },
    { who: editor.id, text: "right opened " },
    { who: owner.id, text: "wrong right opened " },
  ]);
  await eventually(() => expect(pauses).toHaveBeenLastCalledWith("right opened "));

  await backend.crash();
  attend();
  const later = open(owner, documentName);
  await synced(later);
  expect(later.text()).toBe("right opened ");
  // The hooks were attached again after the crash, yet loading the stored text and opening it
  // didn't count as edits.
  expect(edits).toHaveLength(3);
});

it("deletes a document for good, under whoever still writes in it", async () => {
  const { owner, documentName } = await team();
  const window = open(owner, documentName);
  await synced(window);
  window.write("written ");
  await synced(window);
  backend.collaboration.documents("docs").remove(documentName);
  // Written straight after the removal, before the window can have heard of it; this must not
  // create the document again.
  window.write("too late ");
  await eventually(() =>
    expect(window.state()).toMatchObject({
      status: "force-closed",
      forceCloseMessage: { reason: "document_not_found" },
    }),
  );
  await backend.crash();
  const documents = backend.collaboration.documents("docs");
  // Reading a removed document doesn't fail but gives an empty one.
  expect(documents.read(documentName, (document) => document.getText("body").toString())).toBe("");
});

it("closes a document that grew too large, for good", async () => {
  const { owner, documentName } = await team();
  const first = open(owner, documentName);
  await synced(first);
  // A single edit of 13,631,488 characters.
  first.write("x".repeat(13 * 1024 * 1024));
  const tooLarge = { status: "force-closed", forceCloseMessage: { reason: "document_too_large" } };
  await eventually(() => expect(first.state()).toMatchObject(tooLarge));
  // A fresh window that wrote nothing is turned away for the same reason, so the closing belongs
  // to the document and not to the first connection.
  const second = open(owner, documentName);
  await eventually(() => expect(second.state()).toMatchObject(tooLarge));
});

it("shows at once who is there, also after a connection was lost or built anew", async () => {
  const { owner, documentName, add } = await team();
  const [one, other] = [open(owner, documentName), open(await add("editor"), documentName)];
  const together = () =>
    eventually(() => {
      // Peers leave out oneself, so two windows see one each.
      expect(one.state().peers).toHaveLength(1);
      expect(other.state().peers).toHaveLength(1);
    });
  await together();
  one.provider.getProvider()!.disconnect();
  await eventually(() => expect(other.state().peers).toEqual([]));
  one.provider.reconnect();
  await together();

  for (const selectedNodes of [["a"], ["b"]]) {
    // Under the Yjs awareness protocol, a state with a lower clock than the one known for that
    // client is ignored. Fifty updates drive the clock up, so a rebuilt provider that counted from
    // the start under the same client id would go unheard.
    for (let cursor = 0; cursor < 50; cursor++) one.provider.setAwarenessField("cursor", cursor);
    await delay(50);
    one.provider.forceRebuildProvider();
    one.provider.setAwarenessField("selectedNodes", selectedNodes);
    // The second round expects a different node, so a leftover of the first can't pass. The array
    // must match in length as well: no ghost of the old connection may stay beside the new one.
    await eventually(() => expect(other.state().peers).toMatchObject([{ selectedNodes }]));
  }
});
