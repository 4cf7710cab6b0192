/** The writer thread. It turns chats into JSON and waits for the disk, so that the thread serving the windows needn't. */
import { parentPort } from "node:worker_threads";
import { type ChatWriteRequest, writeChatFile } from "./chat-file-write.ts";

parentPort?.on("message", (request: ChatWriteRequest) => parentPort?.postMessage(writeChatFile(request)));
