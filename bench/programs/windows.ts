// Many windows of a group's people, in a program of their own: started by bench/messages.ts.
import { IM } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { IM_CHANNEL, IM_PATH } from "#protocol/im.ts";
import { WebSocket } from "ws";

export interface WindowsTask {
  url: string;
  headers: Record<string, string>;
  tokens: string[];
  conversationId: string;
  perSecond: number;
  seconds: number;
}

export interface WindowsResult {
  /** How many events all windows have heard. */
  heard: number;
  expected: number;
  /** How long each event takes from its sending until a window has it, in milliseconds: of all, sorted. */
  delays: number[];
}

process.once("message", (task: WindowsTask) => void run(task));

async function run(task: WindowsTask) {
  const { url, tokens, conversationId, perSecond, seconds } = task;
  const delays: number[] = [];
  const sockets = await Promise.all(
    tokens.map((token) => open(url, token, conversationId, (sentAt) => delays.push(Date.now() - sentAt))),
  );
  process.send!("ready");
  const total = perSecond * seconds;
  const sent: Promise<unknown>[] = [];
  const start = Date.now();
  while (sent.length < total) {
    const due = Math.min(total, Math.floor(((Date.now() - start) / 1_000) * perSecond) + 1);
    while (sent.length < due) sent.push(say(task, tokens[sent.length % tokens.length]!));
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  await Promise.all(sent);
  const expected = total * tokens.length;
  for (let tries = 0; delays.length < expected && tries < 50; tries++)
    await new Promise((resolve) => setTimeout(resolve, 100));
  for (const socket of sockets) socket.terminate();
  delays.sort((one, other) => one - other);
  const every = Math.ceil(delays.length / 1_000);
  const result: WindowsResult = {
    heard: delays.length,
    expected,
    delays: delays.filter((_, index) => index % every === 0),
  };
  process.send!(result, () => process.exit());
}

/** Speaks as much of the protocol as one needs to listen. */
function open(url: string, token: string, conversationId: string, heard: (sentAt: number) => void) {
  return new Promise<WebSocket>((resolve, reject) => {
    const socket = new WebSocket(url.replace("http", "ws") + IM_PATH);
    socket.on("error", reject);
    socket.on("open", () => socket.send(JSON.stringify({ id: 1, connect: { data: { token } } })));
    socket.on("message", (frame: Buffer) => {
      for (const line of frame.toString().split("\n")) {
        if (line === "{}") socket.send("{}");
        if (line.startsWith('{"id":1,'))
          socket.send(JSON.stringify({ id: 2, subscribe: { channel: IM_CHANNEL.chat(conversationId) } }));
        if (line.startsWith('{"id":2,')) resolve(socket);
        // reading the whole of it would cost this program more than the backend
        const [, sentAt] = /"type":"im\.message",.*?"content":"(\d+) /.exec(line) ?? [];
        if (sentAt) heard(Number(sentAt));
      }
    });
  });
}

async function say({ url, headers, conversationId }: WindowsTask, token: string) {
  const body = { client_request_id: newId(), content: `${Date.now()} What somebody has to say about it` };
  const answer = await fetch(`${url}/api${IM.SEND(conversationId)}`, {
    method: "POST",
    headers: { ...headers, "Content-Type": "application/json", Authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  });
  if (!answer.ok) throw new Error(`${answer.status} ${await answer.text()}`);
}
