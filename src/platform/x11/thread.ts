/** The main process's end of a thread that speaks with the X server. Its script lies beside this file. */
import { extname, join } from "node:path";
import { Worker } from "node:worker_threads";

/** A thread's answer to a question, with that question's id. All else that the thread says is news. */
export interface Answer<Value> {
  id: number;
  answer: Value;
}

export interface Thread<Message, Value> {
  newId(): number;
  post(message: Message): void;
  /** Null when the thread has ended, or ends before it answers. */
  ask(message: Message & { id: number }): Promise<Value | null>;
  close(): void;
  readonly ended: Promise<void>;
}

export function startThread<Message, Value, News = never>(
  script: string,
  workerData: object,
  hear: (news: News) => void = () => {},
): Thread<Message, Value> {
  const worker = new Worker(join(import.meta.dirname, script + extname(import.meta.filename)), {
    workerData,
  });
  const open = new Map<number, (answer: Value | null) => void>();
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  let lastId = 0;
  let isOver = false;

  worker.on("message", (message: Answer<Value> | News) => {
    const { id, answer } = message as Answer<Value>;
    if (answer === undefined) return hear(message as News);
    open.get(id)?.(answer);
    open.delete(id);
  });
  const end = () => {
    isOver = true;
    for (const resolveNull of open.values()) resolveNull(null);
    open.clear();
    resolve();
  };
  worker.on("error", end).on("exit", end);
  worker.unref();

  return {
    newId: () => ++lastId,
    post: (message) => worker.postMessage(message),
    ask(message) {
      if (isOver) return Promise.resolve(null);
      worker.postMessage(message);
      return new Promise((answered) => void open.set(message.id, answered));
    },
    close: () => void worker.terminate(),
    ended,
  };
}
