/** What was found out on a branch: facts from its conversations, and what reviewers object to. */
import { randomUUID } from "node:crypto";
import type { BranchMemory } from "../../../common/contract/records/project.ts";
import { surestFirst } from "../recall/words.ts";
import { listBranchMemories, updateBranchMemory } from "./notes.ts";
import type { MemoryPlace } from "./place.ts";

const MAX_FACTS = 300;

type Fact = BranchMemory["facts"][number];
type Finding = BranchMemory["peerReviewFindings"][number];

/** A fact that is known already was seen once more. */
export async function addFacts(
  place: MemoryPlace,
  branch: string,
  found: (Pick<Fact, "content"> & Partial<Pick<Fact, "category" | "confidence">>)[],
  now: number,
): Promise<void> {
  const told = found.filter(({ content }) => content.trim());
  if (told.length === 0) return;
  await updateBranchMemory(place, branch, now, (stored) => {
    const facts = new Map(stored.facts.map((fact) => [fact.content.toLowerCase(), fact]));
    for (const { content, category = "decision", confidence = 0 } of told) {
      const text = content.trim();
      const fact = facts.get(text.toLowerCase()) ?? {
        id: `m_${randomUUID()}`,
        content: text,
        category,
        confidence,
        seen: 0,
        createdAt: now,
      };
      facts.set(text.toLowerCase(), {
        ...fact,
        confidence: Math.max(fact.confidence, confidence),
        seen: fact.seen + 1,
        updatedAt: now,
      });
    }
    const all = [...facts.values()];
    return { facts: all.length > MAX_FACTS ? surestFirst(all).slice(0, MAX_FACTS) : all };
  });
}

/** The facts of all branches. The branch that was written last comes first. */
export function listFacts(place: MemoryPlace): (Fact & { branch: string })[] {
  return listBranchMemories(place).flatMap(({ branch, facts }) => facts.map((fact) => ({ ...fact, branch })));
}

export function addReviewFinding(
  place: MemoryPlace,
  branch: string,
  finding: Partial<Finding>,
  now: number,
): Promise<void> {
  const added: Finding = {
    id: `f_${randomUUID()}`,
    severity: "WARNING",
    file: "",
    line: null,
    issue: "",
    suggestion: "",
    agent: "reviewer",
    ...finding,
    resolved: false,
    timestamp: now,
  };
  return updateBranchMemory(place, branch, now, ({ peerReviewFindings }) => ({
    peerReviewFindings: [...peerReviewFindings, added],
  }));
}

export function resolveReviewFinding(
  place: MemoryPlace,
  branch: string,
  id: string,
  now: number,
): Promise<void> {
  return updateBranchMemory(place, branch, now, ({ peerReviewFindings }) => ({
    peerReviewFindings: peerReviewFindings.map((finding) =>
      finding.id === id ? { ...finding, resolved: true, resolvedAt: now } : finding,
    ),
  }));
}
