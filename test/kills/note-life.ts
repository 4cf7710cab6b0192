/**
 * Runs in the place of the app's entry. Its user has an agent start a helper, and writes a note to that
 * helper. Just before the note it prints "writes", or "failed" and the reason if it never came to that.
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
  // The end of the turn draws the helper's line again, and a press at that moment would be lost. In the case
  // "saved" the turn never ends.
  if (note !== "saved") await visitor.sees(".agent-turn-footer");
  await visitor.use(".agent-helper-line");
  await visitor.sees(".agent-helper-box textarea");
  await visitor.page.run("document.querySelector('.agent-helper-box textarea').focus()");
  console.log("writes");
  await visitor.fill(`the ${note} note`);
}
