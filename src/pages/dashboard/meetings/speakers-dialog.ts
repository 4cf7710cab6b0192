/** Names all voices of a meeting at once. */
import type { MeetingDetail, MeetingParticipant } from "../../../common/contract/records/meetings.ts";
import { labelledParticipants, speakerDisplay } from "../../../common/rules/meetings/transcript.ts";
import { type DialogApi, dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { type MeetingsModel, sayWhy } from "./model.ts";
import { speakerColor } from "./speaker-look.ts";

const INTRO =
  "Tamsel remembers each voice, so a name you set here is used in your next meetings too. Names it worked out from the invite and the conversation are already filled in.";

export interface SpeakersDialog {
  /** Does nothing if the user is the meeting's only voice. */
  open(): void;
}

interface Row {
  participant: MeetingParticipant;
  field: HTMLInputElement;
}

export function createSpeakersDialog(model: MeetingsModel): SpeakersDialog {
  const { state } = model;
  let opened: { api: DialogApi; meetingId: string; suggest: HTMLButtonElement } | null = null;

  function open(typed: ReadonlyMap<string, string> = new Map()): void {
    const { shown } = state;
    const participants = shown ? labelledParticipants(shown) : [];
    if (!shown || participants.length === 0) return;
    const { id } = shown.meeting;
    const rows = participants.map((participant) => rowOf(participant, typed.get(participant.label)));
    const suggest = h(
      "button",
      {
        type: "button",
        class: "t-btn t-btn--sm",
        "data-tip": "Work out who is who from the invite and the conversation",
        hidden: participants.every((participant) => speakerDisplay(participant).named),
        click: () => askForNames(id),
      },
      "Suggest names",
    );
    const why = screenNamesExplanation(shown);
    const api = dialog.open({
      title: "Name the speakers",
      text: why ? `${INTRO} ${why}` : INTRO,
      body: h("div", { class: "meeting-speakers" }, ...rows.map(rowElement), suggest),
      buttons: [
        { label: "Cancel", cancel: true },
        { label: "Save names", primary: true, default: true, act: () => save(id, rows) },
      ],
      dismissible: () => rows.every(({ field }) => field.value === field.defaultValue),
      onClose() {
        if (opened?.api === api) opened = null;
      },
    });
    opened = { api, meetingId: id, suggest };
  }

  function askForNames(id: string): void {
    if (!opened) return;
    const { suggest } = opened;
    suggest.disabled = true;
    suggest.textContent = "Suggesting...";
    model.suggestNames(id).catch((error) => {
      resetSuggest();
      sayWhy(error);
    });
  }

  function resetSuggest(): void {
    if (!opened) return;
    opened.suggest.disabled = false;
    opened.suggest.textContent = "Suggest names";
  }

  /** Returns false when the names couldn't be saved. The dialog then stays open, with what was typed. */
  async function save(id: string, rows: readonly Row[]): Promise<boolean> {
    const names = rows.flatMap(({ participant, field }) => {
      const typed = field.value.trim();
      const { name, named } = speakerDisplay(participant);
      // Saving a guessed name unchanged confirms it.
      return typed && !(named && typed === name) ? [[participant.label, typed] as const] : [];
    });
    try {
      await model.nameSpeakers(id, new Map(names));
      return true;
    } catch (error) {
      sayWhy(error);
      return false;
    }
  }

  model.onEvent((event) => {
    if (event.type === "meeting_names_failed") resetSuggest();
    if (event.type !== "meeting_names_ready") return;
    if (opened?.meetingId !== event.meeting_id) return resetSuggest();
    void model.open(event.meeting_id).then(reopen);
  });

  /** Opens the dialog again with the names that were found. What the user has typed stays. */
  function reopen(): void {
    if (!opened || opened.meetingId !== state.shown?.meeting.id) return;
    const fields = opened.api.el.querySelectorAll<HTMLInputElement>("input[data-label]");
    const typed = [...fields].filter(({ value, defaultValue }) => value !== defaultValue);
    open(new Map(typed.map(({ dataset, value }) => [dataset.label!, value])));
  }

  return { open: () => open() };
}

function rowOf(participant: MeetingParticipant, typed?: string): Row {
  const { name, named, inferred } = speakerDisplay(participant);
  const field = h("input", {
    type: "text",
    class: "t-field",
    id: `speaker-${participant.label.replaceAll(/\s+/g, "-")}`,
    "data-label": participant.label,
    placeholder: "Their name",
    value: named || inferred ? name : "",
  });
  if (typed !== undefined) field.value = typed;
  return { participant, field };
}

function rowElement({ participant, field }: Row): HTMLElement {
  const { label, evidence, earlier_meetings = 0 } = participant;
  const { named, inferred } = speakerDisplay(participant);
  const heard =
    earlier_meetings === 1
      ? "Same voice as in 1 earlier meeting. The name you set here is applied there too."
      : `Same voice as in ${earlier_meetings} earlier meetings. The name you set here is applied to all of them.`;
  return h(
    "div",
    {},
    h(
      "label",
      { class: "t-label", for: field.id },
      h("i", { class: "meeting-speaker-dot", style: `--speaker: ${speakerColor(label)}` }),
      label,
    ),
    field,
    inferred && evidence ? h("p", { class: "t-field-msg" }, `Heard: "${evidence}"`) : null,
    !named && earlier_meetings > 0 ? h("p", { class: "t-field-msg" }, heard) : null,
  );
}

/** Why no names could be read from the screen. Empty if some were, and for recordings that don't tell. */
function screenNamesExplanation({ capture, identity_observations = 0 }: MeetingDetail): string {
  if (typeof capture?.meeting_window !== "boolean" || identity_observations > 0) return "";
  return !capture.meeting_window && !capture.name_reader_attached_at_ms
    ? "Names could not be read from the screen because the call window was not visible during this recording. Keep the Google Meet tab in front while recording and Tamsel will read the names itself."
    : "Tamsel watched the call window but no participant names were visible on the tiles, which happens while a screen is being shared.";
}
