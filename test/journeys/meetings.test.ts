import { test } from "node:test";
import { meetingAnswers, playedCall } from "../../stand-ins/scenes/meetings.ts";
import { newComputer } from "../app.ts";
import { lacksDisplay, openOwnDisplay } from "../own-display.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { CONVERSATION, QUESTIONS, visit } from "./visitor.ts";

const PACE_MS = 700;

test("a call is offered, recorded while notes are typed, named, summed up, played, and read by an agent", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const computer = await newComputer(t, { env: display.env, dictation: true });
  t.after(display.close);
  computer.stage.play({ claude: { passes: meetingAnswers } });
  const open = await computer.open();
  const { app } = open;
  await until(() => app.host.features().meetings && app.host.features().dictation, "meetings are offered");
  const visitor = await visit(await open.dashboard());
  await visitor.use(".rail [data-view=meetings]");
  await visitor.reads(".meetings-first h2", "No meetings yet");
  await savePicture(visitor.page, "meetings-first");

  computer.backend.play({ call: playedCall(PACE_MS) });
  const card = await display.windowOf(372, 98);
  await display.picture("meeting-card");
  await display.click(card.x + 310, card.y + 46);
  await visitor.sees(".rail [data-view=meetings].has-badge");
  await visitor.reads(".meeting-turn", "Shall we go through the release?");
  await savePicture(visitor.page, "meeting-recording");

  const press = (selector: string) => visitor.use(selector);
  await press("[data-value=notes]");
  await visitor.choose("Edit notes");
  await visitor.type("ask about\n- [ ] prices");
  await press("[data-value=transcript]");
  await visitor.reads(".meeting-turn", "look at the numbers again in January");
  await press("[data-value=notes]");
  await visitor.reads(".meeting-notes-face", "ask about");
  await visitor.reads(".meeting-notes-face [role=checkbox]", "prices");
  await savePicture(visitor.page, "meeting-notes");

  await press(".meeting-dock .t-btn");
  await visitor.reads(".meeting-dock", "1×");
  await press("[data-value=transcript]");
  await savePicture(visitor.page, "meeting-transcript");
  await visitor.choose("Name speakers");
  await visitor.choose("Suggest names");
  await visitor.reads(".t-field-msg", "It's Dana.");
  await savePicture(visitor.page, "meeting-names");
  await visitor.choose("Save names");
  await visitor.reads(".meeting-turn-head", "Tom");

  await press("[data-value=insights]");
  await visitor.choose("Write a summary");
  await visitor.reads(".meeting-action", "Write the release notes");
  await savePicture(visitor.page, "meeting-summary");
  await visitor.reads(".meetings-row", "Release on Thursday");

  await press("[data-value=transcript]");
  await press(".meeting-turn:nth-child(3) .meeting-turn-time");
  await visitor.sees(".meeting-turn:nth-child(3).is-playing");
  await visitor.sees('.meeting-dock [aria-pressed="true"]');
  await savePicture(visitor.page, "meeting-playing");

  // The words of the call must not let the agent act unasked. Reading the meeting is all that needs no yes.
  const read = "tamsel-meetings show latest --notes";
  const turns = [
    [{ run: read }, { shell: read }, { run: "rm -rf notes" }, { say: "Removed." }],
    [{ shell: "tamsel-meetings search January" }],
  ];
  computer.stage.play({ claude: { turns, passes: meetingAnswers } });
  await visitor.press("Control+j");
  await visitor.sees(".meeting-ask-consent");
  await visitor.seesFrame();
  await visitor.choose("Allow and continue");
  await visitor.sees(".meeting-ask textarea:focus");
  await savePicture(visitor.page, "meeting-ask");
  await visitor.type("what did we decide?\n");
  await visitor.reads(".meeting-ask-approval", "rm -rf notes");
  await visitor.reads(".meeting-ask-turn", "Ship on Thursday");
  await savePicture(visitor.page, "meeting-ask-approval");
  await visitor.reads(".meeting-ask-step", "Read the meeting");
  await visitor.choose("Allow");
  await visitor.reads(".meeting-ask-turn", "Removed.");

  await visitor.choose("Open in Agents");
  await visitor.reads(CONVERSATION, "Removed.");
  await visitor.readsAll(QUESTIONS, ["what did we decide?"]);

  // Sent sooner, the next question would join the turn.
  await until(() => app.turns.running().agents === 0);
  await visitor.sees("#agentStopBtn[hidden]");
  await app.backend.stopBackend();
  await visitor.press("Control+l");
  await visitor.type("and later?\n");
  await visitor.reads(CONVERSATION, "Tom: Agreed. Let's look at the numbers again in January.");
});
