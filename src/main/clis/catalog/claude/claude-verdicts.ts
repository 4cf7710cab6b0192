/** What the user's own Claude said of the models that are checked first. A probe is paid for, so it is all saved. */

import type { ModelCheck } from "../../../../common/contract/records/clis.ts";
import { fieldsOf, isFields, numberOf, textOf } from "../../../../common/rules/loose-json.ts";
import { type Clock, isRecent } from "../../../base/clock.ts";
import { type FileCache, isModelId } from "../lists/list-rules.ts";
import type { ModelLists } from "../model-lists.ts";
import type { ProbeVerdict } from "./claude-answers.ts";

export interface ProbeOptions {
  /** Probes every model again that is checked first. */
  recheck?: boolean;
  /** Probes those models again that Claude has refused. */
  retestRejected?: boolean;
  /** The user has asked for this, so models that rest are probed too. */
  isWished?: boolean;
}

const REASON_CHARS = 300;
/** How long a model rests after a paid probe that settled nothing. It would likely answer the same again. */
const REST_MS = 24 * 60 * 60_000;

export function createClaudeVerdicts({
  models,
  cache,
  clock,
}: {
  models: ModelLists;
  cache: FileCache;
  clock: Clock;
}) {
  const verdicts = new Map<string, boolean>();
  const notes = new Map<string, ProbeVerdict & { at: number }>();
  /** The version of the Claude that gave the verdicts. */
  let version = "";

  function isResting(model: string): boolean {
    const note = notes.get(model);
    return note?.isPaidInVain === true && isRecent(clock, note.at, REST_MS);
  }

  /** The models that the picker leaves out, and why. */
  function modelChecks(): ModelCheck[] {
    const heldBack = models.checkedClaudeRows().filter(({ isShown }) => !isShown);
    return heldBack.map(({ row: { model, label } }) => ({
      model,
      label: label || model,
      state: verdicts.get(model) === false ? "hidden" : "checking",
      reason: notes.get(model)?.reason ?? "",
      at: notes.get(model)?.at ?? 0,
    }));
  }

  function save(): void {
    // No model's id begins with an underscore.
    cache.writeCache({
      ...Object.fromEntries(verdicts),
      ...(version && { __claudeVersion: version }),
      ...(notes.size > 0 && { __checks: Object.fromEntries(notes) }),
    });
    models.useClaudeVerdicts(verdicts);
  }

  return {
    loadSaved(): void {
      const { __claudeVersion, __checks, ...saved } = fieldsOf(cache.readCache());
      version = textOf(__claudeVersion);
      for (const [model, accepted] of Object.entries(saved))
        if (isModelId(model)) verdicts.set(model, Boolean(accepted));
      for (const [model, note] of Object.entries(fieldsOf(__checks))) {
        if (!isModelId(model) || !isFields(note)) continue;
        const accepted = typeof note.accepted === "boolean" ? note.accepted : null;
        notes.set(model, {
          accepted,
          reason: textOf(note.reason).slice(0, REASON_CHARS),
          at: numberOf(note.at),
          ...(note.isPaidInVain === true && { isPaidInVain: true }),
        });
      }
      models.useClaudeVerdicts(verdicts);
    },

    /** Forgets what another Claude version has refused: this one may know those models. Returns them too. */
    alignWith(to: string): { from: string; to: string; dropped: string[] } {
      const from = version;
      const dropped = [...verdicts.keys()].filter((model) => to && to !== from && !verdicts.get(model));
      for (const model of dropped) {
        verdicts.delete(model);
        notes.delete(model);
      }
      version = to || from;
      return { from, to, dropped };
    },

    /**
     * Probes the models one after the other, and returns the definite verdicts. A plain model is tried only
     * when its long form got a definite no.
     */
    async probeAll(
      probe: (model: string) => Promise<ProbeVerdict>,
      { recheck, retestRejected, isWished }: ProbeOptions,
    ) {
      const settled: { model: string; accepted: boolean }[] = [];

      async function ask(model: string): Promise<void> {
        if (!recheck && verdicts.has(model) && (verdicts.get(model) || !retestRejected)) return;
        if (!recheck && !isWished && isResting(model)) return;
        const { accepted, reason, isPaidInVain } = await probe(model);
        notes.set(model, {
          accepted,
          reason: reason.slice(0, REASON_CHARS),
          at: clock.now(),
          ...(isPaidInVain && { isPaidInVain }),
        });
        if (accepted !== null) {
          verdicts.set(model, accepted);
          settled.push({ model, accepted });
        }
        save();
      }

      for (const { row, fallback } of models.checkedClaudeRows()) {
        await ask(row.model);
        if (fallback && verdicts.get(row.model) === false) await ask(fallback.model);
      }
      save();
      return settled;
    },

    modelChecks,

    /** The models to ask about again soon. */
    undecided(): string[] {
      const open = modelChecks().filter(({ model, state }) => state === "checking" && !isResting(model));
      return open.map(({ model }) => model);
    },
  };
}
