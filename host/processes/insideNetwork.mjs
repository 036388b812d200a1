// Keeps the network of a conversation's commands. A socket belongs to the network in which it was made, whichever
// process has it: the host takes over those that are made here, and speaks with the commands by itself.
import { connect, createServer } from "node:net";

process.on("message", ({ id, port, listen = 0 }) => {
  if (port) {
    // what arrives already is for the host
    const socket = connect({ host: "localhost", port }).pause();
    socket.once("connect", () => process.send({ id }, socket));
    socket.once("error", () => process.send({ id }));
    return;
  }
  const server = createServer().listen(listen, "127.0.0.1", () =>
    process.send({ id, pid: process.pid, port: server.address().port }, server, () => server.close()),
  );
  server.once("error", () => process.send({ id }));
});
process.on("disconnect", () => process.exit());
