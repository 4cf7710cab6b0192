/**
 * Runs in the place of the app's entry: its user writes to a helper, whose main agent is told to be free or not. It
 * prints "writes" just before, or why it never came to that.
 */
import { makeProject, newChat, visitAgents } from "../journeys/visitor.ts";
import { thisApp } from "./this-app.ts";

const note = process.env.TAMSEL_NOTE;
if (note) await writeTo(note).catch((error) => console.log(`failed: ${error.message}`));

async function writeTo(note: string): Promise<void> {
  const visitor = await visitAgents(thisApp);
  await makeProject(thisApp, visitor, note);
  await newChat(visitor);
  await visitor.fill(`Delegate before the ${note} note`);
  // The turn's end draws the line anew, and a key that is on its way would be lost. The first one never ends.
  if (note !== "saved") await visitor.sees(".agent-turn-footer");
  await visitor.use(".agent-helper-line");
  await visitor.sees(".agent-helper-box textarea");
  await visitor.page.run("document.querySelector('.agent-helper-box textarea').focus()");
  console.log("writes");
  await visitor.fill(`the ${note} note`);
}
