/** Takes one note as far as the step that it is given, says so, and waits to be killed. */
import { appendFileSync, writeSync } from "node:fs";
import { systemClock } from "../../base/clock.ts";
import { createMailboxStore } from "./mailbox-store.ts";

const [file = "", sent = "", last = ""] = process.argv.slice(2);
const id = `note-${last}`;
const store = createMailboxStore(file, { clock: systemClock, onChange() {} });

const steps: Record<string, () => unknown> = {
  saved() {
    const address = { repoPath: "/shop", chatId: "c1", messageId: "row" };
    store.register({
      ...address,
      key: "a",
      taskId: "task",
      cli: "claude",
      name: "Scout",
      parentSession: "",
      accountId: "",
    });
    store.enqueue("a", id, "Also Europe");
  },
  claimed: () => store.claim(),
  sent: () => appendFileSync(sent, `${id}\n`),
  settled: () => store.settle(id, { status: "delivered", receipt: "{}" }),
};

for (const [name, take] of Object.entries(steps)) {
  take();
  if (name === last) break;
}
writeSync(1, "ready\n");
setInterval(() => {}, 60_000);
