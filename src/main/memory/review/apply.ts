/** Carries out a review's report. Kept entries become lessons, the best first, while the cap leaves room. */
import { MASK } from "../../../common/rules/redactor.ts";
import { importLegacy, type OldEntry, readLegacyEntries } from "../store/legacy.ts";
import { normalizeEntry, type Status, textHash } from "../store/lesson.ts";
import { addEntry, counts, listEntries, setStatus } from "../store/lessons.ts";
import { lessonsDb } from "../store/lessons-table.ts";
import type { MemoryPlace } from "../store/place.ts";
import { utcDate } from "../store/texts.ts";
import { ACTIVE_CAP } from "../store/upkeep.ts";
import { type MemoryReviewReport, type ReviewItem, VALUES } from "./review.ts";

export async function applyReport(place: MemoryPlace, { items, createdAt }: MemoryReviewReport, now: number) {
  await importLegacy(place, now);
  const legacy = new Map(
    (await listEntries(place, ["legacy"], 100_000)).map((entry) => [entry.legacyRef, entry]),
  );
  const date = utcDate(createdAt || now);
  const result = { kept: 0, confirmed: 0, blocked: 0, held: 0, dropped: 0, unsure: 0, skipped: 0 };
  let room = ACTIVE_CAP - ((await counts(place)).active ?? 0);

  async function apply(item: ReviewItem): Promise<keyof typeof result> {
    if (item.verdict === "unsure") return "unsure";
    // The notes may have changed since the review, and the ref may name another entry by now.
    const old = legacy.get(item.ref);
    if (!old || textHash(old.text) !== item.oldHash) return "skipped";
    const mark = (status: Status, note: string) =>
      setStatus(place, old.id, status, `reviewed ${date}: ${note}`, now);

    if (item.verdict === "drop") {
      if (item.reason === "secret" && !(await blankText(place, old.id))) return "skipped";
      return (await mark("archived", `dropped (${item.reason})`)) ? "dropped" : "skipped";
    }
    if (room <= 0) {
      await mark("legacy", `kept, but not sent: over the ${ACTIVE_CAP}-note cap`);
      return "held";
    }
    const proof = `old memory ${item.ref}, kept by the ${date} review; not re-checked since`;
    const lesson = normalizeEntry({ ...item.entry, proof });
    const added = lesson && (await addEntry(place, lesson, { source: "review", now }));
    if (!added) return "skipped";
    const { id, outcome } = added;
    await mark("archived", outcome === "blocked" ? `repeats ${id}, which was shown wrong` : `kept as ${id}`);
    if (outcome !== "added") return outcome;
    room--;
    return "kept";
  }

  const others = items.filter(({ verdict }) => verdict !== "keep");
  for (const item of [...others, ...promotionOrder(items, recency(readLegacyEntries(place)))])
    result[await apply(item)]++;
  return result;
}

function promotionOrder(items: ReviewItem[], newness: Map<string, number>): ReviewItem[] {
  const isUsersCall = (kind: string) => Number(kind === "decision" || kind === "correction");
  return items
    .filter((item) => item.verdict === "keep")
    .sort(
      (a, b) =>
        VALUES.indexOf(a.value) - VALUES.indexOf(b.value) ||
        isUsersCall(b.entry.kind) - isUsersCall(a.entry.kind) ||
        (newness.get(b.ref) ?? 0) - (newness.get(a.ref) ?? 0),
    );
}

/** From 0 for a list's oldest entry to 1 for its newest. Lists were only added to, and facts have times of their own. */
function recency(entries: OldEntry[]): Map<string, number> {
  const lists = [...Map.groupBy(entries, ({ ref }) => ref.charAt(0)).values()];
  return new Map(
    lists.flatMap((list) =>
      list
        .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))
        .map(({ ref }, at) => [ref, list.length > 1 ? at / (list.length - 1) : 1] as const),
    ),
  );
}

function blankText(place: MemoryPlace, id: string): Promise<boolean> {
  return lessonsDb.change(place, false, (db) => {
    // SQLite would otherwise leave the old text in the file's free space.
    db.exec("PRAGMA secure_delete = ON");
    db.prepare("DELETE FROM vectors WHERE entry_id = ?").run(id);
    return db.prepare("UPDATE entries SET text = ? WHERE id = ?").run(MASK, id).changes > 0;
  });
}
