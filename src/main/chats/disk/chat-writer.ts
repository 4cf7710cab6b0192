/** The main thread's end of the writer thread. */
import { Worker } from "node:worker_threads";
import { messageOf } from "../../base/page-registry.ts";
import { workerFile } from "../../base/programs/worker-file.ts";
import type { ChatWriteRequest, ChatWriteResult } from "./chat-file-write.ts";

/** Carries out the requests in the order they were made. Never rejects. */
export type ChatWriter = (request: ChatWriteRequest) => Promise<ChatWriteResult>;

/** The code of a save that was lost with the thread, through no fault of the disk. */
export const WRITER_DIED = "EWRITER";

/** The thread starts with the first save, and again with the first one after it died or was closed. */
export function createChatWriter(
  startWorker = () => new Worker(workerFile(import.meta, "agent-chat-write-worker")),
): ChatWriter & { close(): void } {
  const unanswered: { file: string; answer(result: ChatWriteResult): void }[] = [];
  let running: Worker | null = null;
  let isClosed = false;

  function write(request: ChatWriteRequest): Promise<ChatWriteResult> {
    return new Promise((answer) => {
      try {
        running ??= start();
        running.postMessage(request);
        running.ref();
        unanswered.push({ file: request.file, answer });
      } catch (error) {
        answer({ file: request.file, error: messageOf(error), code: WRITER_DIED });
      }
    });
  }

  /** No save is cut short or refused: from now on the thread ends whenever it has nothing left to write. */
  function close(): void {
    isClosed = true;
    restWhenIdle();
  }

  function restWhenIdle(): void {
    if (unanswered.length > 0) return;
    running?.unref();
    if (!isClosed) return;
    void running?.terminate();
    running = null;
  }

  function start(): Worker {
    const worker = startWorker();
    let cause = "";
    worker.on("message", (result: ChatWriteResult) => {
      unanswered.shift()?.answer(result);
      restWhenIdle();
    });
    worker.on("error", (error) => {
      cause = `: ${messageOf(error)}`;
    });
    worker.on("exit", (code) => {
      if (worker !== running) return;
      running = null;
      const error = `Chat writer exited (${code})${cause}`;
      for (const { file, answer } of unanswered.splice(0)) answer({ file, error, code: WRITER_DIED });
    });
    return worker;
  }

  return Object.assign(write, { close });
}
