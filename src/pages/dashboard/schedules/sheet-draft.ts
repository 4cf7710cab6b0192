/**
 * What the schedule's form begins with. The text of a new schedule is kept until the schedule is made, also
 * when the app ends.
 */
import type { ApprovalLevel } from "../../../common/contract/records/clis.ts";
import type { Schedule, ScheduleTime } from "../../../common/contract/schedules.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { changeStoredFields, readStoredJson } from "../../shared/page-store.ts";
import { openProjectPath } from "./names.ts";
import type { Starter } from "./starters.ts";

const KEY = "tamsel_schedules_unsaved";
const PLAIN = "new";

/** The fields of the form. A field that the user hasn't chosen is undefined. */
export interface FilledIn {
  prompt: string;
  name: string;
  repoPath: string;
  when: ScheduleTime | undefined;
  choiceId: string | undefined;
  level: ApprovalLevel | undefined;
  apps: string[] | undefined;
}

/** A starter brings its instruction, its time and the project that is open. */
export function filledIn(edited: Schedule | undefined, starter: Starter | undefined): FilledIn {
  if (edited) {
    const { template, connectorConnectionIds: apps } = edited;
    return { ...edited, choiceId: template.coderChoiceId, level: template.approvalLevel, apps };
  }
  const kept = fieldsOf(readStoredJson(KEY))[starter?.name ?? PLAIN] as FilledIn | undefined;
  return {
    prompt: starter?.prompt ?? "",
    name: "",
    repoPath: starter ? openProjectPath() : "",
    when: starter?.when(Date.now()),
    choiceId: undefined,
    level: undefined,
    apps: undefined,
    ...kept,
  };
}

/** Keeps the form's fields, but only once the user has written something. */
export function keepDraft(starter: Starter | undefined, form: FilledIn | null): void {
  const isWritten = form && (form.name || form.prompt !== (starter?.prompt ?? ""));
  const draft = isWritten ? form : undefined;
  changeStoredFields(KEY, (stored) => ({ ...stored, [starter?.name ?? PLAIN]: draft }));
}
