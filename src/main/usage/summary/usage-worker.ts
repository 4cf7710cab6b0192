/** The thread that reads and adds up the saved chats, so that the one serving the windows needn't. */
import { parentPort } from "node:worker_threads";
import { aggregate, type SummaryQuestion } from "./aggregate.ts";
import { type DaysQuestion, dailyAgentUsage } from "./cloud-days.ts";
import { type ChatFolder, createRowReader } from "./usage-rows.ts";

export type Question = ({ kind: "summary" } & SummaryQuestion) | ({ kind: "days" } & DaysQuestion);

function serve(port: NonNullable<typeof parentPort>): void {
  const readRows = createRowReader();
  port.on("message", ({ folders, question }: { folders: ChatFolder[]; question: Question }) => {
    const rows = readRows(folders);
    port.postMessage(
      question.kind === "summary" ? aggregate(rows, question) : dailyAgentUsage(rows, question),
    );
  });
}

if (parentPort) serve(parentPort);
