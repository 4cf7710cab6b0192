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
  const kept = keptIn(starter?.name ?? PLAIN);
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
  keep(starter?.name ?? PLAIN, isWritten ? form : undefined);
}

/** Keeps changes that were refused, mostly since the schedule runs. */
export function keepRefused({ id }: Schedule, form: FilledIn | undefined): void {
  keep(id, form);
}

/** The changes that were refused last. Only the next form begins with them, so whoever closes that one drops them. */
export function takeRefused({ id }: Schedule): FilledIn | undefined {
  const refused = keptIn(id);
  if (refused) keep(id, undefined);
  return refused;
}

function keptIn(key: string): FilledIn | undefined {
  return fieldsOf(readStoredJson(KEY))[key] as FilledIn | undefined;
}

function keep(key: string, form: FilledIn | undefined): void {
  changeStoredFields(KEY, (stored) => ({ ...stored, [key]: form }));
}
