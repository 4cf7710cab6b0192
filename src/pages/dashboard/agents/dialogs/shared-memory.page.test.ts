import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { project } from "../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ProjectMemory } from "../../../../common/contract/records/project.ts";
import { dialog } from "../../../design/dialog.ts";
import { element } from "../model/frame.ts";

const MEMORY: ProjectMemory = {
  global: {
    repoPath: "/work/shop",
    conventions: [],
    traps: [],
    retired: [],
    updatedAt: 1,
    rules: ["Ship on Tuesdays", "Use tabs"],
    graduatedDecisions: ["Landed on branch cart: A cart"],
  },
  branches: [
    {
      branch: "fix-login",
      agentName: "Helper",
      goal: "Mend the login",
      seq: 1,
      updatedAt: 1,
      deadEnds: [],
      facts: [],
      retired: [],
      peerReviewFindings: [],
      filesTouched: ["src/login.ts"],
      activePlan: [{ step: 1, text: "Add a retry", done: true, agent: "Helper" }],
    },
  ],
};

const box = (key: string) =>
  document.querySelector<HTMLTextAreaElement>(`.agent-memory-field[data-key=${key}]`)!;
const scope = () => element<HTMLSelectElement>("agentMemoryScope")!;

async function openDialog(): Promise<void> {
  dialog.close(true);
  await openAgentsView({ projects: [project("shop")] });
  bridge.answer("readMemory", () => ({ ok: true, ...MEMORY }));
  await person.click(element("agentMemoryBtn")!);
  await until(() => box("rules"));
  // Up to the next frame, what is typed is held for whoever takes the keyboard.
  await frame();
}

function choose(slug: string): void {
  scope().value = slug;
  scope().dispatchEvent(new Event("change"));
}

test("Save names the lines that were deleted, and neither a refusal nor another scope loses what was typed", async () => {
  await openDialog();
  await picture("shared-memory");
  await assertAccessible("Shared memory");
  box("rules").value = " Use tabs \n\nNo force pushes";
  choose("fix-login");
  choose("");
  bridge.answer("writeMemory", () => ({ ok: false, error: "The disk is full." }));
  await person.click(element("agentMemorySave")!);
  await until(() => element("agentMemoryError")!.textContent === "The disk is full.");

  bridge.answer("writeMemory", ({ updates, removed }) => {
    assert.deepEqual(
      [updates.rules, removed?.rules],
      [["Use tabs", "No force pushes"], ["Ship on Tuesdays"]],
    );
    return { ok: true, ...MEMORY, global: { ...MEMORY.global, rules: ["From the store"] } };
  });
  await person.click(element("agentMemorySave")!);
  await until(() => toastText().startsWith("Shared memory saved."));
  assert.equal(box("rules").value, "From the store");
});

test("what was typed is kept until it is saved, also when the page ends, and deletes nothing that came meanwhile", async () => {
  await openDialog();
  box("traps").focus();
  await person.type("The port is taken");
  await person.press("Escape");
  await until(() => toastText().startsWith("Not saved yet."));
  await until(() => !document.querySelector(".t-scrim"));
  const withTraps = (traps: string[]) => ({
    ok: true as const,
    ...MEMORY,
    global: { ...MEMORY.global, traps },
  });
  bridge.answer("readMemory", () => withTraps(["From another computer"]));
  await reloadAgentsView();
  await person.click(element("agentMemoryBtn")!);
  await until(() => dialog.isOpen());
  assert.equal(box("traps").value, "The port is taken");

  bridge.answer("writeMemory", ({ updates }) => withTraps(updates.traps ?? []));
  await person.click(element("agentMemorySave")!);
  await until(() => toastText().startsWith("Shared memory saved."));
  assert.deepEqual(bridge.calls("writeMemory").at(-1)![0].removed?.traps, []);
  await person.press("Escape");
  await until(() => !document.querySelector(".t-scrim"));
  assert.ok(!toastText().startsWith("Not saved yet."));
});

test("what is typed while a save runs stays, and a refusal that comes after Close is told", async () => {
  await openDialog();
  const saves: ((answer: Awaited<ReturnType<typeof window.zpAgent.writeMemory>>) => void)[] = [];
  bridge.answer("writeMemory", () => new Promise((resolve) => saves.push(resolve)));
  const write = (text: string) => {
    box("rules").value = text;
  };
  write("Use tabs\nNo force pushes");
  await person.click(element("agentMemorySave")!);
  await until(() => saves.length === 1);
  write("Use tabs\nNo force pu");
  saves[0]!({ ok: true, ...MEMORY });
  await until(() => toastText().startsWith("Shared memory saved."));
  assert.equal(box("rules").value, "Use tabs\nNo force pu");

  await person.click(element("agentMemorySave")!);
  await until(() => saves.length === 2);
  assert.deepEqual(bridge.calls("writeMemory").at(-1)![0].removed?.rules, ["No force pushes"]);
  await person.click(element("agentMemoryClose")!);
  saves[1]!({ ok: false, error: "The disk is full." });
  await until(() => toastText() === "The disk is full.");
});

test("a branch shows its record, and can be graduated", async () => {
  await openDialog();
  assert.equal(element("agentMemoryGraduate")!.checkVisibility(), false);
  choose("fix-login");
  assert.equal(
    document.querySelector(".agent-memory-readonly")?.textContent,
    "Plan:\n1. [done] Add a retry\n\nFiles touched:\n- src/login.ts",
  );
  await picture("shared-memory-branch");
  bridge.answer("graduateMemory", () => ({
    ok: true,
    ...MEMORY,
    branches: [{ ...MEMORY.branches[0]!, archived: true }],
  }));
  await person.click(element("agentMemoryGraduate")!);
  await until(() => scope().value === "");
  assert.equal(scope().options[1]?.text, "Helper (fix-login) (graduated)");
});
