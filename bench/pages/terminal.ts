import "@xterm/xterm/css/xterm.css";
import { Terminal } from "@xterm/xterm";

/** A terminal without a window around it: what the real one is compared with. The address says who prints. */
const terminal = new Terminal({ cols: 120, rows: 40, scrollback: 10_000 });
terminal.open(document.getElementById("root")!);
terminal.focus();

const socket = new WebSocket(new URL(location.href).searchParams.get("socket")!);
socket.binaryType = "arraybuffer";
socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) =>
  terminal.write(new Uint8Array(data), () => socket.send(JSON.stringify({ drawn: data.byteLength })));
terminal.onData((typed) => socket.send(JSON.stringify({ typed })));
