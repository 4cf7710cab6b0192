import "./menubar.css";
import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, test, until } from "../../../../test/pages/harness.ts";
import { buildPopover } from "./popover.ts";

// Test files share the lasting store.
Object.defineProperty(window, "localStorage", { value: sessionStorage });

const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((one) => one.textContent).join(" ");

test("the popover reads usage one pass at a time, and shows a dash for what is no figure", async () => {
  const hear: Record<string, (payload?: unknown) => void> = {};
  const listen = (name: string) => (listener: () => void) => Object.assign(hear, { [name]: listener });
  const reads: { asked: unknown; answer(tokens: number): void }[] = [];
  const usageSummary = (asked: unknown) =>
    new Promise((resolve) => {
      const answer = (tokens: number) =>
        resolve({ ok: true, summary: { daily: [{}, { tokens, turns: 3 }], week: { tokens: 2_500_000 } } });
      reads.push({ asked, answer });
    });
  Object.assign(window, {
    zpMenu: { usageSummary, onOpen: listen("open"), onUsageChanged: listen("usage") },
    zpBackend: { onEvent: listen("backend") },
  });
  localStorage.setItem("tamsel_agent_spaces", JSON.stringify([{ path: "/shop" }, { path: "" }, null]));
  document.body.append(buildPopover());

  hear.open!({ side: "top", x: 160 });
  hear.usage!();
  hear.usage!();
  assert.deepEqual(
    reads.map(({ asked }) => asked),
    [{ repoPaths: ["/shop"] }],
  );
  reads[0]!.answer(1234);
  await until(() => texts("b") === "1.2K 3 2.5M");
  hear.backend!({ type: "state", state: "recording" });
  hear.backend!({ type: "state", state: "locked" });
  assert.equal(texts(".menubar-status"), "Listening…");
  await assertAccessible("the popover");

  reads[1]!.answer(-1);
  await until(() => texts("b") === "- - -");
  assert.deepEqual(
    [reads.length, texts(".menubar-note:not([hidden])")],
    [2, "Could not read agent usage. Reopen to retry."],
  );
});
