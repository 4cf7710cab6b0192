/** The writer thread. It turns chats into JSON and waits for the disk, so that the thread serving the windows needn't. */
import { on } from "node:events";
import { parentPort } from "node:worker_threads";
import { type ChatWriteRequest, writeChatFile } from "./chat-file-write.ts";
import { lockWrite } from "./chat-locks.ts";

async function serve(port: NonNullable<typeof parentPort>): Promise<void> {
  for await (const [request] of on(port, "message") as AsyncIterable<[ChatWriteRequest]>) {
    const unlock = await lockWrite(request.file);
    const result = writeChatFile(request);
    unlock();
    port.postMessage(result);
  }
}

if (parentPort) void serve(parentPort);
