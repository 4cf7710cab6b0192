/** The thread that reads and adds up the saved chats, so that the one serving the windows needn't. */
import { parentPort, workerData } from "node:worker_threads";
import { aggregate, type SummaryQuestion } from "./aggregate.ts";
import { type DaysQuestion, dailyAgentUsage } from "./cloud-days.ts";
import { createRowReader } from "./usage-rows.ts";

export type Question = ({ kind: "summary" } & SummaryQuestion) | ({ kind: "days" } & DaysQuestion);

function serve(port: NonNullable<typeof parentPort>): void {
  const chats = createRowReader(workerData.keptIn);
  port.on("message", ({ repoPaths, question }: { repoPaths: string[]; question: Question }) => {
    const rows = chats.read(repoPaths);
    port.postMessage(
      question.kind === "summary" ? aggregate(rows, question) : dailyAgentUsage(rows, question),
    );
    chats.keep();
  });
}

if (parentPort) serve(parentPort);
