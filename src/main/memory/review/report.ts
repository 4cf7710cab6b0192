/** A review's report, for the user to read before anything is applied. */

import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { hostOs } from "../../base/system.ts";
import { terminalLine } from "../../clis/index.ts";
import { labelOf } from "../store/lesson.ts";
import { fileIn, type MemoryPlace } from "../store/place.ts";
import { lines, shortLine } from "../store/texts.ts";
import { ACTIVE_CAP } from "../store/upkeep.ts";
import { DROP_REASONS, type MemoryReviewReport, oldLabel, VALUES } from "./review.ts";

/** `script` is the words that start the review. Answers the path of the Markdown. */
export function writeReport(place: MemoryPlace, report: MemoryReviewReport, script: string[]): string {
  const fileOf = (name: string) => fileIn(place, "review", utcMinute(report).replaceAll(/[ :]/g, "-"), name);
  writeWhole(fileOf("report.json"), `${JSON.stringify(report, null, 1)}\n`, { within: place.repoPath });
  writeWhole(
    fileOf("report.md"),
    `${renderReport(report, terminalLine([...script, "apply", fileOf("report.json")], hostOs()))}\n`,
  );
  return fileOf("report.md");
}

function renderReport(report: MemoryReviewReport, applyLine: string): string {
  const { items, repoPath } = report;
  const kept = items.filter((item) => item.verdict === "keep");
  const dropped = items.filter((item) => item.verdict === "drop");
  const unsure = items.filter((item) => item.verdict === "unsure");
  const keptAs = (value: string) => kept.filter((item) => item.value === value);
  const group = (name: string, rows: string[]) =>
    rows.length > 0 && paragraphs(`### ${name} (${rows.length})`, lines(...rows));

  return paragraphs(
    `# Old memory review, ${utcMinute(report)} UTC`,
    `${items.length} old entries were read from ${repoPath}. Nothing was changed.\nNothing is applied until \`${applyLine}\` runs.`,
    lines(
      "| Verdict | Entries |",
      "|---|---|",
      `| Keep, rewritten as a note | ${kept.length} |`,
      `| Drop (archived, never deleted) | ${dropped.length} |`,
      `| Not decided (stays old and unchecked) | ${unsure.length} |`,
    ),
    `Dropped because: ${tally(dropped.map(({ reason }) => reason))}.`,
    `Kept as: ${tally(kept.map(({ entry }) => labelOf(entry)))}.`,
    `Kept notes by value: ${VALUES.map((value) => `${value} ${keptAs(value).length}`).join(", ")}.`,
    kept.length > ACTIVE_CAP &&
      `The store sends from at most ${ACTIVE_CAP} active notes, so applying promotes the best ${ACTIVE_CAP}: high value first, the user's decisions and corrections before traps and dead ends, the newest first. The other ${kept.length - ACTIVE_CAP} stay old and unchecked: search finds them, and they are never sent.`,
    "## Kept, most valuable first",
    ...VALUES.map((value) =>
      group(
        value,
        keptAs(value).map(
          ({ ref, entry, oldText }) =>
            `- **${ref}** (${oldLabel(ref)}) became a ${labelOf(entry)}: ${entry.text}\n  - Old: ${shortLine(oldText, 400)}`,
        ),
      ),
    ),
    "## Dropped",
    ...Object.keys(DROP_REASONS).map((reason) =>
      group(
        reason,
        dropped
          .filter((item) => item.reason === reason)
          .map(
            ({ ref, duplicateOf, oldText }) =>
              `- **${ref}**${duplicateOf && ` (same as ${duplicateOf})`}: ${shortLine(oldText, 300)}`,
          ),
      ),
    ),
    unsure.length > 0 && "## Not decided",
    lines(...unsure.map(({ ref, oldText }) => `- **${ref}**: ${shortLine(oldText, 300)}`)),
  );
}

function tally(names: string[]): string {
  const groups = [...Map.groupBy(names, (name) => name)].sort((a, b) => b[1].length - a[1].length);
  return groups.map(([name, all]) => `${name} ${all.length}`).join(", ") || "none";
}

function utcMinute({ createdAt }: MemoryReviewReport): string {
  return new Date(createdAt).toJSON().slice(0, 16).replace("T", " ");
}
